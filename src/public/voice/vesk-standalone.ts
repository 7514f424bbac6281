// The voice window: signs a member in, links one of their organizations and listens for VESK's name.
// In a plain browser it keeps no session and listens only after a tap.

import { readNewPassword } from '../accounts/account-ui/new-password.js';
import { findVeskDesktop } from '../common/desktop-bridge.js';
import { beforeStop, messageOf } from '../common/text.js';
import { lineWriter, onSubmit } from '../ui/dialogs.js';
import { guardDoublePresses } from '../ui/double-press.js';
import { byId } from '../ui/elements.js';
import { submitOnEnter } from '../ui/keyboard.js';
import { statusOf } from '../ui/node-calls.js';
import { guardTypedValues } from '../ui/typed-values.js';
import { followWorkplace } from './main-window.js';
import { announceOrganizationVoice } from './organization-voice.js';
import { createVoiceCycle } from './vesk-standalone/cycle.js';
import { createDisplay, voiceState } from './vesk-standalone/display.js';
import { createTypedRequest } from './vesk-standalone/typed-request.js';
import { createVESKOrganizationSession } from './vesk-standalone-session.js';
import { mountOriginalVESKWave } from './vesk-wave-host.js';

const desktop = findVeskDesktop();
const session = createVESKOrganizationSession({ onEnded: () => attempt(askToSignInAgain) });
const organizationId = () => session.state().organization?.id;
const broadcast = announceOrganizationVoice(organizationId, voiceState);
const display = createDisplay(broadcast.announce);
const typed = createTypedRequest(session);
const cycle = createVoiceCycle(desktop, session, display, typed);

const askText = byId('askText', HTMLTextAreaElement);
const loginForm = byId('veskLogin', HTMLFormElement);
const passwordForm = byId('veskPassword', HTMLFormElement);
const sayAtLogin = lineWriter(byId('loginStatus', HTMLElement));

const STILL_SIGNED_IN =
  'To go on without signing in again, close this window and open it once more.';

const attempt = (action: () => unknown): void =>
  void (async () => action())().catch(display.showError);
const onClick = (id: string, action: () => unknown): void =>
  byId(id, HTMLButtonElement).addEventListener('click', () => attempt(action));

/** Takes over the session that the desktop program holds, and the main window's organization. */
async function restoreSession(): Promise<void> {
  const token = await desktop?.readSessionToken?.().catch(() => null);
  if (!token) return;
  try {
    const { organizations } = await session.restore({ token });
    const chosen = await desktop?.readLinkedOrganization?.().catch(() => null);
    if (chosen && organizations.some(({ id }) => id === chosen)) session.link(chosen);
    mainOrganizationId = chosen ?? null;
  } catch (error) {
    // Only a refusal means that the session is over.
    if (statusOf(error) === 401) await desktop?.clearSessionToken?.().catch(() => {});
    else sayAtLogin(`${beforeStop(messageOf(error))}. ${STILL_SIGNED_IN}`);
  }
}

/** Begins to listen to a member, who finds again what they had typed here. */
async function begin(): Promise<void> {
  if (await typed.bringBack()) display.showPanel(true);
  await cycle.begin();
}

async function signIn(): Promise<void> {
  const password = byId('loginPassword', HTMLInputElement);
  const { organizations } = await session.login(
    byId('loginEmail', HTMLInputElement).value,
    password.value,
  );
  password.value = '';
  try {
    await desktop?.saveSessionToken?.(session.getToken());
  } catch (refusal) {
    // The sign-in form stays on screen, so the session must not stay open.
    session.logout();
    throw refusal;
  }
  await begin();
  if (organizations.length === 0) {
    display.setMode('error', 'No organization', 'Please join an organization in Wovent first.');
  }
}

async function changePassword(): Promise<void> {
  const newPassword = readNewPassword(passwordForm, 'Passwords do not match');
  await session.changePassword(byId('currentPassword', HTMLInputElement).value, newPassword);
  passwordForm.reset();
  await cycle.begin();
}

