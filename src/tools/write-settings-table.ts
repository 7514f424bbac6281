// Writes the table in docs/settings.md from the table in the code.
//
//   node dist/tools/write-settings-table.js

import { readFileSync, writeFileSync } from 'node:fs';
import { SETTINGS_PAGE, withSettingsTable } from './settings-table.js';

writeFileSync(SETTINGS_PAGE, withSettingsTable(readFileSync(SETTINGS_PAGE, 'utf8')));
