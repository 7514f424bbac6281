// Whether the report scheduler's minute costs the same in a large organization as in a small one.
import { randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AccountDatabase } from '../../node-runtime/accounts/auth-service/records.js';
import {
  createReportScheduler,
  SUBSCRIPTIONS_FILE,
} from '../../node-runtime/reports/report-scheduler.js';
import { compareTimes, type Row } from './row.js';
import { sampleLog } from './sample-log.js';
import { sampleOrganization } from './sample-organization.js';

const SUBSCRIPTIONS = 20;
const SLOTS = [
  { mode: 'morning', at: '06:00' },
  { mode: 'evening', at: '17:00' },
];
const NOON = new Date('2026-03-02T12:00Z');

/** Gives the founder's organization further members, and answers the ids of all. */
async function addMembers(root: string): Promise<string[]> {
  const path = join(root, 'wovent-accounts.json');
  const accounts = JSON.parse(await readFile(path, 'utf8')) as AccountDatabase;
  const [[founder], [organization]] = [accounts.users, accounts.orgs];
  if (!founder || !organization) throw new Error('The organization was not founded');
  const users = Array.from({ length: SUBSCRIPTIONS }, () => ({ ...founder, id: randomUUID() }));
  const members = users.map(({ id }) => ({ userId: id, role: 'owner' }));
  await writeFile(
    path,
    JSON.stringify({ ...accounts, users, orgs: [{ ...organization, members }] }),
  );
  return users.map(({ id }) => id);
}

/** A tick at noon: the morning's reports exist, and the evening's are not due. */
async function idleTick(root: string, operations: number) {
  const log = sampleLog().slice(0, operations);
  const { accounts, organizationId, writeToRoom } = await sampleOrganization(root, log);
  const rows = (await addMembers(root)).map((userId) => ({
    enabled: true,
    timeZone: 'UTC',
    slots: SLOTS,
    organizationId,
    userId,
  }));
  await writeFile(join(root, SUBSCRIPTIONS_FILE), JSON.stringify(rows));
  const { tick } = createReportScheduler({
    root,
    authorize: accounts.authorizeAIManager,
    writeToRoom,
  });
  const morning = await tick(NOON);
  if ('busy' in morning || morning.generated !== SUBSCRIPTIONS)
    throw new Error('Reports are missing');
  return { run: () => tick(NOON) };
}

export async function* reportRows(folder: string): AsyncGenerator<Row> {
  const large = await idleTick(join(folder, 'large'), 26_000);
  const small = await idleTick(join(folder, 'small'), 100);
  yield {
    title: 'an idle report tick, 20 subscriptions: on 26,000 operations / on 100',
    ratio: await compareTimes(large, small),
    limit: 2,
  };
}
