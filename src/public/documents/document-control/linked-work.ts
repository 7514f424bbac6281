// What the workspace knows about a revision: the work of which it is a copy, and its activity.

import { textOf } from '../../common/text.js';
import { recordsOf } from '../../log/core.js';
import type { LocalWorkspace } from '../../ui/page.js';
import { creditsIn } from '../../workforce/credit.js';
import type { ControlledDocumentEntry } from '../document-entry.js';

/** The activity to which an upload would be linked; none when it was deleted since it was chosen. */
export function chosenActivity({ ops }: LocalWorkspace, id: string) {
  const event = recordsOf(ops)('event', id);
  return event?.deleted === false ? { id, title: textOf(event.values.title) || 'Event' } : null;
}

/** Finds what members call that work and that activity, or "". */
export function linkedWork(workspace: LocalWorkspace) {
  const find = recordsOf(workspace.ops);
  const credits = creditsIn(workspace);
  return {
    /** The copy's own name has none of the title's letters beyond ASCII. */
    titleOf({ recordType = 'upload', recordId }: ControlledDocumentEntry): string {
      if (recordType === 'upload' || !recordId) return '';
      const work = find(recordType, recordId);
      return work ? credits.titleOf(work) || textOf(work.values.employeeName) : '';
    },
    activityOf: ({ linkedEvent = '' }: ControlledDocumentEntry): string =>
      textOf(find('event', linkedEvent)?.values.title),
  };
}
