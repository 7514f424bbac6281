// The part of the QR code library that the pages use. The build copies the library into this
// folder.

export interface QRCode {
  addData(text: string): void;
  make(): void;
  /** The code as an image: the size of a module and the width of the quiet zone, in pixels. */
  createDataURL(moduleSize: number, quietZone: number): string;
}

/** Starts a code; type 0 lets the text decide its size. */
export function qrcode(type: number, errorCorrectionLevel: 'L' | 'M' | 'Q' | 'H'): QRCode;
