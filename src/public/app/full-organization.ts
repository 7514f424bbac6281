// Says in time that an organization can hold only so many changes. From then on, what people write in it
// stays on their own devices, and the only way on is a new organization.

import { MOST_OPERATIONS } from '../log/admission.js';
import type { StandingNotice } from '../ui/page.js';
import type { WorkspaceState } from '../workspace/state.js';

/** A busy company makes as many in a week or two. */
const LEFT_TO_WARN = 3000;

export function noticeOfFullness(workspace: WorkspaceState | null): StandingNotice | null {
  if (!workspace) return null;
  const left = MOST_OPERATIONS - workspace.cursor;
  if (left > LEFT_TO_WARN) return null;
  // The figure changes seldom, so that a screen reader doesn't read it again after every edit.
  const room = (Math.ceil(left / 100) * 100).toLocaleString('en');
  const text =
    left > 0
      ? `“${workspace.name}” is nearly full: about ${room} more changes fit in. What people write after that reaches nobody else. Before then, one of you has to create a new organization and invite the others there.`
      : `“${workspace.name}” is full. What you write here stays on this device and reaches nobody else. One of you has to create a new organization and invite the others there.`;
  return { text };
}
