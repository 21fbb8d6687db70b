import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { MEETING_SAMPLE_RATE, type MeetingStopRequest } from "@corvane/client-sdk/meetings/records.ts";
import type { Locale } from "@corvane/localization";
import type { MeetingCapturePort, MeetingCaptureResults } from "../../../../src/shared/meetings/capture.ts";
import { createStore } from "../../data/store.ts";
import { captureMicrophone, normalizedAudioLevel } from "../../dictation/audio.ts";
import { isPassing } from "../rules/status.ts";
import { createPcmChunks } from "./pcmChunks.ts";
import { SoundQueue } from "./soundQueue.ts";
import { IDLE_CAPTURE, type CaptureProblem, type CaptureSnapshot, type MeetingCaptureView } from "./view.ts";

const SAMPLES_PER_MS = MEETING_SAMPLE_RATE / 1000;
const RECOVERY_INTERVAL_MS = 5000;
const FIRST_RETRY_MS = 1000;
const LAST_RETRY_MS = 30_000;
/** A start that takes longer says that the sound isn't saved yet. */
const START_NOTICE_MS = 2000;
/** With a connection the server has the rest by then; without one, nobody waits for it. */
const MAX_LEAVE_MS = 4000;

type AudioAnswer = MeetingCaptureResults["audio"];

/** What the workspace doesn't offer won't come by waiting. */
const mayStartLater = (error: unknown): boolean =>
  isPassing(error) && !failureText(error).includes("MEETING_UNAVAILABLE");

function microphoneProblem(error: unknown): CaptureProblem | undefined {
  const text = failureText(error);
  if (text.includes("DICTATION_NOT_ALLOWED")) return "microphoneDenied";
  return text.includes("DICTATION_AUDIO_CAPTURE") ? "microphoneMissing" : undefined;
}

export interface MeetingCaptureOptions {
  readonly port: MeetingCapturePort;
  readonly locale: () => Locale;
  readonly onStarted: (meetingId: string) => void;
  readonly onFailed: (error: unknown) => void;
  readonly openMicrophone?: typeof captureMicrophone;
}

/**
 * The page's side of a recording: it has the microphone, and hands the sound to the host, which saves it. All
 * steps follow the sound itself rather than timers, which a hidden window runs late.
 */
export class MeetingCapture implements MeetingCaptureView {
  readonly #options: MeetingCaptureOptions;
  readonly #store = createStore<CaptureSnapshot>(IDLE_CAPTURE);
  readonly #queue: SoundQueue<AudioAnswer>;
  readonly #chunks = createPcmChunks((audio, samples) => this.#queue.add(audio, samples));
  readonly #end = new AbortController();
  #releaseMicrophone: (() => void) | undefined;
  /** Counts up with every opening of the microphone, so that one that comes late is closed again. */
  #listening = 0;
  /** Pauses and continuations reach the host one after another. */
  #transition: Promise<unknown> = Promise.resolve();
  /** Counts up with every step, so that a pause that was taken back isn't sent. */
  #step = 0;
  #isHostPaused = false;
  #samples = 0;
  #recoveredAt = 0;
  #attempt = new AbortController();
  /** The host's last start, which goes on when the member has given it up. */
  #starting: Promise<unknown> = Promise.resolve();

