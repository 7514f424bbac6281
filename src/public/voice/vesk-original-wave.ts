// The live wave: asks its host for sound levels and moves with them. While the wave is flat, it
// requests no animation frames, because the page's header shows it all day.

import { fieldsOf } from '../common/fields.js';
import { cutText, textOf } from '../common/text.js';
import { byId } from '../ui/elements.js';
import { drawWave, SIDE, SILENCE } from './vesk-original-wave/drawing.js';
import { levelsOf, steadyLevels } from './vesk-original-wave/levels.js';
import { HOST_NAME, type WaveApi } from './vesk-original-wave/protocol.js';

const POLL_MS = 85;
const LONGEST_STEP_S = 0.08;
const USUAL_STEP_S = 0.016;
const PREVIEW_FRAMES = 125;
/**
 * How many polls may pass without sound levels before that is reported. The first level of a
 * microphone or a recording arrives a moment after its state.
 */
const METER_POLLS = 12;
const DISCONNECTED = 'VESK voice service disconnected';

const canvas = byId('audio-wave', HTMLCanvasElement);
const pen = canvas.getContext('2d');
const stateLine = byId('state', HTMLParagraphElement);
const notice = byId('safe-notice', HTMLParagraphElement);

const query = new URLSearchParams(location.search);
const isPreview = query.get('qa') === '1';
const previewLevel = isPreview ? Number(query.get('qa_level')) : 0;
let isClosing = isPreview && query.get('autoclose') === '1';

let levels = steadyLevels(0);
let level = 0;
let phase = 0;
let frames = 0;
let lastFrameAt = NaN;
let isFrameRequested = false;
let isPolling = false;
let pollsWithoutMeter = 0;
let showsFlatWave = false;

async function callHost(operation: keyof WaveApi) {
  const call = fieldsOf(fieldsOf(Reflect.get(globalThis, HOST_NAME)).api)[operation];
  if (typeof call !== 'function') throw new Error(DISCONNECTED);
  const result = fieldsOf(await call());
  if (result.ok === false) throw new Error(textOf(result.reason) || 'Voice service request failed');
  return result;
}

/** Inside a page the host always refuses. */
const askToQuit = (): void => void callHost('quit_app').catch(() => {});

function write(line: HTMLElement, text: string): void {
  if (line.textContent !== text) line.textContent = text;
}

function noticeOf(state: string, snapshot: Readonly<Record<string, unknown>>): string {
  if (/UNAVAILABLE|ERROR/.test(state)) return cutText(textOf(snapshot.prompt) || state, 150);
  const lacksMeter = snapshot.microphone_enabled && !snapshot.meter_online && !isPreview;
  pollsWithoutMeter = lacksMeter ? pollsWithoutMeter + 1 : 0;
  return pollsWithoutMeter > METER_POLLS ? 'Microphone audio level unavailable' : '';
}

async function poll(): Promise<void> {
  if (isPolling) return;
  isPolling = true;
  try {
    const snapshot = await callHost('get_snapshot');
    const state = textOf(snapshot.state) || 'IDLE';
    levels =
      previewLevel > 0
        ? steadyLevels(previewLevel)
        : levelsOf(state, snapshot.level, snapshot.history);
    write(stateLine, `VESK ${state}, microphone ${snapshot.microphone_enabled ? 'active' : 'off'}`);
    write(notice, noticeOf(state, snapshot));
  } catch {
    levels = steadyLevels(0);
    write(notice, DISCONNECTED);
  }
  isPolling = false;
  if (levels.target > SILENCE) requestFrame();
}

/** Returns whether the size changed, which empties the canvas. */
function fitCanvas(): boolean {
  const pixels = (shown: number) =>
    Math.max(1, Math.round((shown || SIDE) * Math.min(2, devicePixelRatio)));
  const [width, height] = [pixels(canvas.clientWidth), pixels(canvas.clientHeight)];
  if (canvas.width === width && canvas.height === height) return false;
  Object.assign(canvas, { width, height });
  return true;
}

function advance(step: number): void {
  const rate = levels.target > level ? 19 : 10;
  level += (levels.target - level) * (1 - Math.exp(-step * rate));
  if (level > 0.005) phase += step * (2.8 + 3.5 * level);
  const isFlat = level <= SILENCE;
  if (fitCanvas() || !isFlat || !showsFlatWave) {
    if (pen) drawWave(pen, { level, phase, history: levels.history });
  }
  showsFlatWave = isFlat;
}

function onFrame(now: number): void {
  isFrameRequested = false;
  frames += 1;
  const step = Math.min(LONGEST_STEP_S, (now - lastFrameAt) / 1000) || USUAL_STEP_S;
  if (!document.hidden) advance(step);
  if (isClosing && frames > PREVIEW_FRAMES) {
    isClosing = false;
    askToQuit();
  }
  const isAtRest = showsFlatWave && levels.target <= SILENCE && !isClosing;
  lastFrameAt = isAtRest ? NaN : now;
  if (!isAtRest) requestFrame();
}

function requestFrame(): void {
  if (isFrameRequested) return;
  isFrameRequested = true;
  requestAnimationFrame(onFrame);
}

for (const type of ['click', 'dblclick']) {
  canvas.addEventListener(type, (event) => {
    event.preventDefault();
    event.stopPropagation();
  });
}
addEventListener('keydown', ({ key, ctrlKey, metaKey }) => {
  if (key === 'Escape' || ((ctrlKey || metaKey) && key.toLowerCase() === 'q')) askToQuit();
});
addEventListener('resize', requestFrame);
canvas.addEventListener('contextrestored', () => {
  showsFlatWave = false;
  requestFrame();
});
setInterval(() => void poll(), POLL_MS);
void poll();
requestFrame();
