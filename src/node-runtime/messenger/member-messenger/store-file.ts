// One organization's file of devices and messages, parsed again only after it changed on disk.

import { is } from '../../../public/common/shapes.js';
import { parseJson } from '../../../public/common/text.js';
import { RosterDevice, StoredMessage } from '../../../public/messenger/message-format.js';
import { sha256Base64url } from '../../common/digests.js';
import { fileIdentity, readBytesFile, withPath } from '../../common/files.js';
import { closeList, untilClosed } from '../../common/growing-file.js';
import { type GrowingList, growingList, readList } from '../../common/growing-list.js';
import { readInTurn } from '../../common/large-files.js';
import { demand } from '../../common/refusal.js';
import { rememberLoaded } from '../../common/remembered-file.js';

const SCHEMA = 'wovent.messenger.encrypted.v1';
const CLOSING = Buffer.from(']}');
/** What stands in place of the closing brackets in a copy of the growing file. */
const NEXT_MESSAGE = /(?<=\}),\{$/;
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

/**
 * Where the list of messages starts in a file as `write` makes it. Before that, a member may have put the
 * same text into a device's key; behind it, no message can hold it.
 */
const LIST = '"messages":[';

/**
 * Parses one message after another and serves others in between: a full file takes seconds. Null when the
 * file has another form than `write` gives it.
 */
async function parseInSlices(file: Buffer): Promise<MessengerState | null> {
  const start = file.lastIndexOf(LIST) + LIST.length;
  const end = file.length - CLOSING.length;
  if (start < LIST.length || !file.subarray(end).equals(CLOSING)) return null;
  const opening = parseJson(file.toString('utf8', 0, start) + CLOSING.toString());
  if (!Stored(opening)) return null;
  const headings: Heading[] = [];
  const messages = await readList(file.subarray(start, end), 'payload', (message) => {
    if (!StoredMessage(message)) return false;
    headings.push(headingAfter(headings.at(-1), message));
    return true;
  });
  return messages && { devices: opening.devices, headings, messages };
}

/** Another program may have written the same fields in another order or with spaces. */
function parseAtOnce(file: Buffer): MessengerState {
  const value: unknown = JSON.parse(file.toString('utf8'));
  const { devices, messages } = demand(Stored, value, 500, 'Messenger storage integrity invalid');
  const headings: Heading[] = [];
  for (const message of messages) headings.push(headingAfter(headings.at(-1), message));
  return { devices, headings, messages: growingList(messages) };
}

async function load(path: string): Promise<MessengerState | null> {
  const copy = await readBytesFile(path);
  const file = copy && closeList(copy, NEXT_MESSAGE, CLOSING);
  return (
    file && ((await parseInSlices(file)) ?? withPath(path, () => parseAtOnce(untilClosed(file))))
  );
}

export const messageAt = (state: MessengerState, index: number): StoredMessage =>
  state.messages.at(index) as StoredMessage;

export const withMessage = (state: MessengerState, message: StoredMessage): MessengerState => ({
  devices: state.devices,
  headings: [...state.headings, headingAfter(state.headings.at(-1), message)],
  messages: state.messages.with(message),
});

export type StoreFile = ReturnType<typeof openStoreFile>;

export function openStoreFile(path: string, orgId: string) {
  const file = rememberLoaded(path, () => readInTurn(path, () => load(path)));
  return {
    /** Roughly how much memory it takes. */
    bytes() {
      const { devices, headings, messages } = file.held() ?? EMPTY;
      return messages.text.length + (devices.length + headings.length) * ENTRY_BYTES;
    },
    read: async () => (await file.read()) ?? EMPTY,
    write(state: MessengerState): Promise<void> {
      const fields = JSON.stringify({ schema: SCHEMA, orgId, devices: state.devices }).slice(0, -1);
      const opening = Buffer.from(`${fields},"messages":[`);
      const before = file.held();
      // Messages are only ever added, and what stands in front of them changes only with the devices.
      const isSame = before?.devices === state.devices;
      const same = isSame ? opening.length + before.messages.text.length : 0;
      return file.replace([opening, state.messages.text, CLOSING], state, same);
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
