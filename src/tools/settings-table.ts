import { settingsTable } from '../node-runtime/common/settings.js';

export const SETTINGS_PAGE = new URL('../../docs/settings.md', import.meta.url);

const START = '<!-- settings -->';
const END = '<!-- /settings -->';

/** The page's text with the table of settings as the code has it now. */
export function withSettingsTable(page: string): string {
  const start = page.indexOf(START);
  const end = page.indexOf(END);
  if (start < 0 || end < start) throw new Error('The page has no place for the settings');
  return `${page.slice(0, start + START.length)}\n\n${settingsTable()}\n\n${page.slice(end)}`;
}
