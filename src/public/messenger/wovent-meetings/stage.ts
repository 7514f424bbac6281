// The tiles of a meeting. Their video elements are made once and are no part of any drawing: a
// browser pauses one that leaves the document, so the stage waits out of sight on other pages.

import { html } from '../../ui/markup.js';
import { elementOf } from '../../ui/render.js';
import { initialsOf } from '../members.js';

/** The element that holds the stage while the meetings panel is shown. */
export const STAGE_PLACE = html`<div id="meetingStagePlace" data-keep></div>`;

interface Participant {
  readonly id: string;
  readonly name: string;
  readonly stream: MediaStream;
}

function createTile(isLocal: boolean) {
  const video = Object.assign(document.createElement('video'), {
    autoplay: true,
    playsInline: true,
    muted: isLocal,
    controls: !isLocal,
  });
  const avatar = elementOf(html`<span class="avatar" aria-hidden="true"></span>`);
  const caption = elementOf(html`<figcaption></figcaption>`);
  const element = elementOf(html`<figure class="meeting-tile ${isLocal && 'local'}"></figure>`);
  element.append(avatar, video, caption);

  function show(name: string, stream: MediaStream | null, initials = initialsOf(name)): void {
    if (caption.textContent !== name) caption.textContent = name;
    if (avatar.textContent !== initials) avatar.textContent = initials;
    element.classList.toggle('has-picture', Boolean(stream?.getVideoTracks().length));
    const source = stream?.getTracks().length ? stream : null;
    if (video.srcObject === source) return;
    video.srcObject = source;
    // Some browsers play sound only after a click. The video's own controls let the member start
    // it.
    if (source) video.play().catch(() => undefined);
  }

  return { element, show };
}

export function createStage() {
  const stage = elementOf(html`<div class="meeting-stage"></div>`);
  const backstage = elementOf(html`<div hidden></div>`);
  const local = createTile(true);
  const tiles = new Map<string, ReturnType<typeof createTile>>();
  stage.append(local.element);
  document.body.append(backstage);

  /**
   * Must run in the same task as the redraw that removed the stage's last place. Otherwise the
   * browser pauses the videos.
   */
  function place(): void {
    const parent = document.getElementById('meetingStagePlace') ?? backstage;
    if (stage.parentNode !== parent) parent.append(stage);
  }

  return {
    showLocal(stream: MediaStream | null, ownName: string): void {
      place();
      local.show('You (local)', stream, initialsOf(ownName));
    },
    showRemote(participants: readonly Participant[]): void {
      place();
      for (const [id, tile] of tiles) {
        if (participants.some((participant) => participant.id === id)) continue;
        tile.show('', null);
        tile.element.remove();
        tiles.delete(id);
      }
      for (const { id, name, stream } of participants) {
        const tile = tiles.get(id) ?? createTile(false);
        if (!tiles.has(id)) stage.append(tile.element);
        tiles.set(id, tile);
        tile.show(name, stream);
      }
    },
  };
}
