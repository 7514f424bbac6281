// A data root in which an organization stores something under its key in every place where it can,
// written as the node's services write it.

import { randomBytes, randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { createAuthService } from '../../node-runtime/accounts/auth-service.js';
import { randomToken, sha256Hex } from '../../node-runtime/common/digests.js';
import {
  organizationKey,
  roomProof,
  seal,
  sealOperation,
  unseal,
} from '../../node-runtime/common/envelopes.js';
import { fieldsOf, listOf } from '../../public/common/fields.js';

export const CLUB = 'a1b2c3d4-2222-4333-8444-555555555555';
export const FAMILY = 'b1b2c3d4-2222-4333-8444-555555555555';
export const [OWNER, BEN, CLEO] = ['0', '1', '2'].map(
  (digit) => `${digit.repeat(8)}-1111-4111-8111-111111111111`,
) as [string, string, string];

const CLUB_SECRET = randomToken();

type Fields = Readonly<Record<string, unknown>>;

const keyOf = (secret: unknown): Buffer => {
  const key = organizationKey(secret);
  if (!key) throw new Error('Not an organization key');
  return key;
};

export function openDataRoot(t: TestContext, prefix = 'wovent-rekey-') {
  const root = mkdtempSync(join(tmpdir(), prefix));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  return dataRoot(root);
}

/** Reads and writes the files of a data root. */
export function dataRoot(root: string) {
  const write = (path: string, content: unknown): void => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    const isRaw = typeof content === 'string' || content instanceof Uint8Array;
    writeFileSync(join(root, path), isRaw ? content : JSON.stringify(content));
  };
  const read = (path: string): Fields =>
    JSON.parse(readFileSync(join(root, path), 'utf8')) as Fields;

  const organization = (id = CLUB): Fields =>
    fieldsOf(listOf(read('wovent-accounts.json').orgs).find((each) => fieldsOf(each).id === id));

  /** Every file with its bytes, so that two states can be compared whole. */
  const snapshot = (): ReadonlyMap<string, string> =>
    new Map(
      readdirSync(root, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath ?? entry.path, entry.name))
        .sort()
        .map((path) => [path.slice(root.length + 1), readFileSync(path, 'base64')]),
    );

  /** What the organization's key opens, by file; throws where it opens nothing. */
  function openedWith(secret: unknown): ReadonlyMap<string, unknown> {
    const key = keyOf(secret);
    const plain = (iv: unknown, data: Uint8Array) =>
      unseal(key, Buffer.from(String(iv), 'base64url'), data).toString('utf8');
    const text = ({ iv, data }: Fields) => plain(iv, Buffer.from(String(data), 'base64url'));
    const opened = new Map<string, unknown>();
    for (const path of snapshot().keys()) {
      if (path === `${CLUB}.json`) {
        opened.set(path, listOf(read(path).messages).map(fieldsOf).map(text));
      } else if (path.endsWith('index.json')) {
        for (const { id, iv } of listOf(JSON.parse(readFileSync(join(root, path), 'utf8'))).map(
          fieldsOf,
        )) {
          const name = join(dirname(path), `${String(id)}.wvn`);
          opened.set(name, plain(iv, readFileSync(join(root, name))));
        }
      } else if (path.endsWith('.enc.json')) {
        opened.set(path, text(read(path)));
      }
    }
    return opened;
  }

  return { root, write, read, organization, snapshot, openedWith };
}

export type DataRoot = ReturnType<typeof dataRoot>;

/** Two organizations with the same owner and members; neither stores anything yet. */
export function writeAccounts({ write }: DataRoot): void {
  const members = [
    { userId: OWNER, role: 'owner', joined: 1 },
    { userId: BEN, role: 'editor', joined: 2 },
    { userId: CLEO, role: 'admin', joined: 3 },
  ];
  const invitation = (orgId: string, used: boolean) => ({ hash: randomToken(), orgId, used });
  const session = (organizationId: string) => ({ hash: randomToken(), organizationId });
  write('wovent-accounts.json', {
    users: [OWNER, BEN, CLEO].map((id) => ({
      id,
      email: `${id}@example.org`,
      displayName: 'Member',
    })),
    sessions: [{ hash: randomToken(), userId: BEN, expires: 9 }],
    orgs: [
      { id: CLUB, name: 'Rowing club', secret: CLUB_SECRET, keyEpoch: 5, members },
      { id: FAMILY, name: 'Family', secret: randomToken(), members },
    ],
    invites: [invitation(CLUB, false), invitation(CLUB, true), invitation(FAMILY, false)],
    documentServiceSessions: [session(CLUB), session(FAMILY)],
  });
}

/** One file of each sealed store, as the real services have written it for the rowing club. */
async function makeSealedFiles(): Promise<readonly (readonly [string, Buffer])[]> {
  const { checkedWork } = await import('./checked-work.js');
  const data = dataRoot(mkdtempSync(join(tmpdir(), 'wovent-sealed-')));
  try {
    writeAccounts(data);
    const members = { organizationId: CLUB, ownerId: OWNER, adminId: CLEO };
    const work = await checkedWork(data.root, createAuthService(data.root), members);
    const audit = await work.verifiedAudit();
    await work.assess(audit);
    await work.teach(audit.worklogId);
    await work.assess(await work.qualifiedDraft());
    return [...data.snapshot()]
      .filter(([path]) => path.endsWith('.enc.json'))
      .map(([path, bytes]) => [path, Buffer.from(bytes, 'base64')]);
  } finally {
    rmSync(data.root, { recursive: true, force: true });
  }
}

let sealedFiles: ReturnType<typeof makeSealedFiles> | undefined;

/** Fills every store of the rowing club. */
export async function writeStores(data: DataRoot): Promise<void> {
  const { write } = data;
  const key = keyOf(CLUB_SECRET);

  const messages = ['Paint the boat', 'Čluny — 船 🚣'].map((title, clock) => {
    const task = { entityType: 'task', entityId: randomUUID(), patch: { title } } as const;
    const operation = { opId: randomUUID(), actor: BEN, clock: clock + 1, ...task };
    return Object.assign({}, sealOperation(key, operation), { verifiedWriterUserId: BEN });
  });
  write(`${CLUB}.json`, { proof: roomProof(key), messages });

  const documents = ['Minutes', 'Budget'].map((name) => {
    const id = randomUUID();
    const { iv, data: bytes } = seal(key, `${name} ${randomBytes(40).toString('hex')}`);
    write(`documents/${CLUB}/${id}.wvn`, bytes);
    const [size, sha256] = [bytes.length, sha256Hex(bytes)];
    return { id, name, encrypted: true, iv: iv.toString('base64url'), size, sha256 };
  });
  write(`documents/${CLUB}/index.json`, documents);

  sealedFiles ??= makeSealedFiles();
  for (const [path, bytes] of await sealedFiles) write(path, bytes);
}
