// iPhones call every photo that is taken for a page "image.jpg". Files with one name are revisions of one
// document, so the photo of a second receipt would hide the first.

import { deviceTime } from '../../ui/device-time.js';

const SHARED_NAME = /^image(\.(?:jpe?g|png))$/i;

/** The name under which a chosen file is kept. A photo without one of its own is named after the time. */
export function nameToKeep(name: string, now = Date.now()): string {
  const [, extension] = SHARED_NAME.exec(name) ?? [];
  if (extension === undefined) return name;
  const moment = new Date(now);
  const seconds = moment.toISOString().slice(16, 19);
  const time = `${deviceTime(moment)}${seconds}`.replace('T', ' ').replaceAll(':', '.');
  return `Photo ${time}${extension}`;
}
