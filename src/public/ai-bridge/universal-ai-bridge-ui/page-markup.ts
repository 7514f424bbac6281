// The markup of the page. Every field is drawn with its entry, except the credential's.

import { isWriter, type Role } from '../../common/roles.js';
import { html, type Markup } from '../../ui/markup.js';
import type { LocalWorkspace } from '../../ui/page.js';
import {
  type DamagedConnection,
  type ListedConnection,
  LONGEST_CREDENTIAL,
  LONGEST_PROMPT,
  type Purpose,
} from '../bridge-answers.js';
import { isLocalProvider, UNIVERSAL_AI_PROVIDERS } from '../provider-table.js';
import { adviceOn, placed } from './advice.js';
import { COORDINATION_BOX, type Entries, type FieldId } from './entries.js';
import { briefingMarkup, receiptMarkup } from './results-markup.js';
import { keyOf, type PageState } from './state.js';

/**
 * Builds the whole page as markup from the page's state, the workspace and the member's role,
 * without changing any of them. pageMarkup() works out who may save and which connections are
 * listed, and passes that to three panels: connecting services, running one assignment, and
 * letting VESK ask several. The panels draw their fields with list() and box(), which take the
 * current value from the entries, so a redraw keeps what was entered. Buttons carry only a
 * data-bridge-action name and no handler. Connections are identified by keyOf() throughout, in
 * rows, options and checkboxes alike.
 */
type Choice = readonly [value: string, label: string, isDisabled?: boolean];

/**
 * The first value of each pair is the scope itself, which runPanel() compares with and run()
 * sends. Only the second is wording that can be changed freely.
 */
const SCOPES: readonly Choice[] = [
  ['personal', 'Personal account / API'],
  ['organization', 'Organization-provided API'],
];
/**
 * Typing the values as Purpose makes the compiler refuse an unknown one, but it doesn't notice a
 * purpose that is missing here. run() checks the chosen value again, since a field only gives back
 * text.
 */
const WORK_TYPES: readonly (readonly [Purpose, string])[] = [
  ['general', 'Ask / analysis'],
  ['research', 'Research draft'],
  ['document', 'Document draft'],
  ['task', 'Task proposal'],
  ['training', 'Employee lesson proposal'],
  ['review', 'Independent review'],
];

/**
 * The choice whose value equals the entry is marked as selected. If none does, the browser shows
 * the first one that isn't disabled, so the order of the choices matters; runPanel() relies on
 * that for its placeholder.
 */
const list = (entries: Entries, id: FieldId, label: string, choices: readonly Choice[]): Markup =>
  html`<label class="field">
    <span>${label}</span>
    <select id="${id}">
      ${choices.map(([value, text, isDisabled]) => html`<option value="${value}" ${value === entries[id] && 'selected'} ${isDisabled && 'disabled'}>${text}</option>`)}
    </select>
  </label>`;

/**
 * Entries hold text for other fields, so only a real true ticks the box. A non-empty string would
 * not.
 */
const box = (entries: Entries, id: FieldId, label: string): Markup =>
  html`<label class="check"><input type="checkbox" id="${id}" ${entries[id] === true && 'checked'} /> ${label}</label>`;

/**
 * Passing an empty look drops the class "introduction" from the line below the title, as
 * connectionsPanel() does in the first step.
 */
const heading = (title: string, line: string, look = 'introduction'): Markup =>
  html`<header class="section-heading"><h2>${title}</h2><p class="muted ${look}">${line}</p></header>`;

/**
 * The key is on the row and not on the button, so the two have to stay together. The label for
 * screen readers names the service, model and scope, because otherwise several buttons would all
 * read "Disconnect". An organization connection with both approvals ends in "· organization ·
 * shared · VESK worker model", a personal one without them just in "· personal".
 */
const connectionRow = (connection: ListedConnection): Markup => {
  const { provider, model, scope, enabledForMembers, allowVeskDelegation } = connection;
  return html`<li class="row" data-id="${keyOf(connection)}">
    <span><span><b>${provider}</b> · ${model} <span class="muted">· ${scope}${enabledForMembers && ' · shared'}${allowVeskDelegation && ' · VESK worker model'}</span></span></span>
    <button type="button" class="quiet" data-bridge-action="disconnect" aria-label="Disconnect: ${provider} ${model}, ${scope}">Disconnect</button>
  </li>`;
};

/**
 * Built like the row of a working connection, with the same kind of key and the same action, so
 * that it can be disconnected the same way. It names no model, only the provider and scope.
 */
