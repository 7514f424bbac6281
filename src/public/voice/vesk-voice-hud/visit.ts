// The dialog from one opening to its closing. Nothing of one visit shows or sounds in the next.

import type { Role } from '../../common/roles.js';
import { messageOf } from '../../common/text.js';
import { whileDisabled } from '../../ui/buttons.js';
import { lineWriter, type PageDialog } from '../../ui/dialogs.js';
import { submitOnEnter } from '../../ui/keyboard.js';
import { html, type Markup } from '../../ui/markup.js';
import { show } from '../../ui/render.js';
import { rememberAccount } from '../../ui/same-member.js';
import { createNarrator } from '../narration.js';
import { adviceOnQuestion, answerWithoutStop } from '../next-steps.js';
import { choiceNamedIn, type OpenQuestion, stopOrderIn } from '../request-destination.js';
import { REPLY_DISCARDED, setupAdviceFor } from '../spoken-answers.js';
import { advice, destinationQuestion, orderAgain } from './answers.js';
import { createDialogMicrophone } from './microphone.js';
import { rememberAsker, type VoiceHudOptions } from './options.js';
import { runRequest, type Speakable } from './requests.js';
import { speak } from './speech.js';

const PICTURE = new URL('../vesk-approved-wave.webp', import.meta.url).pathname;

const CONTENT = html`<header class="dialog-header">
    <div class="voice-heading">
      <img src="${PICTURE}" alt="" width="60" height="60" />
      <div class="section-heading">
        <h2 id="woventVeskVoiceDialogTitle">VESK · Voice Assistant</h2>
        <p class="muted">One VESK voice · Attributed authorized AI intelligence</p>
      </div>
    </div>
    <button type="button" class="round" data-icon="close" data-voice="close" aria-label="Close VESK"></button>
  </header>
  <p class="muted">Current organization: <b data-voice="organization"></b></p>
  <form class="stack">
    <label class="field">
      <span>Speak or type to VESK</span>
      <textarea
        name="message"
        rows="4"
        maxlength="1800"
        placeholder="VESK, we are working on 1st Kestrelford. Or: VESK, what are KRT reports today?"
        required
        autofocus
      ></textarea>
    </label>
    <div class="actions">
      <button type="button" data-icon="microphone" data-voice="listen" aria-pressed="false">Start listening</button>
      <button class="primary" data-voice="ask">Ask VESK</button>
    </div>
  </form>
  <p class="message" data-voice="status" role="status"></p>
  <div data-voice="examples"></div>
  <div class="stack tight" data-voice="answer" aria-live="polite"></div>
  <div class="cluster">
    <button type="button" data-icon="play" data-voice="hear" hidden>Hear verified VESK response</button>
    <button type="button" class="quiet" data-icon="stop" data-voice="stop">Stop audio</button>
  </div>
  <details class="voice-notes">
    <summary>Microphone, voice and membership</summary>
    <p class="muted">
      Microphone input requires permission. The voice backend verifies the signed VESK answer and uses
      the selected original or exact custom-trained model; generic speech substitution is forbidden.
      Custom voice remains a QA candidate until physical wake, latency and human listening acceptance.
      Organization switching requires membership.
    </p>
  </details>`;

const FAILED = 'VESK could not complete this request';

const REPORT = 'Give me today’s report';
const FOR_MANAGERS = [
  'What is the status of our work?',
  REPORT,
  'Draft a checklist for new colleagues',
];
/** Requests that work in every organization, whatever it has set up or taught so far. */
const EXAMPLES: Readonly<Record<Role, readonly string[]>> = {
  owner: FOR_MANAGERS,
  admin: FOR_MANAGERS,
  editor: [REPORT],
  viewer: [],
};

const examplesFor = (role: Role | ''): Markup => {
  const examples = role === '' ? [] : EXAMPLES[role];
  return html`${
    examples.length > 0 &&
    html`<p class="muted">You can ask, for example:</p>
      <ul>${examples.map((example) => html`<li>“${example}”</li>`)}</ul>`
  }`;
};

export interface Visit {
  /** Follows a change of organization or account. */
  follow(): void;
  end(): void;
}

