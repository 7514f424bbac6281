// Marks a running meeting in the page's header, on every page: a member may forget that others
// still hear and see them. A press leads back to the meeting.

import { icon } from '../../ui/icons.js';
import { html } from '../../ui/markup.js';
import { elementOf, update } from '../../ui/render.js';

/** What the other participants get of this device. */
export interface Sent {
  readonly sound: boolean;
  readonly picture: boolean;
  readonly screen: boolean;
}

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