const damagedRow = (connection: DamagedConnection): Markup => {
  const { provider, scope } = connection;
  return html`<li class="row" data-id="${keyOf(connection)}">
    <span><span><b>${provider}</b> <span class="muted">· ${scope}</span> · damaged: connect it again or remove it</span></span>
    <button type="button" class="quiet" data-bridge-action="disconnect" aria-label="Disconnect: ${provider}, ${scope}">Disconnect</button>
  </li>`;
};

/**
 * Shown when the connections can't be listed. A stored connection may be the cause, and without the
 * list it has no button of its own for disconnecting.
 */
const WAY_OUT = html`<div class="spread">
  <p class="message">If a stored connection can no longer be read, choose its AI service and connection above and disconnect it.</p>
  <button type="button" data-bridge-action="disconnect">Disconnect</button>
</div>`;

const FROM_SERVICE =
  'The model ID and the API key come from the AI service’s website for developers. Set a spending limit there.';
const FROM_OLLAMA =
  'Ollama (from ollama.com) runs on this computer and needs no key. Type “ollama list” in a terminal to see its models.';

/**
 * runPanel() shows this only while a request is under way, when a long wait needs explaining.
 */
const TURNS = html`<small class="muted">The node asks one AI service at a time, for all its organizations. Your request may have to wait for others.</small>`;

/** What an approval for VESK means for the employees. They only learn that something is missing. */
function delegationMarkup(connected: readonly ListedConnection[]): Markup | false {
  // The rest is collected only to learn whether there is a second approved connection. With none
  // approved there is no message, with one it names the provider, and with two or more it says
  // that the employees' work stands still.
  const [first, ...others] = connected.filter(({ allowVeskDelegation }) => allowVeskDelegation);
  if (!first) return false;
  if (others.length > 0) {
    return html`<p class="message error">VESK can use only one connection. While several are approved for it, AI employees get no work done. Disconnect the others, or save them again without that approval.</p>`;
  }
  return html`<p class="message">AI employees now work through ${first.provider}, and only those with the permission ai.bridge.delegate; docs/ai-bridge.md says how to give it. To have all of them work as before, disconnect this service.</p>`;
}

const REFRESH = html`<button type="button" class="quiet" data-icon="sync" data-bridge-action="refresh">Refresh</button>`;

/**
 * Without a status there is nothing to count, so only the button for trying again is left.
 * connectionsPanel() gets here in that case only after listing has failed, and adds the way out
 * below it.
 */
function connectedMarkup({ status }: PageState, role: Role | ''): Markup {
  if (!status) return REFRESH;
  const { connected, damaged } = status;
  // The count covers working connections only, while the list holds the damaged ones too: two
  // connected and one damaged give "(2)" above three rows. The message about having none appears
  // only when both lists are empty, and only the owner is told that the organization has none. The
  // constants it uses stand further down, which works because they are read when the function is
  // called and not when the module loads.
  return html`<div class="spread"><h3>Connected providers (${connected.length})</h3>${REFRESH}</div>
    ${
      connected.length + damaged.length > 0
        ? html`<ul class="rows">${connected.map(connectionRow)}${damaged.map(damagedRow)}</ul>`
        : html`<p class="message">${role === 'owner' ? 'No provider is connected in this organization.' : NONE_FOR_YOU}</p>`
    }
    ${!isWriter(role) && OWN_ONLY}
    ${delegationMarkup(connected)}`;
}

// AI employees may work through one that the owner shares with nobody.
const NONE_FOR_YOU = 'No provider is connected that you can use.';
// The node doesn’t list the organization’s connections to viewers, so they would take them for missing.
const OWN_ONLY = html`<p class="message">Viewers can’t use the organization’s connections, only their own.</p>`;

// The form starts with a personal connection. Saved like that, a new key leaves the organization’s old one in use.
const REPLACING = html`<small class="muted">To replace a key or a model, connect the service again with the same choices.</small>`;

/**
 * The same for everyone, so it is built once. It stays folded until the member opens it.
 */
const CONDITIONS = html`<details class="folded">
  <summary>What outside AI gets to see</summary>
  <p class="muted">Use approved provider models inside this organization. VESK remains the workforce manager. Model replies and proposed Wovent tool actions need explicit human approval; no external AI receives automatic access to your workspace files, secrets or employees.</p>
  <p class="muted">ChatGPT plan sign-in requires OpenAI-authorized application OAuth. API keys are not ChatGPT passwords or consumer-plan subscriptions.</p>
</details>`;

/**
 * isFirstStep means that no working connection is listed, which is also the case before the list
 * has arrived or when the only ones are damaged.
 */
