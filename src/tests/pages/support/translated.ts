// A page whose texts the browser has translated.

import type { Locator } from 'playwright-core';

/** Browsers put elements with their translation in place of each text. Here the words stay the same. */
export const translate = (part: Locator): Promise<void> =>
  part.evaluate((element) => {
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    const texts: Text[] = [];
    while (walker.nextNode()) texts.push(walker.currentNode as Text);
    for (const text of texts) {
      const translation = document.createElement('font');
      translation.append(Object.assign(document.createElement('font'), { textContent: text.data }));
      text.replaceWith(translation);
    }
  });
