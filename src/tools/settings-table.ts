import { settingsTable } from '../node-runtime/common/settings.js';

const START = '<!-- settings -->';
const END = '<!-- /settings -->';

/** The README's text with the table of settings as the code has it now. */
export function withSettingsTable(readme: string): string {
  const start = readme.indexOf(START);
  const end = readme.indexOf(END);
  if (start < 0 || end < start) throw new Error('The README has no place for the settings');
  return `${readme.slice(0, start + START.length)}\n\n${settingsTable()}\n\n${readme.slice(end)}`;
}