async function linkOrganization(
  id = byId('organizationList', HTMLSelectElement).value,
  { isFollowing = false } = {},
): Promise<void> {
  const staysMuted = isFollowing && cycle.isMuted();
  await cycle.stop();
  session.link(id);
  display.showChooser(false);
  // The member may still be reading it.
  if (!isFollowing) {
    cycle.giveUp();
    typed.moveAlong();
  }
  if (staysMuted) cycle.refresh();
  else await cycle.begin();
}

/** The main window's organization, as far as this window has followed it. */
let mainOrganizationId: string | null = null;

/** Starts anew when the main window has changed its organization. */
async function followMainWindow(userId: string, id: string): Promise<void> {
  const { user } = session.state();
  if (user?.id !== userId || user.mustChangePassword || id === mainOrganizationId) return;
  mainOrganizationId = id;
  const isWanted = (): boolean =>
    mainOrganizationId === id && session.state().user?.id === userId && organizationId() !== id;
  // Nobody would get an answer that arrives after the change.
  await cycle.settled();
  // The member may just have founded or joined it.
  const isKnown = session.state().organizations.some((held) => held.id === id);
  if (isWanted() && !isKnown) await session.restore();
  if (isWanted()) await linkOrganization(id, { isFollowing: true });
}

/** Nothing of a member may be left for the next one to sign in here. */
async function clearAway(): Promise<void> {
  cycle.giveUp({ isLeaving: true });
  typed.clear();
  await cycle.stop();
  display.showChooser(false);
  display.showPanel(false);
  cycle.refresh();
  await desktop?.clearSessionToken?.();
}

async function signOut(): Promise<void> {
  await cycle.stop();
  session.logout();
  // Something may have happened in the last moment.
  await clearAway();
}

async function askToSignInAgain(): Promise<void> {
  sayAtLogin('Your session has ended. Sign in again to go on.');
  await clearAway();
}

/** Whoever uses the main window next must not read here what its last member has typed. */
async function leaveMainWindow(userId: string): Promise<void> {
  if (session.state().user?.id !== userId) return;
  session.logout();
  await askToSignInAgain();
}

mountOriginalVESKWave(byId('veskOrganizationLiveWave', HTMLIFrameElement), {
  mode: 'organization',
  organizationId,
  allowed: () => session.state().user?.mustChangePassword === false,
  state: voiceState,
});

onSubmit(loginForm, sayAtLogin, signIn);
onSubmit(passwordForm, lineWriter(byId('passwordStatus', HTMLElement)), changePassword);
byId('veskAskForm', HTMLFormElement).addEventListener('submit', (event) => {
  event.preventDefault();
  const text = askText.value.trim();
  if (text !== '') attempt(() => cycle.ask(text, false));
});

submitOnEnter(askText);
guardTypedValues();
guardDoublePresses();
onClick('linkToggle', () => display.showChooser());
onClick('orgApply', () => linkOrganization());
onClick('signout', signOut);
onClick('voiceWave', cycle.tap);
onClick('stopVoice', cycle.stop);
onClick('playReply', cycle.replay);
onClick('openText', () => {
  display.showPanel(true);
  askText.focus();
});
onClick('hideText', () => {
  display.showPanel(false);
  byId('openText', HTMLButtonElement).focus();
});
onClick('veskWindowClose', () => desktop?.closeWindow?.() ?? cycle.stop());

addEventListener('keydown', ({ key, ctrlKey, isComposing }) => {
  const closes = key === 'Escape' || (ctrlKey && key.toLowerCase() === 'q');
  if (closes && !isComposing) attempt(() => desktop?.closeWindow?.());
});
addEventListener('pagehide', () => {
  attempt(cycle.stop);
  broadcast.close();
});

attempt(async () => {
  await restoreSession();
  await begin();
  followWorkplace(
    ({ userId, organizationId: id }) => {
      if (desktop?.readLinkedOrganization) attempt(() => followMainWindow(userId, id));
    },
    (userId) => attempt(() => leaveMainWindow(userId)),
  );
});
