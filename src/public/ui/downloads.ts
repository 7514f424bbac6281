// Hands a file that the page has in memory to the browser's downloads.

export interface Download {
  readonly content: BlobPart;
  readonly name: string;
  /** The media type. */
  readonly type: string;
  /**
   * How long the browser has to begin reading the file. After that, the page releases its memory.
   */
  readonly keptMs?: number;
}

export function offerDownload({ content, name, type, keptMs = 10_000 }: Download): void {
  const link = document.createElement('a');
  const url = URL.createObjectURL(new Blob([content], { type }));
  link.href = url;
  link.download = name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(url), keptMs);
}
