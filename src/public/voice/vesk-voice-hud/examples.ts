// What somebody who opens the dialog for the first time can ask.

import { isOwnerOrAdmin, type Role } from '../../common/roles.js';
import { html, type Markup } from '../../ui/markup.js';
import { ALL_CAN_READ } from '../../workforce/read-text.js';

const REPORT = 'Give me today’s report';
const FOR_MANAGERS = ['What is the status of our work?', REPORT];
/** Requests that work in every organization, whatever it has set up or taught so far. */
const EXAMPLES: Readonly<Record<Role, readonly string[]>> = {
  owner: FOR_MANAGERS,
  admin: FOR_MANAGERS,
  editor: [REPORT],
  viewer: [],
};

export const examplesFor = (role: Role | ''): Markup => {
  const examples = role === '' ? [] : EXAMPLES[role];
  return html`${isOwnerOrAdmin(role) && html`<p class="muted">${ALL_CAN_READ}</p>`}
  ${
    examples.length > 0 &&
    html`<p class="muted">You can ask, for example:</p>
      <ul>${examples.map((example) => html`<li>“${example}”</li>`)}</ul>`
  }`;
};
