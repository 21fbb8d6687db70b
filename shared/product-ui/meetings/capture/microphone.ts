import type { captureMicrophone } from "../../dictation/audio.ts";

/** Not every system says when a microphone is there again. */
const LOOK_INTERVAL_MS = 3000;

export interface RecordingMicrophoneOptions {
  readonly open: typeof captureMicrophone;
  readonly onSamples: (samples: Float32Array) => void;
  /** It has vanished, and there is no other. */
  readonly onMissing: () => void;
  /** There is one again after `onMissing` or `wait`. */
  readonly onReturn: () => void;
}

/** A recording's microphone. When it vanishes, the next one takes its place, at once or as soon as there is one. */
export class RecordingMicrophone {
  readonly #options: RecordingMicrophoneOptions;
  /** Counts up with every opening and closing, so that one that comes late is closed again. */
  #openings = 0;
  #release: (() => void) | undefined;
  #waiting: AbortController | undefined;

  constructor(options: RecordingMicrophoneOptions) {
    this.#options = options;
  }

  get isAwaited(): boolean {
    return this.#waiting !== undefined;
  }

  async open(): Promise<void> {
    this.close();
    await this.#open();
  }

  close(): void {
    this.#openings += 1;
    this.#release?.();
    this.#release = undefined;
    this.#waiting?.abort();
    this.#waiting = undefined;
  }

  /** Goes on by itself when there is a microphone. */
  async wait(): Promise<void> {
    this.close();
    const waiting = new AbortController();
    this.#waiting = waiting;
    while (!waiting.signal.aborted) {
      await untilDevicesChange(waiting.signal);
      if (waiting.signal.aborted) return;
      const isOpen = await this.#open().then(
        () => true,
        () => false,
      );
      if (!isOpen) continue;
      this.#waiting = undefined;
      this.#options.onReturn();
      return;
    }
  }

  async #open(): Promise<void> {
    const own = (this.#openings += 1);
    const release = await this.#options.open(
      (samples) => own === this.#openings && this.#options.onSamples(samples),
      () => own === this.#openings && void this.#replace(),
    );
    if (own !== this.#openings) {
      release();
      throw new Error("MEETING_STATE_CONFLICT");
    }
    this.#release = release;
  }

  async #replace(): Promise<void> {
    this.close();
    const opening = this.#open();
    const own = this.#openings;
    try {
      await opening;
    } catch {
      if (own !== this.#openings) return;
      this.#options.onMissing();
      await this.wait();
    }
  }
}

function untilDevicesChange(until: AbortSignal): Promise<void> {
  const done = new AbortController();
  const signal = AbortSignal.any([until, done.signal]);
  return new Promise((resolve) => {
    const timer = setTimeout(() => done.abort(), LOOK_INTERVAL_MS);
    navigator.mediaDevices?.addEventListener("devicechange", () => done.abort(), { signal });
    signal.addEventListener("abort", () => (clearTimeout(timer), resolve()), { once: true });
  });
}