  constructor(options: MeetingCaptureOptions) {
    this.#options = options;
    this.#queue = new SoundQueue({
      send: (audio) => options.port({ action: "audio", audio }),
      onAnswer: (answer) => this.#answered(answer),
      onHeld: (samples) => this.#store.set({ heldMs: samples / SAMPLES_PER_MS }),
      onRefused: () => this.#reopen(),
    });
  }

  get = (): CaptureSnapshot => this.#store.get();

  subscribe = (listener: () => void): (() => void) => this.#store.subscribe(listener);

  /** Reads what earlier runs have left, and goes on finishing what they had begun to. */
  async load(): Promise<void> {
    const status = await this.#options.port({ action: "status" });
    if (this.get().active || this.get().busy || status === undefined) return;
    if (typeof status === "string") return this.#store.set({ recoveryId: status });
    this.#store.set({ syncingMeetingId: status.syncingMeetingId });
    void this.#sync(status.syncingMeetingId);
  }

  start = async (isCurrent = () => true): Promise<string | false> => {
    const { active, busy, syncingMeetingId, recoveryId } = this.get();
    if (active || busy || syncingMeetingId !== undefined || !isCurrent()) return false;
    // What an interrupted recording still holds comes first.
    const { heldMs } = this.get();
    this.#samples = heldMs * SAMPLES_PER_MS;
    this.#isHostPaused = false;
    this.#store.set({ ...IDLE_CAPTURE, heldMs, busy: "start", problem: undefined });
    this.#queue.close();
    this.#attempt = new AbortController();
    const signal = AbortSignal.any([this.#attempt.signal, this.#end.signal]);
    try {
      await this.#listen();
      const { session } = await this.#begin(recoveryId, signal);
      this.#samples += session.samples;
      this.#store.set({
        active: true,
        meetingId: session.id,
        recoveryId: undefined,
        interruptedMeetingId: undefined,
        finishedMeetingId: undefined,
        busy: undefined,
      });
      this.#queue.open();
      this.#options.onStarted(session.id);
      this.request(this.get().problem === "microphoneLost" ? "pause" : session.requestedStop);
      return session.id;
    } catch (error) {
      this.#mute();
      if (heldMs === 0) this.#queue.clear();
      this.#store.set({ busy: undefined, recordedMs: 0 });
      if (!signal.aborted) this.#fail(error);
      if (recoveryId !== undefined) await this.#readRecovery();
      return false;
    }
  };

  /** Ends a start that still waits for the server, with what was said since. */
  giveUp = (): void => this.#attempt.abort();

  setCapturePaused = async (paused: boolean): Promise<boolean> => {
    const { active, busy, paused: isPaused } = this.get();
    if (!active || busy) return false;
    if (paused === isPaused) return true;
    return paused ? this.#pause() : this.#resume();
  };

  stop = async (): Promise<boolean> => {
    const { active, busy, meetingId } = this.get();
    if (!active || meetingId === undefined || busy) return false;
    this.#step += 1;
    this.#store.set({ busy: "finish", paused: true });
    this.#mute();
    try {
      await this.#transition;
      if (!(await this.#queue.drain())) return false;
      const answer = await this.#options.port({ action: "finish" });
      this.#store.set({ ...IDLE_CAPTURE, busy: undefined, problem: undefined, meetingId: undefined });
      if (answer) {
        this.#store.set({ syncingMeetingId: answer.syncingMeetingId });
        void this.#sync(answer.syncingMeetingId);
      } else this.#store.set({ finishedMeetingId: meetingId });
      return true;
    } catch (error) {
      this.#fail(error);
      return false;
    } finally {
      this.#store.set({ busy: undefined });
    }
  };

  /** Finishes because the window leaves the workspace, which the rest of the sound had better precede. */
  leave = async (): Promise<boolean> => {
    this.giveUp();
    if (this.get().active && !(await this.stop())) return false;
    const synced = Promise.withResolvers<void>();
    const check = () => this.get().syncingMeetingId === undefined && synced.resolve();
    const stopListening = this.subscribe(check);
    const deadline = setTimeout(synced.resolve, MAX_LEAVE_MS);
    check();
    await synced.promise;
    clearTimeout(deadline);
    stopListening();
    return true;
  };

  finishRecovery = async (): Promise<boolean> => {
    const { active, busy, recoveryId, heldMs } = this.get();
    if (active || busy || recoveryId === undefined) return false;
    if (heldMs > 0 && !(await this.#handOver(recoveryId))) return false;
    this.#store.set({
      recoveryId: undefined,
      interruptedMeetingId: undefined,
      syncingMeetingId: recoveryId,
      problem: undefined,
    });
    void this.#sync(recoveryId);
    return true;
  };

  /** Somebody has asked for it elsewhere, or on the server. */
  request(stop: MeetingStopRequest | undefined): void {
    if (stop === "finish") void this.stop();
    else if (stop === "pause") void this.setCapturePaused(true);
  }

  /** What was recorded stays on this computer, to be continued. */
  dispose(): void {
    this.#end.abort();
    const { active } = this.get();
    this.#mute();
    if (!active) return;
    void this.#queue
      .drain()
      .then(() => this.#options.port({ action: "interrupt" }))
      .catch(() => undefined)
      .finally(() => this.#queue.clear());
  }

  /** Tries until there is a meeting. What is said meanwhile waits in the page. */
  async #begin(meetingId: string | undefined, signal: AbortSignal): Promise<MeetingCaptureResults["start"]> {
    const givenUp = Promise.withResolvers<never>();
    signal.addEventListener("abort", () => givenUp.reject(new Error("MEETING_STATE_CONFLICT")));
    const notice = setTimeout(() => this.#queue.hold(), START_NOTICE_MS);
    try {
      for (let delay = FIRST_RETRY_MS; ; delay = Math.min(delay * 2, LAST_RETRY_MS)) {
        try {
          return await Promise.race([this.#startHost(meetingId, signal), givenUp.promise]);
        } catch (error) {
          if (signal.aborted || !mayStartLater(error)) throw error;
          this.#queue.hold();
          await this.#wait(delay, signal);
        }
      }
    } finally {
      clearTimeout(notice);
    }
  }

  async #startHost(
    meetingId: string | undefined,
    signal: AbortSignal,
  ): Promise<MeetingCaptureResults["start"]> {
    await this.#starting;
    if (signal.aborted) throw new Error("MEETING_STATE_CONFLICT");
    const locale = this.#options.locale();
    const started = this.#options.port({
      action: "start",
      locale,
      ...(meetingId !== undefined && { meetingId }),
    });
    this.#starting = started.then(
      // Nobody waits for it any more.
      () => signal.aborted && this.#options.port({ action: "interrupt" }).catch(() => undefined),
      () => undefined,
    );
    return started;
  }

  #pause(): boolean {
    this.#store.set({ paused: true });
    this.#mute();
    this.#pauseHost();
    return true;
  }

  #pauseHost(): void {
    const own = (this.#step += 1);
    this.#transition = this.#transition.then(async () => {
      if (!(await this.#queue.drain()) || own !== this.#step) return;
      this.#queue.close();
      this.#isHostPaused = true;
      // The server may hear of it much later. Going on must not wait for that.
      this.#options.port({ action: "pause" }).then(
        (requested) => requested === "finish" && this.request(requested),
        () => undefined,
      );
    });
  }

  /** What is said before the host has heard that the recording goes on waits in the page. */
  async #resume(): Promise<boolean> {
    this.#step += 1;
    this.#store.set({ busy: "resume", problem: undefined });
    try {
      await this.#listen();
    } catch (error) {
      this.#pauseHost();
      this.#store.set({ busy: undefined });
      this.#fail(error);
      return false;
    }
    this.#transition = this.#transition.then(() => this.#resumeHost());
    this.#store.set({ busy: undefined, paused: false });
    return true;
  }

  async #resumeHost(): Promise<void> {
    for (let delay = FIRST_RETRY_MS; ; delay = Math.min(delay * 2, LAST_RETRY_MS)) {
      if (!this.#isHostPaused || this.#end.signal.aborted) return;
      try {
        const requested = await this.#options.port({ action: "resume" });
        this.#isHostPaused = false;
        this.#queue.open();
        if (requested === "pause" || requested === "finish") queueMicrotask(() => this.request(requested));
      } catch (error) {
        this.#queue.hold();
        if (isPassing(error)) await this.#wait(delay);
        else if (await this.#reopen()) this.#queue.open();
        else return;
      }
    }
  }

  async #listen(): Promise<void> {
    const own = (this.#listening += 1);
    const open = this.#options.openMicrophone ?? captureMicrophone;
    const release = await open(
      (samples) => own === this.#listening && this.#heard(samples),
      () => {
        if (own !== this.#listening) return;
        this.#store.set({ problem: "microphoneLost" });
        void this.setCapturePaused(true);
      },
    );
    if (own !== this.#listening || this.#end.signal.aborted) {
      release();
      throw new Error("MEETING_STATE_CONFLICT");
    }
    this.#releaseMicrophone = release;
  }

  #heard(samples: Float32Array): void {
    this.#chunks.add(samples);
    this.#samples += samples.length;
    this.#store.set({
      levels: [...this.get().levels.slice(1), normalizedAudioLevel(samples)],
      recordedMs: Math.round(this.#samples / SAMPLES_PER_MS),
    });
  }

  #mute(): void {
    this.#listening += 1;
    this.#releaseMicrophone?.();
    this.#releaseMicrophone = undefined;
    this.#chunks.flush();
    this.#store.set({ levels: IDLE_CAPTURE.levels });
  }

  #answered(answer: AudioAnswer): void {
    const { requestedStop, delayed } =
      typeof answer === "object" ? answer : { requestedStop: answer, delayed: false };
    if (delayed !== this.get().delayed) this.#store.set({ delayed });
    this.request(requestedStop);
    if (!delayed || Date.now() - this.#recoveredAt < RECOVERY_INTERVAL_MS) return;
    this.#recoveredAt = Date.now();
    this.#options.port({ action: "recover" }).catch(() => undefined);
  }

  /** The host has dropped the recording. It goes on with what was saved, unless the account has changed. */
  async #reopen(): Promise<boolean> {
    const { meetingId } = this.get();
    if (meetingId === undefined || this.#end.signal.aborted) return false;
    try {
      const locale = this.#options.locale();
      const { session } = await this.#options.port({ action: "start", locale, meetingId });
      this.#isHostPaused = false;
      this.request(session.requestedStop);
      return true;
    } catch {
      this.#mute();
      this.#store.set({
        ...IDLE_CAPTURE,
        heldMs: this.get().heldMs,
        meetingId: undefined,
        interruptedMeetingId: meetingId,
        recoveryId: meetingId,
        problem: "interrupted",
      });
      return false;
    }
  }

  /** Gives the host the sound of an interrupted recording that only the page has. */
  async #handOver(meetingId: string): Promise<boolean> {
    this.#store.set({ busy: "finishRecovery" });
    try {
      await this.#options.port({ action: "start", locale: this.#options.locale(), meetingId });
      this.#queue.open();
      if (!(await this.#queue.drain())) return false;
      await this.#options.port({ action: "finish" });
      return true;
    } catch (error) {
      this.#fail(error);
      return false;
    } finally {
      this.#queue.close();
      this.#store.set({ busy: undefined });
    }
  }

  /** Uploads the rest and finishes, for as long as it takes. */
  async #sync(meetingId: string): Promise<void> {
    for (let delay = FIRST_RETRY_MS; !this.#end.signal.aborted; delay = Math.min(delay * 2, LAST_RETRY_MS)) {
      try {
        await this.#options.port({ action: "finishSaved", meetingId });
        return this.#store.set({ syncingMeetingId: undefined, delayed: false, finishedMeetingId: meetingId });
      } catch (error) {
        if (failureText(error).includes("ACCESS_DENIED")) return;
        if (failureText(error).includes("MEETING_NOT_FOUND")) {
          this.#store.set({ syncingMeetingId: undefined, delayed: false });
          return this.#fail(error);
        }
        this.#store.set({ delayed: true });
        await this.#wait(delay);
      }
    }
  }

  async #readRecovery(): Promise<void> {
    const status = await this.#options.port({ action: "status" }).catch(() => this.get().recoveryId);
    this.#store.set({ recoveryId: typeof status === "string" ? status : undefined });
  }

  #fail(error: unknown): void {
    const problem = microphoneProblem(error);
    if (problem) this.#store.set({ problem });
    else if (!this.#end.signal.aborted) this.#options.onFailed(error);
  }

  #wait(delay: number, until = this.#end.signal): Promise<void> {
    const done = new AbortController();
    const signal = AbortSignal.any([until, done.signal]);
    return new Promise((resolve) => {
      setTimeout(() => done.abort(), delay);
      addEventListener("online", () => done.abort(), { once: true, signal });
      signal.addEventListener("abort", () => resolve(), { once: true });
      if (signal.aborted) resolve();
    });
  }
}
