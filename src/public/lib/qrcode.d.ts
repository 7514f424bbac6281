// What the pages use of the QR code library, which a build puts beside them.

export interface QRCode {
  addData(text: string): void;
  make(): void;
  /** The code as an image: the size of a module and the width of the quiet zone, in pixels. */
  createDataURL(moduleSize: number, quietZone: number): string;
}

/** Starts a code; type 0 lets the text decide its size. */
export function qrcode(type: number, errorCorrectionLevel: 'L' | 'M' | 'Q' | 'H'): QRCode;