function connectionsPanel(state: PageState, isFirstStep: boolean, role: Role | ''): Markup {
  const { entries, status, listingFailed } = state;
  // Until the node has sent its own list, the built-in table fills the choices, so the form can be
  // used at once. A provider that isn't available stays visible but can't be picked, and its label
  // says why.
  const providers = (status?.providers ?? UNIVERSAL_AI_PROVIDERS).map(
    ({ id, label, available }): Choice =>
      available ? [id, placed(label)] : [id, `${label} · licensed OAuth not configured`, true],
  );
  // Choosing a local provider always brings its hint. For other services the hint appears only in
  // the first step; later this is false and no line is drawn.
  const source = isLocalProvider(entries.bridgeProvider)
    ? placed(FROM_OLLAMA)
    : isFirstStep && FROM_SERVICE;
  // If the key's field said "off", browsers would fill in the member's password for Wovent, and the AI service
  // would get it.
  const form = html`<div class="stack">
    <div class="field-columns bridge-pair">
      ${list(entries, 'bridgeProvider', 'AI service', providers)}
      <label class="field">
        <span>Exact model ID</span>
        <input id="bridgeModel" maxlength="110" autocomplete="off" autocapitalize="off" spellcheck="false" placeholder="Model ID from the selected provider" value="${entries.bridgeModel}" />
      </label>
    </div>
    ${source && html`<small class="muted">${source}</small>`}
    ${list(entries, 'bridgeScope', 'Connection', SCOPES)}
    <div class="bridge-credential">
      <label class="field">
        <span>API credential (not your website password)</span>
        <input type="password" id="bridgeKey" maxlength="${LONGEST_CREDENTIAL}" autocomplete="new-password" spellcheck="false" placeholder="Paste provider API key here, or empty for Ollama" />
      </label>
      <button type="button" data-bridge-action="paste-key">Paste key</button>
    </div>
    ${!isFirstStep && REPLACING}
    <div class="stack tight">
      ${box(entries, 'bridgeShare', 'Allow authorized organization members to use this organization API connection (owner only)')}
      ${box(entries, 'bridgeVesk', 'Owner approval: allow VESK to use this organization connection for separately authorized AI employees with ai.bridge.delegate grants. Only the assigned task text, the employee’s role and the name of your organization are transmitted; never personal credentials, documents or automatic external actions. One delegated provider per organization.')}
      ${box(entries, 'bridgeConnectConsent', 'I authorize storing this credential for the selected Wovent scope, encrypted on this device/server.')}
    </div>
    <div class="cluster">
      <button type="button" class="${isFirstStep && 'primary'}" data-bridge-action="connect">Save connection</button>
    </div>
  </div>`;
  // The form lies open in the first step and when listing has failed, because the way out tells
  // the member to choose the service and connection "above". Otherwise it is folded to leave room
  // for the list. The lower part waits for either a status or a failure, so nothing claims that
  // there are no connections while they are still loading.
  return html`<section class="panel stack">
    ${heading('AI Connections', 'Personal credentials are accessible only under your member identity. Organization credentials can be configured and shared by the owner.', isFirstStep ? '' : 'introduction')}
    ${isFirstStep || listingFailed ? form : html`<details class="folded"><summary>Connect another service</summary>${form}</details>`}
    ${(status !== null || listingFailed) && html`<div class="stack tight bridge-part">${connectedMarkup(state, role)}${listingFailed && WAY_OUT}</div>`}
  </section>`;
}

function runPanel(state: PageState, connected: readonly ListedConnection[]): Markup {
  const { entries, busy, asked, error } = state;
  // The key is the option's value, and run() splits it again into scope and provider. The model is
  // there for the reader and isn't sent with the request.
  const models = connected.map((each): Choice => {
    const whose = each.scope === 'personal' ? 'Personal' : 'Organization';
    return [keyOf(each), `${each.provider} / ${each.model} · ${whose}`];
  });
  // connectionsPanel() highlights its button only while nothing is connected, and this panel only
  // once something is. So just one of the two stands out as the next step.
  const hasModels = models.length > 0;
  // The remembered choice may have been disconnected since. Then the placeholder goes first and
  // its empty value is what the field holds, instead of the first model being taken silently. With
  // two models there are three options until one is chosen, and two afterwards.
  const isChosen = models.some(([key]) => key === entries.bridgeConnection);
  const unchosen: Choice = ['', hasModels ? 'Choose a model' : 'Connect a provider first'];
  // The textarea's content starts with a line break because HTML parsers drop one directly after
  // the opening tag. Without it, a request that begins with an empty line would lose that line on
  // each redraw. Advice is held back while a request runs, as the error it rests on would be that
  // of an earlier attempt.
  return html`<section class="panel stack">
    ${heading('Run an AI assignment', 'Only the request entered here and the name of your organization are transmitted. Full organization documents and employee knowledge are never silently attached.')}
    <div class="field-columns bridge-pair">
      ${list(entries, 'bridgeConnection', 'Connected model', isChosen ? models : [unchosen, ...models])}
      ${list(entries, 'bridgePurpose', 'Work type', WORK_TYPES)}
    </div>
    <label class="field">
      <span>Request</span>
      <textarea id="bridgePrompt" rows="5" maxlength="${LONGEST_PROMPT}" placeholder="Describe your task. Exclude passwords, personal records and confidential files.">${`\n${entries.bridgePrompt}`}</textarea>
    </label>
    ${box(entries, 'bridgeTransfer', placed('I authorize sending this specific request to the selected external provider (local Ollama stays on this device).'))}
    <div class="cluster">
      <button type="button" class="${hasModels && 'primary'}" data-bridge-action="run" aria-busy="${String(busy)}" ${(busy || !hasModels) && 'disabled'}>${busy ? 'Running model…' : 'Run approved external AI task'}</button>
    </div>
    ${busy && TURNS}
    ${!busy && adviceOn([{ provider: asked, error }]).map((advice) => html`<p class="message">${advice}</p>`)}
  </section>`;
}

