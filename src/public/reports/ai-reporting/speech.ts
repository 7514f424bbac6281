// Shows in a report's card and dialog whether VESK's voice is being prepared, is speaking or has failed.
// A notice would disappear long before the voice is ready.

import { html, type Markup } from '../../ui/markup.js';
import { update } from '../../ui/render.js';

export interface Speech {
  readonly reportId: string;
  readonly phase: 'preparing' | 'playing' | 'ended' | 'failed';
  readonly text: string;
  /** What whoever only listens would miss; often empty. */
  readonly advice: string;
}

/** Where a report's speech is shown. */
export const speechPlace = (reportId: string): Markup =>
  html`<div class="cluster report-speech" data-speech-of="${reportId}" data-keep></div>`;

const speechMarkup = ({ phase, text, advice = '' }: Partial<Speech> = {}): Markup =>
  html`<p class="message ${phase === 'failed' && 'error'}" role="status">${text}</p>
    ${phase === 'preparing' && html`<progress aria-label="Preparing VESK's voice"></progress>`}
    ${phase === 'playing' && html`<button type="button" class="small" data-icon="stop" data-report-action="stop">Stop speech</button>`}
    ${advice !== '' && html`<small class="muted">${advice}</small>`}`;

/**
 * Shows the state of the speech wherever its report appears on the page, and clears it at all other
 * reports.
 */
export function showSpeech(speech: Speech | undefined): void {
  for (const place of document.querySelectorAll<HTMLElement>('[data-speech-of]')) {
    const hadFocus = place.contains(document.activeElement);
    update(place, speechMarkup(place.dataset.speechOf === speech?.reportId ? speech : undefined));
    // The "stop" button disappears when the sound ends, and the keyboard would start again at the
    // top of the page.
    if (!hadFocus || place.contains(document.activeElement)) continue;
    place.parentElement?.querySelector<HTMLElement>('[data-report-action="listen"]')?.focus();
  }
}
