import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { SoundPiece } from "./soundStore.ts";

const RETRY_MS = 1000;

export const isDiskFull = (error: unknown): boolean =>
  failureText(error).includes("MEETING_AUDIO_SAVE_FAILED");

export interface SoundQueueOptions<Answer> {
  readonly send: (audio: string) => Promise<Answer>;
  readonly onAnswer: (answer: Answer) => void;
  /** How much sound only the page has, because the host could not take it; 0 once it could. */
  readonly onHeld: (samples: number) => void;
  /** The host has let go of the recording. Resolves to whether it takes the sound again. */
  readonly onRefused: (error: unknown) => Promise<boolean>;
}

/** Hands sound to the host in its order, and keeps what it can't take, as with a full disk, until it can. */
export class SoundQueue<Answer> {
  readonly #options: SoundQueueOptions<Answer>;
  readonly #waiting: SoundPiece[] = [];
  #sending: Promise<void> | undefined;
  #isOpen = false;
  #isHeld = false;

  constructor(options: SoundQueueOptions<Answer>) {
    this.#options = options;
  }

  get waiting(): readonly SoundPiece[] {
    return this.#waiting;
  }

  add(audio: string, samples: number): void {
    this.#waiting.push({ audio, samples });
    if (this.#isHeld) this.#report();
    this.#start();
  }

  /** Until then it only collects. */
  open(): void {
    this.#isOpen = true;
    this.#start();
  }

  /** Says from now on what is waiting. */
  hold(): void {
    this.#isHeld = true;
    this.#report();
  }

  /** Resolves to whether the host has everything. */
  async drain(): Promise<boolean> {
    while (this.#sending) await this.#sending;
    return this.#waiting.length === 0;
  }

  close(): void {
    this.#isOpen = false;
  }

  clear(): void {
    this.#isOpen = false;
    this.#waiting.length = 0;
    this.#release();
  }

  #start(): void {
    if (!this.#isOpen || this.#sending || this.#waiting.length === 0) return;
    this.#sending = this.#send().finally(() => {
      this.#sending = undefined;
      this.#start();
    });
  }

  #report(): void {
    this.#options.onHeld(this.#waiting.reduce((sum, { samples }) => sum + samples, 0));
  }

  #release(): void {
    if (!this.#isHeld) return;
    this.#isHeld = false;
    this.#options.onHeld(0);
  }

  async #send(): Promise<void> {
    const { send, onAnswer, onRefused } = this.#options;
    for (let next = this.#waiting[0]; next && this.#isOpen; next = this.#waiting[0]) {
      try {
        const answer = await send(next.audio);
        this.#waiting.shift();
        if (this.#waiting.length === 0) this.#release();
        onAnswer(answer);
      } catch (error) {
        if (!this.#isOpen) return;
        this.hold();
        if (!isDiskFull(error)) {
          if (!(await onRefused(error))) this.#isOpen = false;
        } else await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
      }
    }
  }
}