function coordinationPanel(
  { entries, busy, ticked, coordination, speech }: PageState,
  connected: readonly ListedConnection[],
  canSave: boolean,
): Markup {
  // coordinate() finds these boxes in the document by their name and takes the keys from their
  // values, so both have to match what it expects. The ticks come from the state to survive a
  // redraw.
  const boxes = connected.map((each) => {
    const key = keyOf(each);
    return html`<label class="check" data-key="${key}"><input type="checkbox" name="${COORDINATION_BOX}" value="${key}" ${ticked.has(key) && 'checked'} /> ${each.provider} · ${each.scope} · ${each.model}</label>`;
  });
  // Asking needs at least one box and no request under way. The limit of three isn't enforced here
  // but in coordinate(). The button for speaking to VESK has no such condition and stays usable.
  return html`<section class="panel stack">
    ${heading('VESK coordinates AI providers', 'Select one to three permitted providers. VESK will speak the attributed results using the existing VESK voice only. The full provider responses remain available in writing, and Corra review is a separate human-approved step.')}
    ${boxes.length > 0 && html`<small class="muted">VESK sends them the request above. Tick its box, too.</small>`}
    <div class="stack tight">
      ${boxes.length > 0 ? boxes : html`<p class="message">Connect your authorized AI services above before assigning them to VESK.</p>`}
    </div>
    ${box(entries, 'bridgeCorraDraft', 'Prepare a draft for Corra review, without auto-approval')}
    <div class="cluster">
      <button type="button" data-bridge-action="coordinate" ${(busy || boxes.length === 0) && 'disabled'}>Ask VESK to coordinate selected AI</button>
      <button type="button" class="quiet" data-icon="assistant" data-bridge-action="open-vesk-voice">Speak to VESK about AI providers</button>
    </div>
    ${coordination && briefingMarkup(coordination, speech, canSave)}
  </section>`;
}

/**
 * The role may be empty. canSave only decides which controls are drawn; save() and
 * saveCombinedDraft() check the role again before they store anything.
 */
export function pageMarkup(state: PageState, workspace: LocalWorkspace, role: Role | ''): Markup {
  const canSave = isWriter(role);
  // A missing status counts as no connections, so the panels never have to deal with null. It also
  // makes the page start with the first step.
  const connected = state.status?.connected ?? [];
  // The alert is drawn even when there is no error. Screen readers announce a change inside an
  // existing alert more reliably than one that is inserted together with its text.
  return html`<div class="stack bridge" data-key="${state.key}">
    <header class="section-heading bridge-introduction">
      <div class="cluster introduction"><span class="eyebrow">WOVENT / VESK TELK</span><h2>Universal AI Execution Bridge</h2></div>
      ${CONDITIONS}
    </header>
    <p class="message error ${state.isErrorPinned && 'pinned'}" role="alert">${state.error}</p>
    <div class="halves">
      ${connectionsPanel(state, connected.length === 0, role)}
      <div class="stack">
        ${runPanel(state, connected)}
        ${coordinationPanel(state, connected, canSave)}
        ${state.receipt && receiptMarkup(state.receipt, workspace, canSave)}
      </div>
    </div>
    <small class="muted">Provider API billing and data retention terms apply. Microsoft 365 Copilot needs licensed delegated OAuth and is not connected by a generic API key. All externally generated training remains pending independent assessment.</small>
  </div>`;
}
