// One organization's file of devices and messages, parsed again only after it changed on disk.

import { is } from '../../../public/common/shapes.js';
import { RosterDevice, StoredMessage } from '../../../public/messenger/message-format.js';
import { sha256Base64url } from '../../common/digests.js';
import { fileIdentity, rememberFile } from '../../common/files.js';
import { type GrowingList, growingList } from '../../common/growing-list.js';
import { demand } from '../../common/refusal.js';

const SCHEMA = 'wovent.messenger.encrypted.v1';
const CLOSING = Buffer.from(']}');
/** The approximate memory that one parsed device or heading takes. */
const ENTRY_BYTES = 512;

export interface MessengerDevice extends RosterDevice {
  readonly revokedAt?: string;
}

/** Enough of a message to find it and to know who may fetch it. */
interface Heading {
  readonly id: string;
  readonly participants: readonly string[];
  /** Identifies this message and all before it, in their order, without revealing anything else. */
  readonly mark: string;
}

export interface MessengerState {
  readonly devices: readonly MessengerDevice[];
  /** One for each message, in the same order. */
  readonly headings: readonly Heading[];
  readonly messages: GrowingList;
}

const EMPTY: MessengerState = { devices: [], headings: [], messages: growingList() };

const Stored = is.object({
  schema: is.oneOf(SCHEMA),
  devices: is.list(RosterDevice),
  messages: is.list(StoredMessage),
});

const headingAfter = (
  last: Heading | undefined,
  { payload, senderUserId }: StoredMessage,
): Heading => ({
  id: payload.id,
  participants: [senderUserId, ...payload.recipientUserIds],
  mark: sha256Base64url(`${last?.mark ?? ''}${payload.id}`),
});

function headingsOf(messages: readonly StoredMessage[]): readonly Heading[] {
  const headings: Heading[] = [];
  for (const message of messages) headings.push(headingAfter(headings.at(-1), message));
  return headings;
}

function parse(text: string): MessengerState {
  const file: unknown = JSON.parse(text);
  const { devices, messages } = demand(Stored, file, 500, 'Messenger storage integrity invalid');
  return { devices, headings: headingsOf(messages), messages: growingList(messages) };
}

export const messageAt = (state: MessengerState, index: number): StoredMessage =>
  state.messages.at(index) as StoredMessage;

export const withMessage = (state: MessengerState, message: StoredMessage): MessengerState => ({
  devices: state.devices,
  headings: [...state.headings, headingAfter(state.headings.at(-1), message)],
  messages: state.messages.with(message),
});

export interface StoreFile {
  read(): Promise<MessengerState>;
  write(state: MessengerState): Promise<void>;
  /** Roughly how much memory it takes. */
  bytes(): number;
}

export function openStoreFile(path: string, orgId: string): StoreFile {
  const file = rememberFile(path, parse);
  return {
    bytes() {
      const { devices, headings, messages } = file.held() ?? EMPTY;
      return messages.text.length + (devices.length + headings.length) * ENTRY_BYTES;
    },
    read: async () => (await file.read()) ?? EMPTY,
    write(state) {
      const fields = JSON.stringify({ schema: SCHEMA, orgId, devices: state.devices }).slice(0, -1);
      const opening = Buffer.from(`${fields},"messages":[`);
      return file.replace([opening, state.messages.text, CLOSING], state);
    },
  };
}

/** What a page that has fetched everything asks for again and again. */
export interface Summary {
  readonly devices: readonly MessengerDevice[];
  readonly total: number;
  /** The last message's mark; empty when there is none. */
  readonly mark: string;
}

/**
 * Remembers the summary of every organization. The files of many organizations don't fit into memory
 * together, and each open page would otherwise have its own read anew every few seconds.
 */
export function rememberSummaries(
  pathOf: (organizationId: string) => string,
  read: (organizationId: string) => Promise<MessengerState>,
): (organizationId: string) => Promise<Summary> {
  const summaries = new Map<string, { readonly identity: string | null; readonly of: Summary }>();
  return async (organizationId) => {
    const path = pathOf(organizationId);
    const identity = await fileIdentity(path);
    const known = summaries.get(organizationId);
    if (known && known.identity === identity) return known.of;
    const { devices, headings } = await read(organizationId);
    const of = { devices, total: headings.length, mark: headings.at(-1)?.mark ?? '' };
    // What was read while the file was replaced may belong to the one or the other.
    if ((await fileIdentity(path)) === identity) summaries.set(organizationId, { identity, of });
    return of;
  };
}
