import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { sha256Hex } from '../../node-runtime/common/digests.js';
import { createVeskTELKSpeechAdapter } from '../../node-runtime/voice/vesk-speech-independent.js';
import { until } from '../support/until.js';
import { scriptedVoice, silence } from '../support/voices.js';

const TEXT = 'Rinse\tthe boats.\n';
const ids = { organizationId: randomUUID(), employeeId: randomUUID(), taskId: randomUUID() };
const requester = { ...ids, userId: randomUUID(), organizationRole: 'admin' } as const;
const words = (text: string) => ({ text, textSha256: sha256Hex(text) });

type Change = Partial<Record<'order' | 'reply' | 'verified' | 'grant', object>>;

function openAdapter({ order, reply, verified, grant }: Change = {}) {
  const { voice, calls } = scriptedVoice();
  const adapter = createVeskTELKSpeechAdapter({
    verifySignedVeskAnswer: async () => ({
      ...ids,
      ...words(TEXT),
      valid: true,
      requesterId: requester.userId,
      ...verified,
    }),
    requireVoiceGrant: async () => ({ ...ids, authorized: true, scope: 'voice.speak', ...grant }),
    synthesize: voice.synthesize,
  });
  const speak = () =>
    adapter.speak({
      organizationId: ids.organizationId,
      veskEmployeeId: ids.employeeId,
      requester,
      reply: {
        schema: 'krt.telk.assistant-reply.v1',
        ...ids,
        ...words(TEXT),
        responseEngine: 'any',
        ...reply,
      },
      signedReceipt: { receipt: {}, signature: 'signed' },
      ...order,
    });
  return { speak, status: adapter.status, calls };
}

test('nothing is spoken unless reply, signature and grant all agree', async () => {
  const cases: [Change, RegExp][] = [
    [{ order: { requester: { ...requester, organizationRole: 'editor' } } }, /^Authenticated/],
    [{ reply: { voice: 'another' } }, /response shape/],
    [{ reply: { text: `${TEXT} ` } }, /unaltered/],
    [{ reply: { employeeId: randomUUID() } }, /unaltered/],
    [{ reply: words('a'.repeat(1601)) }, /unaltered/],
    [{ reply: words('A form\ffeed in it') }, /unaltered/],
    [{ order: { signedReceipt: { receipt: {} } } }, /^Unsigned/],
    [{ reply: words('Other words 😀 than signed') }, /did not bind/],
    [{ verified: { valid: 'true' } }, /did not bind/],
    [{ verified: { requesterId: randomUUID() } }, /did not bind/],
    [{ grant: { scope: 'ai.reason' } }, /grant denied/],
  ];
  for (const [change, message] of cases) {
    const { speak, calls } = openAdapter(change);
    await assert.rejects(speak(), { message });
    assert.deepEqual(calls, []);
  }
});

test('one reply is spoken at a time, exactly as it was given', async () => {
  const { speak, status, calls } = openAdapter();
  const first = speak();
  await assert.rejects(speak(), { status: 429 });
  assert.deepEqual([status().busy, calls.map(({ text }) => text)], [true, [TEXT]]);
  calls[0]?.finish(Buffer.from('no audio'));
  await assert.rejects(first, { status: 502 });
  const second = speak();
  (await until(() => calls[1])).finish();
  const { audioSha256, sourceTaskId } = await second;
  assert.deepEqual([audioSha256, sourceTaskId], [sha256Hex(silence()), ids.taskId]);
});
