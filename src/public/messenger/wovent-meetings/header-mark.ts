// The button that shows in the page's header while the member is in a meeting. It is there on every
// page, because a member who looks at another one may forget that others still hear and see them. It
// leads back to the meeting.

import { icon } from '../../ui/icons.js';
import { html } from '../../ui/markup.js';
import { elementOf, update } from '../../ui/render.js';

/** What this device sends to the other participants. */
export interface Sent {
  readonly sound: boolean;
  readonly picture: boolean;
  readonly screen: boolean;
}

/** Makes the function that updates the button, or removes it when nothing is sent any more. */
export function createHeaderMark(): (sent: Sent | null) => void {
  const mark = elementOf(
    html`<button type="button" class="meeting-mark" data-page="messenger" data-meeting-action="show"></button>`,
  );

  return (sent) => {
    if (!sent) return mark.remove();
    const { sound, picture, screen } = sent;
    const states = [
      `microphone ${sound ? 'on' : 'off'}`,
      `camera ${picture ? 'on' : 'off'}`,
      ...(screen ? ['screen shared'] : []),
    ].join(', ');
    mark.title = `In a meeting with ${states}`;
    mark.toggleAttribute('data-live', sound || picture || screen);
    update(
      mark,
      html`${icon(sound ? 'microphone' : 'microphone-off')}${icon(picture ? 'video' : 'video-off')}${screen && icon('screen')}
        <span>In a meeting</span> <span class="visually-hidden">with ${states}</span>`,
    );
    if (!mark.isConnected) document.getElementById('veskAssistantToggle')?.before(mark);
  };
}
