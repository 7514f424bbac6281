// The provider for a model service that speaks the chat-completions protocol. The model must answer in
// strict JSON and may cite only the evidence that it was sent.

import { fieldsOf, listOf } from '../../../../public/common/fields.js';
import { is } from '../../../../public/common/shapes.js';
import { sha256Hex } from '../../../common/digests.js';
import {
  type Fetch,
  isTimeout,
  type OutgoingAnswer,
  PASSING_STATUSES,
  postJson,
} from '../../../common/outgoing-json.js';
import { passing, type Refusal } from '../../../common/refusal.js';
import { REASONING_SCHEMA, type ReasoningModel } from '../../../workforce/reasoning.js';
import { readModelJson } from '../model-json.js';
import {
  CAPABILITIES,
  type Capability,
  isProviderId,
  LONGEST_MODEL_TEXT,
  type ReasoningProvider,
  routerRefusal,
  safeRequest,
} from './contract.js';
import { SYSTEM_MESSAGE, sentEvidence, userMessage } from './messages.js';

const MOST_ANSWER_BYTES = 300_000;
const LOOPBACK_HOSTS = new Set(['127.0.0.1', 'localhost', '[::1]']);

interface ModelService {
  readonly id?: string;
  readonly endpoint: string;
  readonly model: string;
  readonly apiKey?: string;
  readonly timeoutMs?: number;
  readonly capabilities?: readonly Capability[];
  readonly fetch?: Fetch | undefined;
}

const isModelService = is.object({
  id: isProviderId,
  endpoint: is.text(),
  model: is.text({ min: 2, max: 119 }),
});

const isStructuredAnswer = is.object({
  answer: is.text({ pattern: /\S/ }),
  citedEvidenceIds: is.list(is.anything, { max: 8 }),
});

function trustedEndpoint(endpoint: string): string {
  if (!URL.canParse(endpoint)) throw routerRefusal(400, 'invalid model endpoint');
  const { protocol, hostname, username, password, search, hash, pathname, href } = new URL(
    endpoint,
  );
  const isPrivate = protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.has(hostname));
  const hasExtras = username || password || search || hash;
  if (!isPrivate || hasExtras || !pathname.endsWith('/chat/completions')) {
    throw routerRefusal(400, 'model endpoint must be trusted HTTPS');
  }
  return href;
}

// "timeout" and "unavailable" are words by which a mission knows that it may try again.
const timedOut = (): Refusal => routerRefusal(504, 'model service timeout');
const unavailable = (cause: string): Refusal =>
  routerRefusal(503, `model service unavailable (${cause})`);
function failedWith(status: number): Refusal {
  const failure = routerRefusal(502, `remote model service failed (HTTP ${status})`);
  // No status at all came from a service that can't be reached.
  return status === 0 || PASSING_STATUSES.has(status) ? passing(failure) : failure;
}

/** The client's own message is never handed on: it quotes a key that is no valid header. */
function unanswered(error: unknown): Refusal {
  if (isTimeout(error)) return timedOut();
  const { code } = fieldsOf(fieldsOf(error).cause);
  return typeof code === 'string' ? unavailable(code) : failedWith(0);
}

function structuredAnswer({ ok, status, failure, value }: OutgoingAnswer) {
  if (!ok) throw failedWith(status);
  if (failure === 'timeout') throw timedOut();
  if (failure && failure !== 'too-large') throw routerRefusal(502, 'invalid model service JSON');
  const [choice] = listOf(fieldsOf(value).choices);
  const { content } = fieldsOf(fieldsOf(choice).message);
  if (typeof content !== 'string' || content.length > LONGEST_MODEL_TEXT) {
    throw routerRefusal(502, 'invalid model response');
  }
  const result = readModelJson(content);
  if (result === undefined) throw routerRefusal(422, 'model did not produce a structured result');
  if (!isStructuredAnswer(result)) throw routerRefusal(422, 'structured model answer invalid');
  return result;
}

export function createOpenAICompatibleTELKProvider({
  id = 'professional-service',
  endpoint,
  model,
  apiKey = '',
  timeoutMs = 90_000,
  capabilities = CAPABILITIES,
  fetch,
}: ModelService): ReasoningProvider {
  if (!isModelService({ id, endpoint, model })) {
    throw routerRefusal(400, 'invalid model service configuration');
  }
  const url = trustedEndpoint(endpoint);
  if (!is.integer({ min: 1000, max: 300_000 })(timeoutMs)) {
    throw routerRefusal(400, 'invalid timeout');
  }

  const infer: ReasoningModel = async (request, { signal } = {}) => {
    const message = userMessage(safeRequest(request));
    const answered = await postJson({
      url,
      headers: apiKey ? { authorization: `Bearer ${apiKey}` } : {},
      body: {
        model,
        temperature: 0.2,
        max_tokens: 1400,
        messages: [
          { role: 'system', content: SYSTEM_MESSAGE },
          { role: 'user', content: JSON.stringify(message) },
        ],
      },
      timeoutMs,
      mostBytes: MOST_ANSWER_BYTES,
      signal,
      fetch,
    }).catch((error: unknown) => {
      throw signal?.aborted ? unavailable('Stopped') : unanswered(error);
    });

    const { answer, citedEvidenceIds } = structuredAnswer(answered);
    // The digests are of the approved sources, of which the service may have read only a part.
    const sources = sentEvidence(request.evidence);
    const sourceHashes = citedEvidenceIds.map((cited, place) => {
      const source = sources.find((item) => item.id === cited);
      if (!source || citedEvidenceIds.indexOf(cited) !== place) {
        throw routerRefusal(422, 'model cited unknown or duplicate evidence');
      }
      return { id: source.id, sha256: sha256Hex(source.content) };
    });
    return {
      schema: REASONING_SCHEMA,
      organizationId: request.organizationId,
      employeeId: request.employeeId,
      answer,
      model,
      sourceHashes,
      citationStatus: sourceHashes.length > 0 ? 'verified_indices' : 'professional_unverified',
      cpuOnly: false,
      remoteManaged: true,
      externalActionExecuted: false,
      toolEffectsExecuted: false,
    };
  };

  return { id, capabilities, developmentOnly: false, infer };
}
