import type { AccountApi, Commit, LocalWorkspace } from '../../ui/page.js';
import type { DocumentControl } from '../document-control.js';

/** What the page hands the template library. */
export interface TemplateLibraryOptions {
  workspace(): LocalWorkspace | null;
  account(): AccountApi;
  notify(message: string): void;
  setPage(key: string): void;
  readonly commit: Commit;
  /** Draws the Templates page again if it is shown. */
  onUpdated(): void;
  readonly documentControl: Pick<
    DocumentControl,
    'saveTemplateSource' | 'saveBinaryTemplateSource' | 'saveCustomTemplate'
  >;
}
