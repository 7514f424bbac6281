// What the page says about its uploads. Several can be under way, and none may hide that another one has
// failed: whoever uploads one photo after the other would never miss it.

export interface UploadReport {
  readonly text: string;
  /** Undefined while the upload is under way. */
  readonly outcome?: 'done' | 'failed';
}

export function createUploadReports(onUpdated: () => void) {
  const reports = new Map<File, UploadReport>();

  function end(file: File, text: string, outcome: 'done' | 'failed'): void {
    // Not in another organization, nor before the next member.
    if (!reports.has(file)) return;
    if (text === '') reports.delete(file);
    else reports.set(file, { text, outcome });
    onUpdated();
  }

  return {
    all: (): readonly UploadReport[] => [...reports.values()],
    /**
     * To be called before the member chooses a file. The function that it gives begins its report, and ends
     * those that they have seen by now. What fails while the device's dialog is open, they have yet to see.
     */
    prepare() {
      const seen = [...reports].filter(([, { outcome }]) => outcome !== undefined);
      return (file: File): void => {
        for (const [earlier] of seen) reports.delete(earlier);
        reports.set(file, { text: `Checking and encrypting ${file.name}…` });
        onUpdated();
      };
    },
    /** With an empty text there is nothing more to say. */
    arrived: (file: File, text: string): void => end(file, text, 'done'),
    failed: (file: File, text: string): void => end(file, `${file.name}: ${text}`, 'failed'),
    reset: () => reports.clear(),
  };
}
