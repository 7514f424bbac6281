// What the page asks of the modules that draw some of its pages and help on others. `app` makes
// each of them once. One that this version doesn't have is simply absent: its page and its buttons
// then say so.

import type { SheetTemplate } from '../documents/wovent-templates.js';
import type { MaterializedRecord } from '../log/core.js';
import type { Markup } from '../ui/markup.js';
import type { LocalWorkspace } from '../ui/page.js';
import type { CoachObservation } from '../workforce/vesk-context-coach.js';

export interface PageModules {
  readonly messenger?: {
    render(): Markup;
    refresh(): Promise<void>;
    onShow(): void;
    onOnline(): void;
    /** Leaves any meeting and forgets what belongs to the organization. */
    close(): void;
    /** Whether the click was on one of its controls; it is then handled. */
    click(event: MouseEvent): boolean;
    submit(event: SubmitEvent): void;
    input(event: Event): void;
  };
  readonly documentControl?: {
    summary(): Markup;
    refresh(): Promise<void>;
    /** Stores a snapshot of a record as a new document version. */
    saveRecord(
      type: string,
      record: MaterializedRecord,
    ): Promise<{ readonly name?: string; readonly version: number }>;
  };
  readonly templateLibrary?: {
    render(): Markup;
    refresh?(): Promise<void>;
  };
  readonly workTools?: {
    spreadsheet(workspace: LocalWorkspace): Markup;
    forms(workspace: LocalWorkspace): Markup;
    createTemplateSheet(template: SheetTemplate): void;
  };
  readonly aiBridge?: {
    render(workspace: LocalWorkspace): Markup;
    refresh(): Promise<void>;
    clear(): void;
  };
  readonly vault?: {
    render(): Markup;
    refresh(): Promise<void>;
    /** Whether the click was on one of its controls; it is then handled. */
    click(event: MouseEvent): boolean;
  };
  readonly workforce?: {
    render(workspace: LocalWorkspace): Markup;
    refreshRuntime(): Promise<void>;
  };
  readonly livePanel?: {
    render(workspace: LocalWorkspace): Markup;
  };
  readonly reports?: {
    render(workspace: LocalWorkspace): Markup;
    tick(): Promise<void>;
  };
  readonly coach?: {
    observe(observation: CoachObservation): void;
    render(): void;
    clear(): void;
  };
  readonly assistant?: object;
}

/** What a page says, and a button, when the module that it needs is absent. */
export const notInThisVersion = (name: string): string =>
  `“${name}” isn’t part of this version of Wovent.`;
