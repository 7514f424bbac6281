// Draws one frame of the wave on its glass tile. The coordinates are those of a square of 388
// units, which is stretched over the canvas.

import { COLUMNS } from './levels.js';

export const SIDE = 388;
/** Up to this level the wave lies flat. */
export const SILENCE = 0.006;

const CENTRE = 190;
const CURVES = 22;
const STEPS = 130;
const COOL_COLOURS = ['#07bfff', '#24e9ff', '#63dfff'];
const WARM_COLOUR = '#ffb469';

export interface Wave {
  readonly level: number;
  readonly phase: number;
  readonly history: readonly number[];
}

type Pen = CanvasRenderingContext2D;

const envelope = (x: number): number => Math.max(0, Math.sin(Math.PI * x)) ** 0.78;

const signal = (x: number, curve: number, phase: number): number =>
  0.7 * Math.sin(Math.PI * x * (2 + 0.023 * curve) - phase * (0.62 + 0.006 * curve)) +
  0.3 * Math.sin(Math.PI * x * (5.2 + 0.01 * curve) + 0.44 * phase);

function withStops(gradient: CanvasGradient, ...colours: readonly string[]): CanvasGradient {
  colours.forEach((colour, index) => gradient.addColorStop(index / (colours.length - 1), colour));
  return gradient;
}

function strokeLine(pen: Pen, fromX: number, fromY: number, toX: number, toY: number): void {
  pen.beginPath();
  pen.moveTo(fromX, fromY);
  pen.lineTo(toX, toY);
  pen.stroke();
}

function drawGlass(pen: Pen): void {
  const diagonal = () => pen.createLinearGradient(13, 13, 375, 375);
  pen.beginPath();
  pen.roundRect(13, 13, 362, 362, 72);
  pen.fillStyle = 'rgb(5 16 38 / 72%)';
  pen.fill();
  pen.fillStyle = withStops(diagonal(), 'rgb(6 30 68 / 55%)', 'rgb(1 5 16 / 80%)');
  pen.fill();
  pen.lineWidth = 1.3;
  pen.strokeStyle = withStops(diagonal(), '#c4ebffcc', '#5aa9e633', '#8fd4ff88');
  pen.stroke();

  pen.beginPath();
  pen.roundRect(16, 16, 356, 356, 69);
  pen.clip();
  pen.beginPath();
  pen.ellipse(194, 16, 155, 50, 0, 0, 2 * Math.PI);
  pen.fillStyle = withStops(pen.createLinearGradient(0, 16, 0, 162), '#d2eeff12', '#d2eeff00');
  pen.fill();
}

function drawCurves(pen: Pen, { level, phase, history }: Wave): void {
  const isSilent = level <= SILENCE;
  pen.shadowBlur = isSilent ? 0 : 4 + 9 * level;
  for (let curve = 0; curve < CURVES; curve += 1) {
    const isWarm = curve % 6 >= 4;
    const spread = curve / (CURVES - 1) - 0.5;
    const gain = isSilent ? 0 : level * (33 + 50 * (1 - Math.abs(spread)));
    pen.beginPath();
    for (let step = 0; step <= STEPS; step += 1) {
      const x = step / STEPS;
      const peak = history[Math.floor(x * (COLUMNS - 1))] ?? 0;
      const swing = envelope(x) * gain * (0.56 + 0.44 * peak) * signal(x, curve, phase);
      pen.lineTo(27 + 334 * x, CENTRE + spread * 16 + swing);
    }
    const colour = isWarm ? WARM_COLOUR : (COOL_COLOURS[curve % 3] ?? WARM_COLOUR);
    const liveOpacity = isWarm ? 0.49 : 0.4;
    pen.strokeStyle = colour;
    pen.shadowColor = colour;
    pen.lineWidth = curve % 4 === 0 ? 1.25 : 0.62;
    pen.globalAlpha = isSilent ? 0.2 : liveOpacity;
    pen.stroke();
  }
}

function drawColumns(pen: Pen, { level, phase, history }: Wave): void {
  pen.lineWidth = 0.85;
  history.forEach((peak, column) => {
    const x = column / (COLUMNS - 1);
    const half = level * peak * envelope(x) * (40 + 48 * Math.abs(Math.sin(28 * x + 0.45 * phase)));
    if (half < 0.6) return;
    pen.globalAlpha = 0.25 + 0.57 * peak;
    pen.strokeStyle = column >= 50 && column <= 64 ? '#ffb36b' : '#22d9ff';
    strokeLine(pen, 31 + 326 * x, CENTRE - half, 31 + 326 * x, CENTRE + half);
  });
}

function drawCentreLine(pen: Pen): void {
  pen.strokeStyle = '#b4f7ff';
  pen.shadowColor = '#b4f7ff';
  pen.shadowBlur = 6;
  // In the header's small frame the line would otherwise be a seventh of a pixel.
  pen.lineWidth = Math.max(1.1, (0.6 * SIDE) / pen.canvas.height);
  pen.globalAlpha = 0.92;
  strokeLine(pen, 27, CENTRE, 361, CENTRE);
}

export function drawWave(pen: Pen, wave: Wave): void {
  pen.setTransform(pen.canvas.width / SIDE, 0, 0, pen.canvas.height / SIDE, 0, 0);
  pen.clearRect(0, 0, SIDE, SIDE);
  pen.save();
  drawGlass(pen);
  pen.restore();

  pen.save();
  pen.beginPath();
  pen.rect(24, 104, 340, 171);
  pen.clip();
  drawCurves(pen, wave);
  drawColumns(pen, wave);
  drawCentreLine(pen);
  pen.restore();
}
