// Models that do as a test says: one inside the process, and one behind the real adapter protocol.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import {
  REASONING_SCHEMA,
  type ReasoningModel,
  type ReasoningReceipt,
  type ReasoningRequest,
} from '../../node-runtime/workforce/reasoning.js';
import { readTaskText } from '../../node-runtime/workforce/task-text.js';

type Fields = Readonly<Record<string, unknown>>;

export const SCRIPTED_ANSWER = 'Rinse the boats after every outing.';
const SCRIPTED_REVIEW = 'Nothing says how to dry them.';

/** A sound receipt of the local model that cites the best evidence, with these fields changed. */
export const receiptFor = (request: ReasoningRequest, changed: Fields = {}): ReasoningReceipt => ({
  schema: REASONING_SCHEMA,
  organizationId: request.organizationId,
  employeeId: request.employeeId,
  answer: readTaskText(request.question).form === 'review' ? SCRIPTED_REVIEW : SCRIPTED_ANSWER,
  model: 'scripted',
  sourceHashes: request.evidence
    .slice(0, 1)
    .map(({ id, content }) => ({ id, sha256: sha256Hex(content) })),
  citationStatus: 'verified_indices',
  cpuOnly: true,
  gpuLayers: 0,
  externalActionExecuted: false,
  seconds: 0.1,
  ...changed,
});

/** Set `answer` to change the receipt's fields, to wait or to throw. */
export function scriptedModel() {
  const script = {
    requests: [] as ReasoningRequest[],
    answer: (
      _request: ReasoningRequest,
      _signal: AbortSignal | undefined,
    ): Fields | Promise<Fields> => ({}),
    infer: (async (request, options) => {
      script.requests.push(request);
      return receiptFor(request, await script.answer(request, options?.signal));
    }) as ReasoningModel,
  };
  return script;
}

interface AdapterScript {
  /** Fields that differ from a sound receipt. */
  readonly receipt?: Fields;
  /** Printed in place of a receipt. */
  readonly output?: string;
  readonly errors?: string;
  readonly exitCode?: number;
  /** How long it stays after its answer. */
  readonly delayMs?: number;
  /** Never ends by itself. */
  readonly hangs?: boolean;
}

interface AdapterCall {
  readonly request: ReasoningRequest;
  readonly environment: Readonly<Record<string, string>>;
  readonly pid: number;
}

const ADAPTER = `
import { appendFileSync, readFileSync } from 'node:fs';
import { json } from 'node:stream/consumers';
import { receiptFor } from ${JSON.stringify(import.meta.url)};
const beside = (name) => new URL(name, import.meta.url);
const script = JSON.parse(readFileSync(beside('script.json'), 'utf8'));
const request = await json(process.stdin);
const call = { request, environment: process.env, pid: process.pid };
appendFileSync(beside('calls'), JSON.stringify(call) + '\\n');
process.stderr.write(script.errors ?? '');
process.stdout.write(script.output ?? JSON.stringify(receiptFor(request, script.receipt)));
process.exitCode = script.exitCode ?? 0;
setTimeout(() => undefined, script.hangs ? 120_000 : (script.delayMs ?? 0));
`;

/** An adapter script for `WOVENT_VESK_ADAPTER`. It answers soundly until it is told otherwise. */
export function scriptedAdapter(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'wovent-adapter-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'adapter.mjs');
  const behave = (script: AdapterScript): void =>
    writeFileSync(join(folder, 'script.json'), JSON.stringify(script));
  writeFileSync(path, ADAPTER);
  writeFileSync(join(folder, 'calls'), '');
  behave({});
  const calls = (): AdapterCall[] =>
    readFileSync(join(folder, 'calls'), 'utf8')
      .split('\n')
      .slice(0, -1)
      .map((line) => JSON.parse(line) as AdapterCall);
  return { path, behave, calls };
}
