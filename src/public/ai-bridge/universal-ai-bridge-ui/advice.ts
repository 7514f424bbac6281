// What helps when a request to an AI service has failed. The node only names the failure, as in "Provider
// returned HTTP 429".

import { isOnThisComputer } from '../../ui/node-calls.js';
import { failureIn, PROVIDER_FAILURES } from '../provider-failures.js';
import { isLocalProvider } from '../provider-table.js';

/** Ollama runs where the node does, and to that computer a phone sends what it is asked. */
export const placed = (text: string): string =>
  isOnThisComputer() ? text : text.replace(/\bthis (?:computer|device)\b/, 'the node’s computer');

// Whoever uses the organization’s connection has neither its key nor an account at the service.
const WHO_PAYS =
  'If the connection is the organization’s, the owner has to do this. A subscription to the service’s chat doesn’t pay for the API.';
const ALL_THOUGHT =
  'The model has sent no text. One that thinks first may use up the whole length of its answer for that. Connect a model that thinks less.';
const GOES_BY_WORDS =
  'Wovent refuses some words wherever they stand, such as “password”, “private key” or “health record”. If your request gives nothing private away, put it in other words.';
const ASK_SINGLY = 'To read why, ask each AI service by itself, under “Run an AI assignment”.';
const NOT_WHOLE =
  'The answer did not arrive whole, which also happens when it takes too long. Try again, ask for less, or connect a model that answers faster.';

/** What then helps with an outside service, and what with Ollama. */
type Help = readonly [outside: string, ollama: string];
const always = (help: string): Help => [help, help];

const ADVICE: Readonly<Record<keyof typeof PROVIDER_FAILURES, Help>> = {
  timeout: [
    'Wovent waits 35 seconds for an answer. Ask for less, or connect a model that answers faster. Those that think first take longer.',
    'Wovent waits 35 seconds for an answer. A model that runs on this computer with Ollama gets ready in time when it is smaller, or when it was started shortly before. A shorter request helps too.',
  ],
  unreachable: [
    'The computer that runs Wovent’s node needs the internet for this. If it is connected, copy the API key anew at the AI service, and save the connection again.',
    'Start Ollama on this computer, and try again.',
  ],
  invalid: always(NOT_WHOLE),
  empty: always(ALL_THOUGHT),
  sensitive: always(GOES_BY_WORDS),
  noneAnswered: always(ASK_SINGLY),
};

function adviceOnStatus(status: number): Help {
  if (status === 429) {
    return [
      `The AI service takes no more requests from you for now. Wait a few minutes. If that doesn’t help, check there that your account for the API has credit. ${WHO_PAYS}`,
      'Ollama has too much to do. Try again in a few minutes.',
    ];
  }
  return status < 500
    ? [
        `Check at the AI service that the API key is valid, that the model has exactly the ID entered here, and that your account for the API has credit. ${WHO_PAYS}`,
        'Ollama may not have this model. Type “ollama list” in a terminal on this computer to see the exact names of those that it has. “ollama pull” and a name downloads another one.',
      ]
    : [
        'The AI service has a fault, or too much to do. Try again in a few minutes.',
        'Ollama could not run this model. A smaller one needs less memory.',
      ];
}

export interface ProviderFailure {
  readonly provider: string;
  readonly error: string;
}

/** What helps against these failures, each advice once. Nothing for failures that say it themselves. */
export function adviceOn(failures: readonly ProviderFailure[]): readonly string[] {
  const texts = failures.flatMap(({ provider, error }) => {
    const failure = failureIn(error);
    if (failure === undefined) return [];
    const help = typeof failure === 'number' ? adviceOnStatus(failure) : ADVICE[failure];
    return placed(help[isLocalProvider(provider) ? 1 : 0]);
  });
  return [...new Set(texts)];
}
