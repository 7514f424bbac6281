import type { AccountApi, Commit, LocalWorkspace, Say } from '../../ui/page.js';
import type { DocumentControl } from '../document-control.js';

/** What the page hands the template library. */
export interface TemplateLibraryOptions {
  workspace(): LocalWorkspace | null;
  account(): AccountApi;
  readonly notify: Say;
  setPage(key: string): void;
  readonly commit: Commit;
  /** Draws the Templates page again if it is shown. */
  onUpdated(): void;
  readonly documentControl: Pick<
    DocumentControl,
    'saveTemplateSource' | 'saveBinaryTemplateSource' | 'saveCustomTemplate'
  >;
}
