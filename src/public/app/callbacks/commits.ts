// The ways in which modules write into the workspace, each with its own guards.

import {
  isFeatureOrganization,
  isFernwickWorkspace,
  MAKER_ORGANIZATION,
  SOAP_CLIENT_ORGANIZATION,
} from '../../common/feature-organizations.js';
import { isOwnerOrAdmin, isWriter } from '../../common/roles.js';
import { is } from '../../common/shapes.js';
import { newOperation, validOperation } from '../../log/core.js';
import type { Change, Commit, Page } from '../../ui/page.js';

const BRIDGE_TYPES: ReadonlySet<string> = new Set(['note', 'task', 'ai-training']);
const TRAINING_TYPES: ReadonlySet<string> = new Set([
  'ai-training',
  'ai-knowledge',
  'ai-assignment',
]);
const WORKFORCE_TYPES: ReadonlySet<string> = new Set([...TRAINING_TYPES, 'ai-employee']);
const LARGEST_BATCH = 400;

const isPatchOf =
  (types: ReadonlySet<string>) =>
  ({ entityType, entityId, patch, deleted }: Change): boolean =>
    types.has(entityType) && typeof entityId === 'string' && is.fields(patch) && !deleted;

/** Whether a change makes a valid operation. The log drops invalid ones without an error. */
const makesOperation = (change: Change): boolean =>
  validOperation(newOperation({ ...change, actor: crypto.randomUUID(), log: [] }));

export function createCommits(
  page: Page,
  maker = MAKER_ORGANIZATION,
  soapClient = SOAP_CLIENT_ORGANIZATION,
) {
  const isSignedIn = (): boolean => Boolean(page.workspace() && page.account().user);

  function write(changes: readonly Change[]): Promise<boolean> {
    const workspace = page.workspace();
    if (!workspace) return Promise.resolve(false);
    const saved = page.append(workspace, changes);
    page.render();
    return saved;
  }

  const quiet: Commit = (entityType, entityId, patch) => write([{ entityType, entityId, patch }]);

  const strict =
    (refusal: string): Commit =>
    (...change) => {
      if (!page.workspace()) throw new Error(refusal);
      return quiet(...change);
    };

  /** Several changes at once. Each `commit` would draw the page anew. */
  const several =
    (refusal: string) =>
    (changes: readonly Change[]): Promise<boolean> => {
      if (!page.workspace()) throw new Error(refusal);
      return changes.length > 0 ? write(changes) : Promise.resolve(true);
    };

  const messenger: Commit = (...change) => {
    if (!isSignedIn()) throw new Error('Signed-in organization required');
    return quiet(...change);
  };

  const bridge: Commit = (type, id, patch) => {
    if (!isSignedIn() || !isWriter(page.role())) {
      throw new Error('Active signed-in organizational editor required for AI Bridge changes');
    }
    if (!BRIDGE_TYPES.has(type) || !id || !is.fields(patch)) {
      throw new Error('AI Bridge tool action denied');
    }
    return quiet(type, id, patch);
  };

  /**
   * Writes all records of a pack, or none. Only the soap client's pack may include AI employees.
   */
  async function companyBatch(changes: readonly Change[]): Promise<boolean> {
    const isSoapClient = isFernwickWorkspace(page.workspace(), soapClient);
    const isMaker = isFeatureOrganization(maker, page.workspace());
    if (!(isMaker || isSoapClient) || !isSignedIn() || !isOwnerOrAdmin(page.role())) {
      throw new Error('Authenticated KRT company admin required for batch training');
    }
    const isAdmitted = isPatchOf(isSoapClient ? WORKFORCE_TYPES : TRAINING_TYPES);
    if (changes.length === 0 || changes.length > LARGEST_BATCH || !changes.every(isAdmitted)) {
      throw new Error('Invalid company training batch');
    }
    if (!changes.every(makesOperation)) {
      throw new Error('Duplicate operation IDs; training batch rejected');
    }
    return write(changes);
  }

  return { quiet, strict, several, messenger, bridge, companyBatch };
}
