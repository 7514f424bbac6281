// The line above every page while a text is missing that somebody else's has replaced.

import { cutText, textOf } from '../common/text.js';
import { recordsOf } from '../log/core.js';
import type { Page } from '../ui/page.js';
import { placeOfCell, type ReplacedText, type ReplacedTexts } from '../workspace/replaced-texts.js';
import type { PageModules } from './modules.js';

const LONGEST_TITLE = 60;

/** What a text belongs to, as the members call it. A cell is a part of its sheet. */
export function titleOf(
  find: ReturnType<typeof recordsOf>,
  { entityType, entityId }: ReplacedText,
): string {
  const named =
    entityType === 'cell'
      ? find('sheet', placeOfCell(find, entityId).sheetId)
      : find(entityType, entityId);
  return cutText(textOf(named?.values.title), LONGEST_TITLE) || 'Untitled';
}

export function showReplacedTexts(
  page: Pick<Page, 'account' | 'role' | 'stand' | 'workspace'>,
  replaced: ReplacedTexts,
  modules: PageModules,
): void {
  page.stand('replaced-texts', () => {
    const [workspace, userId] = [page.workspace(), page.account().user?.id];
    if (!workspace || userId === undefined) return null;
    const texts = replaced.read({ workspace, userId });
    // A viewer can put nothing back, and may be an editor later.
    if (page.role() === 'viewer') return null;
    const find = recordsOf(workspace.ops);
    const [first, ...others] = new Set(texts.map((text) => titleOf(find, text)));
    if (first === undefined) return null;
    const more = others.length > 0 ? ` and ${others.length} more` : '';
    return {
      text: `There are two versions of “${first}”${more}. One stands, and a part of the other is missing.`,
      action: {
        label: 'Look at it',
        run: async () => (await modules.load('reviewReplacedTexts'))(),
      },
    };
  });
}