export function beginVisit(
  options: VoiceHudOptions,
  dialog: PageDialog,
  shared: {
    /** On a node that tries out the trained voice, every reply is spoken at once. */
    readonly isTrainedPreview: boolean;
    /** A request outlasts the visit in which it was made. */
    readonly requests: { isBusy: boolean };
    readonly close: () => void;
  },
): Visit {
  const { getToken, getWorkspace, getRole } = options;
  const { requests, close } = shared;
  show(dialog.element, CONTENT);
  const part = (name: string) => dialog.part(`[data-voice="${name}"]`, HTMLElement);
  const button = (name: string) => dialog.part(`[data-voice="${name}"]`, HTMLButtonElement);
  const [askButton, hearButton, listenButton] = [button('ask'), button('hear'), button('listen')];
  const answerArea = part('answer');
  const message = dialog.part('textarea', HTMLTextAreaElement);
  const say = lineWriter(part('status'));
  const showOrganization = (): void => {
    part('organization').textContent = getWorkspace()?.name ?? 'Sign in required';
    show(part('examples'), examplesFor(hasAsked ? '' : getRole()));
  };

  const isSameAccount = rememberAccount(options.account);
  const narrator = createNarrator();
  let isOpen = true;
  let hasAsked = false;
  /** Whether a request of this visit keeps the button disabled; its end enables the button again. */
  let isAwaiting = false;
  let speakable: Speakable | undefined;
  let speaksAtOnce = false;
  let openQuestion: OpenQuestion | null = null;
  /** Counts the requests. A stop doesn't wait for the one before, whose answer nobody wants then. */
  let latest = 0;

  /** Counts all that the member has said or typed. */
  let requested = 0;

  const stopIn = (request: string): string =>
    stopOrderIn(request, options.getOrganizations(), getWorkspace()?.id);

  const sayFailure = (lead: string, error: unknown): void =>
    say(`${lead}: ${messageOf(error)}\n${setupAdviceFor(messageOf(error))}`.trim(), 'failure');

  function fallSilent(): void {
    speaksAtOnce = false;
    narrator.stop();
    microphone.stop();
  }

  async function narrate(): Promise<void> {
    const [reply, noted] = [speakable, requested];
    if (!reply || getToken() === '') {
      return say('Ask VESK an authorized question or manager report first', 'failure');
    }
    if (getWorkspace()?.id !== reply.organization.id) {
      return say("Switch back to the reply's organization before playing it", 'failure');
    }
    // An open microphone would take VESK's own words for the next request.
    microphone.stop();
    say('Verifying signed VESK speech with the selected voice worker…');
    try {
      const { voice } = await speak(options, narrator, reply, shared);
      say(`Speaking using ${voice || 'the signed VESK voice'} for ${reply.organization.name}`);
    } catch (error) {
      // The status line belongs to a newer request, if there is one.
      if (requested === noted) sayFailure('Approved VESK voice unavailable', error);
    }
  }

  /** Whoever has closed the dialog would take the request for done. */
  function tellOutside(error: unknown): void {
    const message = messageOf(error);
    if (message !== REPLY_DISCARDED && isSameAccount()) {
      options.notify(`${FAILED}: ${message}`, 'failure');
    }
  }

  async function answer(text: string, chosenId?: string): Promise<void> {
    const turn = (latest += 1);
    const isLatest = (): boolean => turn === latest;
    try {
      const shown = {
        say: (status: string) => isLatest() && say(status),
        isOpen: () => isOpen && isLatest(),
      };
      const outcome = await runRequest(options, shown, text, chosenId);
      speakable = outcome.speakable;
      openQuestion = outcome.question ?? null;
      show(
        answerArea,
        openQuestion
          ? destinationQuestion(openQuestion)
          : html`${outcome.answer}${outcome.again && orderAgain(outcome.again)}`,
      );
      say(outcome.status);
    } catch (error) {
      if (!isLatest()) return;
      if (!isOpen) return tellOutside(error);
      sayFailure(FAILED, error);
      show(answerArea, advice(adviceOnQuestion(text)));
    }
  }

  async function submit(request: string, chosenId?: string): Promise<void> {
    const named = openQuestion && !chosenId && choiceNamedIn(request, openQuestion);
    if (openQuestion && named) return submit(openQuestion.request, named.id);
    requested += 1;
    const stop = stopIn(request);
    const unstopped = answerWithoutStop(stop);
    if (unstopped && !openQuestion) {
      // No work stops, and the answer that is shown or awaited can still be read.
      fallSilent();
      return say(unstopped);
    }
    if (requests.isBusy && !stop) {
      return say('VESK is already handling an authorized request', 'failure');
    }
    microphone.stop();
    if (getToken() === '')
      return say('Sign in to Wovent to use organization-scoped VESK', 'failure');
    narrator.stop();
    speakable = undefined;
    openQuestion = null;
    // Whoever wants VESK to stop doesn't want to hear a report on it.
    speaksAtOnce = shared.isTrainedPreview && !stop;
    hearButton.hidden = true;
    answerArea.replaceChildren();
    hasAsked = true;
    part('examples').replaceChildren();
    if (requests.isBusy) await answer(request, chosenId);
    else {
      requests.isBusy = true;
      isAwaiting = true;
      await whileDisabled(askButton, () => answer(request, chosenId));
      isAwaiting = false;
      requests.isBusy = false;
    }
    hearButton.hidden = !speakable;
    if (speakable && speaksAtOnce) await whileDisabled(hearButton, narrate);
  }

  const microphone = createDialogMicrophone({
    rememberSpeaker: () => rememberAsker(options),
    say,
    onUtterance(text) {
      message.value = text;
      say(`Heard: ${text}`);
      void submit(text);
    },
    onListening(isListening) {
      listenButton.ariaPressed = String(isListening);
      if (isListening) narrator.stop();
    },
  });

  dialog.part('form', HTMLFormElement).addEventListener('submit', (event) => {
    event.preventDefault();
    void submit(message.value);
  });
  submitOnEnter(message);
  message.addEventListener('input', () => {
    // A stop doesn't wait for the answer before it, also when the mouse sends it.
    if (isAwaiting) askButton.disabled = !stopIn(message.value);
  });
  answerArea.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest('button');
    if (!button) return;
    const { orderAgain: again, destination: chosenId } = button.dataset;
    if (again) {
      message.value = again;
      // The organization may have changed since, and this one's orders are not for the other's members.
      void submit(again, speakable?.organization.id);
    } else if (openQuestion && chosenId) void submit(openQuestion.request, chosenId);
  });
  listenButton.addEventListener('click', () => void microphone.press());
  hearButton.addEventListener('click', () => void whileDisabled(hearButton, narrate));
  button('close').addEventListener('click', close);
  button('stop').addEventListener('click', fallSilent);
  showOrganization();

  return {
    follow() {
      narrator.stop();
      if (openQuestion) {
        openQuestion = null;
        answerArea.replaceChildren();
        say('The organization has changed, so your request was not sent.', 'failure');
      }
      if (isSameAccount()) showOrganization();
      else close();
    },
    end() {
      isOpen = false;
      microphone.close();
      narrator.stop();
      dialog.element.replaceChildren();
    },
  };
}
