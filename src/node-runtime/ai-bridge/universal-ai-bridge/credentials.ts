// Where a connection lies and how it is sealed. It asks no service, because the offline key rotation
// uses it too. Neither a credential nor a key is ever remembered.

import { hkdfSync } from 'node:crypto';
import { join } from 'node:path';
import { ConnectionScope } from '../../../public/ai-bridge/bridge-answers.js';
import { type ProviderId, providerById } from '../../../public/ai-bridge/provider-table.js';
import { fieldsOf } from '../../../public/common/fields.js';
import { isUuidInAnyCase } from '../../../public/common/identifiers.js';
import { type Infer, is } from '../../../public/common/shapes.js';
import { parseJson, textOf } from '../../../public/common/text.js';
import { ORGANIZATION_KEY_BYTES, openBox, sealBox } from '../../common/envelopes.js';
import type { Refusal } from '../../common/refusal.js';
import { refused } from './refused.js';

const BRIDGE_FOLDER = 'wovent-universal-ai-bridge-v1';
const CREDENTIAL_SCHEMA = 'wovent.ai-bridge.encrypted-credential.v1';

/** The place of one connection and of its ledger. */
export interface Slot {
  readonly organizationId: string;
  readonly scope: ConnectionScope;
  /** Whose it is: a member's id, or the organization's. */
  readonly subject: string;
  readonly provider: ProviderId;
}

const ProviderConnection = is.object({
  provider: is.text(),
  scope: ConnectionScope,
  model: is.text(),
  apiKey: is.text(),
  enabledForMembers: is.optional(is.boolean),
  allowVeskDelegation: is.optional(is.boolean),
  addedAt: is.text(),
  addedBy: is.text(),
});
export type ProviderConnection = Infer<typeof ProviderConnection>;

/** Below the data root; it holds one folder for each subject. */
export const scopeFolder = (organizationId: string, scope: ConnectionScope): string =>
  join(BRIDGE_FOLDER, organizationId, scope);

/** Below the data root: the slot's envelope, or with an ending another of its files. */
export function slotPath({ organizationId, scope, subject, provider }: Slot, ending = ''): string {
  const isNamed = isUuidInAnyCase(organizationId) && isUuidInAnyCase(subject);
  if (!isNamed || !ConnectionScope(scope) || !providerById(provider)) {
    throw refused(400, 'Invalid scope');
  }
  return join(scopeFolder(organizationId, scope), subject, `${provider}${ending}.json`);
}

/** Lends the key of a slot's subject, which seals its connections and signs its ledgers. */
export function withSubjectKey<Result>(
  organizationKey: Uint8Array,
  { organizationId, scope, subject }: Slot,
  use: (key: Uint8Array) => Result,
): Result {
  const isNamed = isUuidInAnyCase(organizationId) && isUuidInAnyCase(subject);
  if (!isNamed || organizationKey.length !== ORGANIZATION_KEY_BYTES) {
    throw refused(503, 'Tenant credential key unavailable');
  }
  const info = `wovent-ai-bridge-v1|${scope}|${subject}`;
  const key = new Uint8Array(hkdfSync('sha256', organizationKey, organizationId, info, 32));
  try {
    return use(key);
  } finally {
    key.fill(0);
  }
}

const headOf = ({ organizationId, scope, subject, provider }: Slot) => ({
  schema: CREDENTIAL_SCHEMA,
  organizationId,
  scope,
  subject,
  provider,
});

/**
 * The authenticated data of an envelope, so that one which is copied into another slot doesn't open
 * there.
 */
const bindingOf = ({ organizationId, scope, subject, provider }: Slot): Buffer =>
  Buffer.from([organizationId, scope, subject, provider, 'bridge-v1'].join('|'));

/** Seals a connection and returns the text of its file. */
export function sealConnection(
  organizationKey: Uint8Array,
  slot: Slot,
  connection: ProviderConnection,
): string {
  const box = withSubjectKey(organizationKey, slot, (key) =>
    sealBox(key, JSON.stringify(connection), bindingOf(slot)),
  );
  return JSON.stringify({ ...headOf(slot), ...box });
}

/** The refusal says what is wrong with an envelope that does not open. */
export function openConnection(
  organizationKey: Uint8Array,
  slot: Slot,
  envelope: unknown,
): ProviderConnection | Refusal {
  const fields = fieldsOf(envelope);
  if (Object.entries(headOf(slot)).some(([name, value]) => fields[name] !== value)) {
    return refused(409, 'Credential envelope is inconsistent');
  }
  const box = { iv: textOf(fields.iv), data: textOf(fields.data), tag: textOf(fields.tag) };
  const connection = withSubjectKey(organizationKey, slot, (key) => {
    try {
      return parseJson(openBox(key, box, bindingOf(slot)).toString('utf8'));
    } catch {
      return null;
    }
  });
  return ProviderConnection(connection)
    ? connection
    : refused(409, 'Credential integrity check failed');
}
