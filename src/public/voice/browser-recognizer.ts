// The browser's own speech recognition, for pages outside a desktop program.

interface Recognition extends EventTarget {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  maxAlternatives: number;
  start(): void;
  abort(): void;
}

interface RecognitionEvent extends Event {
  readonly resultIndex: number;
  readonly results: ArrayLike<SpeechRecognitionResult>;
  readonly error: string;
}

export interface BrowserRecognizer {
  /** Stops listening. Nothing is reported afterwards. */
  abort(): void;
}

const host = globalThis as Partial<
  Record<'SpeechRecognition' | 'webkitSpeechRecognition', new () => Recognition>
>;

/** Starts listening, which a browser allows only after a gesture. Null when it can't recognize. */
export function startBrowserRecognizer(options: {
  readonly continuous: boolean;
  readonly onSpeech: (text: string) => void;
  readonly onError: (code: string) => void;
  readonly onEnd: () => void;
}): BrowserRecognizer | null {
  const Offered = host.SpeechRecognition ?? host.webkitSpeechRecognition;
  if (!Offered) return null;
  const recognition = Object.assign(new Offered(), {
    lang: 'en-CA',
    continuous: options.continuous,
    interimResults: false,
    maxAlternatives: 1,
  });
  const reports = new AbortController();
  const { signal } = reports;
  const on = (type: string, listener: (event: RecognitionEvent) => void): void =>
    recognition.addEventListener(type, (event) => listener(event as RecognitionEvent), { signal });

  on('result', ({ results, resultIndex }) => {
    for (const result of Array.from(results).slice(resultIndex)) {
      const text = result.isFinal ? result[0]?.transcript.trim() : '';
      if (text && !signal.aborted) options.onSpeech(text);
    }
  });
  on('error', ({ error }) => {
    // After some silence a browser gives up: nothing is wrong then, and "end" follows.
    if (error !== 'no-speech') options.onError(error);
  });
  on('end', options.onEnd);
  recognition.start();
  return {
    abort() {
      reports.abort();
      try {
        recognition.abort();
      } catch {
        // It has ended already.
      }
    },
  };
}
