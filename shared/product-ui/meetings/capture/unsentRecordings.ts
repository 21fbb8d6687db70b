import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { Locale } from "@corvane/localization";
import type {
  MeetingCapturePort,
  MeetingCaptureResults,
  MeetingCaptureSession,
} from "../../../../src/shared/meetings/capture.ts";
import { isDiskFull } from "./soundQueue.ts";
import type { SoundStore } from "./soundStore.ts";
import { UnsentRecording } from "./unsentRecording.ts";

const FIRST_RETRY_MS = 1000;
const LAST_RETRY_MS = 30_000;

const conflict = () => new Error("MEETING_STATE_CONFLICT");

export interface UnsentRecordingsOptions {
  readonly port: MeetingCapturePort;
  readonly locale: () => Locale;
  readonly store: SoundStore | undefined;
  readonly signal: AbortSignal;
  readonly onCount: (count: number) => void;
  /** Resolves when no other recording is being made, continued or sent. */
  readonly untilFree: () => Promise<void>;
  /** The host has all of it, and can finish the meeting. */
  readonly onDelivered: (meetingId: string, isSyncing: boolean) => void;
  /** The host has all of one that nobody has ended. */
  readonly onInterrupted: (meetingId: string) => void;
  readonly wait: (delay: number) => Promise<void>;
}

/** Recordings that ended before there was a meeting for them. Each gets its own, one after another. */
export class UnsentRecordings {
  readonly #options: UnsentRecordingsOptions;
  readonly #recordings: UnsentRecording[] = [];
  #isSending = false;

  constructor(options: UnsentRecordingsOptions) {
    this.#options = options;
  }

  /** Takes up what earlier runs have left, except the one that is being recorded. */
  async load(current: () => string | undefined): Promise<void> {
    const { store } = this.#options;
    const kept = (await store?.list()) ?? [];
    const known = new Set([current(), ...this.#recordings.map(({ id }) => id)]);
    const found = kept.filter(({ id }) => !known.has(id));
    this.#recordings.unshift(...found.map((record) => new UnsentRecording(store, record, true)));
    this.#options.onCount(this.#recordings.length);
  }

  /** Whether that meeting waits for sound of these. */
  continues(meetingId: string): boolean {
    return this.#recordings.some((each) => each.meetingId === meetingId);
  }

  add(recording: UnsentRecording): void {
    this.#recordings.push(recording);
    this.#options.onCount(this.#recordings.length);
    this.send();
  }

  send(): void {
    if (this.#isSending || this.#recordings.length === 0) return;
    this.#isSending = true;
    void this.#sendAll().finally(() => (this.#isSending = false));
  }

  async #sendAll(): Promise<void> {
    const { signal, untilFree, onCount, wait } = this.#options;
    for (let delay = FIRST_RETRY_MS; this.#recordings.length > 0 && !signal.aborted;) {
      await untilFree();
      if (signal.aborted) return;
      try {
        const next = await this.#next();
        await this.#deliver(next);
        this.#recordings.splice(this.#recordings.indexOf(next), 1);
        onCount(this.#recordings.length);
        delay = FIRST_RETRY_MS;
      } catch {
        await wait(delay);
        delay = Math.min(delay * 2, LAST_RETRY_MS);
      }
    }
  }

  /** A saved meeting that nobody is asked about is one that was given up before anything was said in it. */
  async #next(): Promise<UnsentRecording> {
    const status = await this.#options.port({ action: "status" });
    const next = this.#recordings.find(({ meetingId }) => meetingId === status) ?? this.#recordings[0];
    if (!next || typeof status === "object") throw conflict();
    return next;
  }

  async #startHost(recording: UnsentRecording): Promise<MeetingCaptureResults["start"]> {
    const { port, locale } = this.#options;
    const { meetingId, startedAt } = recording;
    try {
      return await port({
        action: "start",
        locale: locale(),
        ...(meetingId === undefined ? { startedAt } : { meetingId }),
      });
    } catch (error) {
      const isGone =
        meetingId !== undefined &&
        failureText(error).includes("ACCESS_DENIED") &&
        (await port({ action: "status" })) === undefined;
      // It was deleted or finished elsewhere. The sound gets a meeting of its own.
      if (isGone) await recording.release();
      throw error;
    }
  }

  async #deliver(recording: UnsentRecording): Promise<void> {
    const { session } = await this.#startHost(recording);
    try {
      await this.#fill(recording, session);
    } catch (error) {
      // The next attempt goes on with what the host has saved.
      await this.#options.port({ action: "interrupt" }).catch(() => undefined);
      throw error;
    }
  }

  async #fill(recording: UnsentRecording, session: MeetingCaptureSession): Promise<void> {
    const { port, signal, onDelivered, onInterrupted } = this.#options;
    let from = await recording.assign(session.id, session.samples);
    for (let piece = await recording.next(from); piece; piece = await recording.next(from)) {
      if (signal.aborted) throw conflict();
      const { audio } = piece;
      await this.#untilSaved(() => port({ action: "audio", audio }));
      from = piece.at + piece.samples;
    }
    if (recording.isLive) {
      await port({ action: "interrupt" });
      await recording.remove();
      return onInterrupted(session.id);
    }
    // Before the meeting is finished: afterwards, a second attempt would make another one of it.
    await recording.remove();
    const answer = await this.#untilSaved(() => port({ action: "finish" }));
    onDelivered(session.id, answer !== undefined);
  }

  async #untilSaved<Answer>(act: () => Promise<Answer>): Promise<Answer> {
    const { signal, wait } = this.#options;
    for (;;) {
      try {
        return await act();
      } catch (error) {
        if (!isDiskFull(error) || signal.aborted) throw error;
        await wait(FIRST_RETRY_MS);
      }
    }
  }
}
