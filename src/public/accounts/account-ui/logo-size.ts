// Keeps logos small enough for the browser of every member. What an image takes in memory depends on
// its pixels and not on its file: one of 378 KB can take 400 MB.

import { type ImageSize, imageSizeOf } from '../../common/image-size.js';

export const LOGO_MAX_BYTES = 2_000_000;
/** The longest side of a logo that is shown. */
const LONGEST_SIDE = 4096;
/** The longest side of a drawing that takes the place of a larger logo; the second fits in any case. */
const DRAWN_SIDES = [1024, 512];

const isWithin = ({ width, height }: ImageSize): boolean => Math.max(width, height) <= LONGEST_SIDE;

const sizeOf = async (image: Blob): Promise<ImageSize | null> =>
  imageSizeOf(new Uint8Array(await image.arrayBuffer()));

/** Whether a logo may be shown; one that doesn't say its size may not. */
export async function isShowable(image: Blob): Promise<boolean> {
  const size = await sizeOf(image);
  return size !== null && isWithin(size);
}

async function draw(image: Blob, { width, height }: ImageSize, side: number, type: string) {
  // With one side given, the browser keeps the proportions, also of a photo that is stored turned.
  const resizeWidth = Math.max(Math.round((side * width) / Math.max(width, height)), 1);
  const drawing = await createImageBitmap(image, { resizeWidth, resizeQuality: 'high' });
  const canvas = document.createElement('canvas');
  canvas.width = drawing.width;
  canvas.height = drawing.height;
  canvas.getContext('2d')?.drawImage(drawing, 0, 0);
  drawing.close();
  return new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type));
}

/** The image itself, or a smaller drawing of one that is too large to be shown. */
export async function showableLogo(image: Blob, type: string): Promise<Blob> {
  const size = await sizeOf(image);
  // What is no image at all is for the node to refuse, in its own words.
  if (!size || isWithin(size)) return new Blob([image], { type });
  for (const side of DRAWN_SIDES) {
    const drawing = await draw(image, size, side, type).catch(() => null);
    if (drawing && drawing.size <= LOGO_MAX_BYTES && (await isShowable(drawing))) return drawing;
  }
  throw new Error(
    `This image is too large to be opened. Choose one of at most ${LONGEST_SIDE} × ${LONGEST_SIDE} pixels.`,
  );
}
