// The line above every page while a text is missing that somebody else's has replaced.

import { cutText, textOf } from '../common/text.js';
import { getRecord } from '../log/core.js';
import type { LocalWorkspace, Page } from '../ui/page.js';
import type { ReplacedText, ReplacedTexts } from '../workspace/replaced-texts.js';
import type { PageModules } from './modules.js';

const LONGEST_TITLE = 60;

/** What a text belongs to, as the members call it. A cell is a part of its sheet. */
export function titleOf({ ops }: LocalWorkspace, { entityType, entityId }: ReplacedText): string {
  const values = getRecord(ops, entityType, entityId)?.values;
  const named = entityType === 'cell' && getRecord(ops, 'sheet', textOf(values?.sheetId));
  return cutText(textOf((named || { values }).values?.title), LONGEST_TITLE) || 'Untitled';
}

export function showReplacedTexts(
  page: Pick<Page, 'account' | 'role' | 'stand' | 'workspace'>,
  replaced: ReplacedTexts,
  modules: PageModules,
): void {
  page.stand('replaced-texts', () => {
    const [workspace, userId] = [page.workspace(), page.account().user?.id];
    if (!workspace || userId === undefined || page.role() === 'viewer') return null;
    const texts = replaced.read({ workspace, userId });
    const [first, ...others] = new Set(texts.map((text) => titleOf(workspace, text)));
    if (first === undefined) return null;
    const more = others.length > 0 ? ` and ${others.length} more` : '';
    return {
      text: `“${first}”${more} changed on two devices at the same time. The later text stands, and a part of the other is missing.`,
      action: {
        label: 'Look at it',
        run: async () => (await modules.load('reviewReplacedTexts'))(),
      },
    };
  });
}
