// Who has signed in on this device, with which address, and where they belonged. A node that was
// restored from a backup may have lost an account or a whole organization, and then only the devices
// of its members know of it.

import { fieldsOf, listOf, textOrEmpty } from '../common/fields.js';
import { is } from '../common/shapes.js';
import { parseJson } from '../common/text.js';

const KEY = 'wovent-device-members-v1';

interface DeviceMember {
  readonly email: string;
  readonly organizations: readonly string[];
  /** The lost organizations of which the member doesn't want to be told any more. */
  readonly dismissed: readonly string[];
}

interface Account {
  readonly id: string;
  readonly email: string;
}

export interface DeviceMembers {
  /** Takes the memberships that the node names for an account. */
  note(account: Account, organizationIds: readonly string[]): void;
  /** The ids of earlier accounts with the same address. The node gives an address to one at a time. */
  formerIds(account: Account): ReadonlySet<string>;
  /** Whether an account, or an earlier one with its address, belonged to an organization. */
  belonged(account: Account, organizationId: string): boolean;
  dismiss(account: Account, organizationId: string): void;
  isDismissed(account: Account, organizationId: string): boolean;
  /** Forgets organizations whose copies have left the device, and whoever had to do with no other. */
  forget(organizationIds: readonly string[]): void;
}

const isText = is.text();
const addressOf = ({ email }: Account): string => email.trim().toLowerCase();

function readMember(stored: unknown): DeviceMember {
  const { email, organizations, dismissed } = fieldsOf(stored);
  return {
    email: textOrEmpty(email),
    organizations: listOf(organizations).filter(isText),
    dismissed: listOf(dismissed).filter(isText),
  };
}

export function createDeviceMembers(storage: Pick<Storage, 'getItem' | 'setItem'>): DeviceMembers {
  // Read each time, since other windows write it too.
  const read = (): Map<string, DeviceMember> =>
    new Map(
      Object.entries(fieldsOf(parseJson(storage.getItem(KEY) ?? ''))).map(([id, member]) => [
        id,
        readMember(member),
      ]),
    );

  function change(account: Account, fields: (before: DeviceMember) => Partial<DeviceMember>): void {
    const members = read();
    const before = members.get(account.id) ?? readMember(null);
    members.set(account.id, { ...before, email: addressOf(account), ...fields(before) });
    const text = JSON.stringify(Object.fromEntries(members));
    if (text === storage.getItem(KEY)) return;
    try {
      storage.setItem(KEY, text);
    } catch {
      // On a full device, the next sign-in tries again.
    }
  }

  const join = (some: readonly string[], more: readonly string[]): string[] => [
    ...new Set([...some, ...more]),
  ];

  function forget(organizationIds: readonly string[]): void {
    const remain = (ids: readonly string[]): string[] =>
      ids.filter((id) => !organizationIds.includes(id));
    const remaining = [...read()]
      .map(([id, { email, organizations, dismissed }]) => {
        const member = {
          email,
          organizations: remain(organizations),
          dismissed: remain(dismissed),
        };
        return [id, member] as const;
      })
      .filter(([, { organizations, dismissed }]) => organizations.length + dismissed.length > 0);
    storage.setItem(KEY, JSON.stringify(Object.fromEntries(remaining)));
  }

  function formerIds(account: Account): ReadonlySet<string> {
    const address = addressOf(account);
    const isFormer = ([id, { email }]: [string, DeviceMember]): boolean =>
      id !== account.id && address !== '' && email === address;
    return new Set([...read()].filter(isFormer).map(([id]) => id));
  }

  return {
    note: (account, organizationIds) =>
      change(account, ({ organizations, dismissed }) => ({
        organizations: join(organizations, organizationIds),
        // An organization that is back may be lost once more.
        dismissed: dismissed.filter((id) => !organizationIds.includes(id)),
      })),
    forget,
    formerIds,
    belonged(account, organizationId) {
      const members = read();
      return [account.id, ...formerIds(account)].some((id) =>
        members.get(id)?.organizations.includes(organizationId),
      );
    },
    dismiss: (account, organizationId) =>
      change(account, ({ dismissed }) => ({ dismissed: join(dismissed, [organizationId]) })),
    isDismissed: ({ id }, organizationId) =>
      read().get(id)?.dismissed.includes(organizationId) === true,
  };
}
