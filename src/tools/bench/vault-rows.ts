// Whether the vault stays as fast with large files and a long audit list.
import { randomBytes } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { macOf } from '../../node-runtime/vault/private-vault/master-key.js';
import { createPrivateVault } from '../../node-runtime/vault/private-vault.js';
import { ATTACHMENT_BYTES } from '../../public/vault/record-rules.js';
import { rewrite } from './plain-rewrite.js';
import { compareTimes, type Row } from './row.js';
import { sampleMember } from './sample-members.js';

const RECORDS = 50;
const LISTS = 20;
const AUDIT_ENTRIES = 20_000;
const NOTE = { classification: 'board', title: 'Minutes', content: 'The lease is renewed.' };

/** A vault whose one organization holds fifty records of one kind. */
async function vaultWith(root: string, body: object) {
  const member = sampleMember();
  const { handle } = createPrivateVault({ root, authorize: async () => member });
  const call = (action: string, id = '') =>
    handle({ req: { headers: {} }, orgId: member.organizationId, action, id, body });
  let recordId = '';
  for (let count = 0; count < RECORDS; count += 1) recordId = String((await call('create')).id);
  return {
    member,
    recordId,
    read: () => call('read', recordId),
    async list(): Promise<void> {
      for (let count = 0; count < LISTS; count += 1) await call('list');
    },
  };
}

function longAudit(master: Buffer, actorId: string, recordId: string): Buffer {
  let prev = 'genesis';
  const entries = Array.from({ length: AUDIT_ENTRIES }, () => {
    const fields = { at: '2026-01-01T08:00:00.000Z', actorId, action: 'read', recordId, prev };
    prev = macOf(master, fields);
    return { ...fields, hash: prev };
  });
  return Buffer.from(JSON.stringify(entries));
}

export async function* vaultRows(root: string): AsyncGenerator<Row> {
  const pdf = randomBytes(ATTACHMENT_BYTES.max);
  pdf.write('%PDF');
  const attachment = {
    filename: 'lease.pdf',
    mime: 'application/pdf',
    base64: pdf.toString('base64'),
  };
  const [files, texts] = [
    await vaultWith(root, { ...NOTE, attachment }),
    await vaultWith(root, NOTE),
  ];
  yield {
    title: 'a list of 50 protected files of 2 MiB / of 50 short texts',
    ratio: await compareTimes({ run: files.list }, { run: texts.list }),
    limit: 2,
  };

  const folder = join(root, 'wovent-private-vault-v1');
  const audit = longAudit(
    await readFile(join(folder, 'host-master.key')),
    texts.member.userId,
    texts.recordId,
  );
  await writeFile(join(folder, texts.member.organizationId, 'audit.json'), audit);
  yield {
    title: 'a read at 20,000 audit entries / a flushed rewrite of the audit file',
    ratio: await compareTimes(
      { run: texts.read },
      { run: () => rewrite(join(root, 'plain'), audit) },
    ),
    limit: 0.7,
  };
}
