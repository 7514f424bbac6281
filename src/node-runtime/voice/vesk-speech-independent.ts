// A specialist tool that speaks a signed reply in the approved voice, whatever text engine wrote
// it. Its caller has to supply the verifier and the grant, since the node authority has no scope
// for it.

import { fieldsOf, hasOnlyFields } from '../../public/common/fields.js';
import { isUuidInAnyCase } from '../../public/common/identifiers.js';
import { areFunctions, type Infer, is } from '../../public/common/shapes.js';
import type { WorkspacePrincipal } from '../accounts/auth-service/principals.js';
import { sha256Hex } from '../common/digests.js';
import { refusal } from '../common/refusal.js';
import { isAdministrator } from '../workforce/administrator.js';
import { synthesizeApprovedVESK } from './approved-voice.js';
import { isWav } from './wav.js';

export const VESK_SPEECH_SCHEMA = 'wovent.telk.vesk-approved-speech.v1';

const SCOPE = 'voice.speak';
const MOST_BYTES = 24 * 1024 * 1024;
/** The control characters below the space, except tab, line feed and carriage return. */
const CONTROL_CHARACTER = /[^\t\n\r -\uffff]/;

const REPLY_FIELDS = {
  schema: is.oneOf('krt.telk.assistant-reply.v1'),
  organizationId: is.text(),
  employeeId: is.text(),
  taskId: isUuidInAnyCase,
  text: is.text(),
  textSha256: is.digest,
  responseEngine: is.text({ min: 3, max: 128 }),
};
const Reply = is.object(REPLY_FIELDS);
type Reply = Infer<typeof Reply>;

interface SpeechOrder {
  readonly organizationId: string;
  readonly veskEmployeeId: string;
  readonly requester: WorkspacePrincipal;
  readonly reply: unknown;
  readonly signedReceipt: unknown;
}

const says = (answer: unknown, expected: Readonly<Record<string, unknown>>): boolean =>
  Object.entries(expected).every(([name, value]) => fieldsOf(answer)[name] === value);

function readReply({ reply, organizationId, veskEmployeeId }: SpeechOrder, longest: number): Reply {
  if (!is.fields(reply) || !hasOnlyFields(reply, Object.keys(REPLY_FIELDS))) {
    throw refusal(400, 'Invalid TELK response shape');
  }
  if (
    !Reply(reply) ||
    !says(reply, {
      organizationId,
      employeeId: veskEmployeeId,
      textSha256: sha256Hex(reply.text),
    }) ||
    reply.text.trim().length < 10 ||
    reply.text.length > longest ||
    CONTROL_CHARACTER.test(reply.text)
  ) {
    throw refusal(400, 'TELK VESK answer is not a valid unaltered text output');
  }
  return reply;
}

export function createVeskTELKSpeechAdapter(options: {
  readonly verifySignedVeskAnswer: (order: SpeechOrder) => Promise<unknown>;
  readonly requireVoiceGrant: (order: {
    readonly organizationId: string;
    readonly employeeId: string;
    readonly requester: WorkspacePrincipal;
    readonly scope: typeof SCOPE;
    readonly taskId: string;
    readonly textSha256: string;
  }) => Promise<unknown>;
  readonly synthesize?: (text: string) => Promise<Buffer>;
  readonly maxCharacters?: number;
}) {
  const { verifySignedVeskAnswer, requireVoiceGrant } = options;
  const { synthesize = synthesizeApprovedVESK, maxCharacters = 1600 } = options;
  if (
    !areFunctions(verifySignedVeskAnswer, requireVoiceGrant, synthesize) ||
    !is.integer({ min: 100, max: 3000 })(maxCharacters)
  ) {
    throw new Error(
      'A trusted signed-answer verifier, voice grant and approved voice synthesizer are required',
    );
  }
  let busy = false;

  function requireIdle(): void {
    if (busy) throw refusal(429, 'VESK approved voice is synthesizing another answer');
  }

  async function record(text: string): Promise<Buffer> {
    // Again: two calls may have gone through their checks side by side.
    requireIdle();
    busy = true;
    try {
      const audio = await synthesize(text);
      if (isWav(audio) && audio.length <= MOST_BYTES) return audio;
      throw refusal(502, 'Approved VESK voice did not produce a valid WAV receipt');
    } finally {
      busy = false;
    }
  }

  async function speak(order: SpeechOrder) {
    requireIdle();
    const { organizationId, veskEmployeeId: employeeId, requester, signedReceipt } = order;
    if (
      ![organizationId, employeeId].every(isUuidInAnyCase) ||
      !isAdministrator(requester, organizationId)
    ) {
      throw refusal(403, 'Authenticated organization VESK speech required');
    }
    const { taskId, text, textSha256, responseEngine } = readReply(order, maxCharacters);
    const { receipt, signature } = fieldsOf(signedReceipt);
    if (!receipt || !signature) throw refusal(403, 'Unsigned TELK voice reply rejected');

    const words = { organizationId, employeeId, taskId, textSha256 };
    const verified = await verifySignedVeskAnswer(order);
    if (!says(verified, { ...words, valid: true, requesterId: requester.userId })) {
      throw refusal(403, 'TELK signed VESK reply did not bind to verified spoken words');
    }
    const grant = await requireVoiceGrant({ ...words, requester, scope: SCOPE });
    if (!says(grant, { authorized: true, organizationId, employeeId, scope: SCOPE })) {
      throw refusal(403, 'Current VESK voice capability grant denied');
    }

    const audio = await record(text);
    return {
      schema: VESK_SPEECH_SCHEMA,
      voice: 'VESK original approved Chatterbox Nano',
      textSha256,
      audioSha256: sha256Hex(audio),
      organizationId,
      employeeId,
      sourceTaskId: taskId,
      modelIndependent: true,
      protectedVoiceIdentity: 'verified by approved voice synthesizer',
      humanAudioPlaybackAcceptance: false,
      contentGeneratedBy: responseEngine,
      bytes: audio.length,
      audio,
    };
  }

  const status = () => ({
    schema: VESK_SPEECH_SCHEMA,
    busy,
    approvedVoice: 'Chatterbox Nano',
    modelIndependent: true,
  });

  return { speak, status };
}
