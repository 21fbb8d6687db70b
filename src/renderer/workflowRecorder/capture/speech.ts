import { sleep } from "../../../shared/async/sleep.ts";

/** The page's recogniser, as much of it as is used here. */
interface PageRecognition extends EventTarget {
  continuous: boolean;
  interimResults: boolean;
  lang: string;
  start(): void;
  stop(): void;
}

type OnResult = (text: string, confidence?: number) => void;
type OnFailure = (failure: unknown) => void;
type StopListening = () => unknown;

/** Recognition outside the page. Resolves with what ends it once it listens. */
export interface NativeSpeech {
  start(
    sessionId: string,
    language: string,
    onResult: OnResult,
    onFailure: OnFailure,
  ): Promise<StopListening>;
}

export interface SpeechOptions {
  readonly sessionId: string;
  readonly language: string;
  readonly nativeSpeech: NativeSpeech | undefined;
  readonly onResult: OnResult;
  /** Recognition is off from now on. Called once. */
  readonly onUnavailable: OnFailure;
}

/** A recogniser that ends sooner than this is not started again at once. */
const SHORTEST_SESSION_MS = 1000;

const pageRecognition = (): (new () => PageRecognition) | undefined => {
  const scope = globalThis as Readonly<Record<string, unknown>>;
  const recognition = scope["SpeechRecognition"] ?? scope["webkitSpeechRecognition"];
  return recognition as (new () => PageRecognition) | undefined;
};

export const isPageSpeechAvailable = (): boolean => pageRecognition() !== undefined;

/** Listens until it is told to stop, however often the recogniser ends by itself. */
function listenInPage(language: string, onResult: OnResult, onFailure: OnFailure): StopListening {
  const Recognition = pageRecognition();
  if (!Recognition) throw new Error("WORKFLOW_RECORDER_SPEECH_UNAVAILABLE");
  const recognition = new Recognition();
  recognition.continuous = true;
  recognition.interimResults = false;
  recognition.lang = language;
  let isListening = true;
  let startedAt = 0;
  const start = () => {
    startedAt = performance.now();
    recognition.start();
  };
  const fail = (failure: unknown) => {
    isListening = false;
    onFailure(failure);
  };
  recognition.addEventListener("result", (event) => {
    const { resultIndex, results } = event as SpeechRecognitionEvent;
    for (const result of [...results].slice(resultIndex)) {
      const heard = result[0];
      if (result.isFinal && heard) onResult(heard.transcript, heard.confidence);
    }
  });
  recognition.addEventListener("error", (event) => {
    const { error } = event as SpeechRecognitionErrorEvent;
    if (error === "no-speech" || error === "aborted") return;
    fail(new Error(`WORKFLOW_RECORDER_SPEECH_${error.toUpperCase().replaceAll("-", "_")}`));
  });
  recognition.addEventListener("end", () => {
    const pause = performance.now() - startedAt < SHORTEST_SESSION_MS ? SHORTEST_SESSION_MS : 0;
    void sleep(pause)
      .then(() => {
        if (isListening) start();
      })
      .catch(fail);
  });
  start();
  return () => {
    isListening = false;
    recognition.stop();
  };
}

/** Takes down what is said: on this computer if it can, otherwise as the page's recogniser hears it. */
export class SpeechTranscription {
  readonly #options: SpeechOptions;
  #stopListening: StopListening | undefined;
  #isOver = false;
  /** Grows with every start and stop, so that a start that has been overtaken ends itself. */
  #generation = 0;

  constructor(options: SpeechOptions) {
    this.#options = options;
  }

  async start(): Promise<void> {
    if (this.#isOver) return;
    const own = ++this.#generation;
    const stopListening = await this.#listen();
    if (own === this.#generation) this.#stopListening = stopListening;
    else await stopListening?.();
  }

  /** What was said before may still arrive. */
  async stop(): Promise<void> {
    this.#generation += 1;
    const stopListening = this.#stopListening;
    this.#stopListening = undefined;
    try {
      await stopListening?.();
    } catch {
      // It has ended by itself.
    }
  }

  async #listen(): Promise<StopListening | undefined> {
    const { sessionId, language, nativeSpeech, onResult } = this.#options;
    try {
      if (nativeSpeech) return await nativeSpeech.start(sessionId, language, onResult, this.#fail);
    } catch {
      // The page's recogniser may still do.
    }
    try {
      return listenInPage(language, onResult, this.#fail);
    } catch (failure) {
      this.#fail(failure);
      return undefined;
    }
  }

  #fail = (failure: unknown): void => {
    if (this.#isOver) return;
    this.#isOver = true;
    this.#options.onUnavailable(failure);
  };
}
