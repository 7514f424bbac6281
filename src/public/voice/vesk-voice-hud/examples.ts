// What somebody who opens the dialog can ask, and who reads it.

import { isOwnerOrAdmin, type Role } from '../../common/roles.js';
import { html, type Markup } from '../../ui/markup.js';
import { ALL_CAN_READ } from '../../workforce/read-text.js';

/** They work in every organization, whatever it has set up or taught so far. */
const REPORT = '“Give me today’s report”';
const STATUS = '“What is the status of our work?”';

export function examplesFor(role: Role | ''): Markup {
  if (isOwnerOrAdmin(role)) {
    return html`<p class="muted">You can ask: ${STATUS} or ${REPORT}. ${ALL_CAN_READ}</p>`;
  }
  return html`${role === 'editor' && html`<p class="muted">You can ask: ${REPORT}</p>`}`;
}
