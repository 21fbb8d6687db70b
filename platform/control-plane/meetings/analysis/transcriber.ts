import { setTimeout as delay } from "node:timers/promises";
import { wait } from "@corvane/client-sdk/async/retry.ts";
import { MEETING_SAMPLE_RATE, type MeetingUtterance } from "@corvane/client-sdk/meetings/records.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { beginMediaCall } from "../../models/metering.ts";
import { mayUse } from "../../models/offerings.ts";
import { listSpeechOfferings, speechUpstreamOf, type SpeechOffering } from "../../models/speechOfferings.ts";
import { ProviderFailure, UNREACHABLE } from "../../models/upstream/http.ts";
import { openRecognizer, type Recognizer } from "../../models/upstream/speech/recognizer.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import {
  announceMeeting,
  findMeeting,
  getMeeting,
  meetingSounds,
  soundOf,
  toMs,
  updateMeeting,
  utterancesOf,
  type StoredMeeting,
} from "../store.ts";
import { tellOfFailure } from "./failureNotices.ts";
import { minutesWriter } from "./minutes.ts";
import { callerFor } from "./owner.ts";
import { isLasting, RetryingRun } from "./retries.ts";
import type { Transcriptions } from "./services.ts";
import { SpeechSegmenter, type SpeechPart } from "./speechSegments.ts";

const STEP_SAMPLES = MEETING_SAMPLE_RATE / 2;
/** Further behind, whole passages are quicker than a stream in real time. */
const BEHIND_SAMPLES = 20 * MEETING_SAMPLE_RATE;
/** Without more sound for this long, nobody goes on with the sentence. */
const QUIET_MS = 3000;
const PARTIAL_INTERVAL_MS = 500;
/** How much silence is remembered to hold nothing at once. */
const SILENCE_SAMPLES = 60 * MEETING_SAMPLE_RATE;
/** Until a workspace without a speech provider, or with a failing one, is looked at again. */
const PAUSE_MS = 15_000;
/** For what only people can mend, as a refused key: they can ask for another attempt. */
const LASTING_PAUSE_MS = 60_000;
/** Noise that a provider refuses must not keep the rest from becoming text. After so many it is asked whether it works. */
const MAX_REFUSALS = 5;
/** For a passage of some ten seconds, by a server that may have to load its model first. */
const MAX_ANSWER_MS = 3 * 60_000;
/** Between two more attempts. A busy provider fails now and then on speech, too. */
const DOUBT_MS = 1000;
const MAX_DOUBTS = 3;
const PREVIEW_LENGTH = 300;

const isRefusal = (failure: unknown) =>
  failure instanceof ApiError && failure.message === "MODEL_PROVIDER_REQUEST_REJECTED";

/** Some servers refuse noise or break on it: only what they make of other passages tells that from an outage. */
const isDoubtful = (failure: unknown) =>
  isRefusal(failure) ||
  (failure instanceof ProviderFailure &&
    (failure.providerStatus === 500 || failure.message === "MODEL_PROVIDER_UNEXPECTED_RESPONSE"));

/** After so many at one passage a server may break on it, behind a gateway that only says that it is away. */
const MAX_ATTEMPTS = 4;
/** It may have ended on that passage: what comes next must not meet it while it starts again. */
const RESTART_MS = 20_000;

const isAway = (failure: unknown) =>
  failure instanceof ProviderFailure && failure.message === UNREACHABLE && !isDoubtful(failure);

const toSamples = (ms: number) => Math.floor((ms * MEETING_SAMPLE_RATE) / 1000);

const toLine = (text: string) => toPlainText(text).replace(/\s+/g, " ").trim();

class Run extends RetryingRun {
  readonly meeting: StoredMeeting;
  more = Promise.withResolvers<void>();
  partial?: { readonly startMs: number; readonly text: string };

  constructor(meeting: StoredMeeting) {
    super();
    this.meeting = meeting;
  }
}

interface Passage {
  readonly startSample: number;
  readonly recognizer: Recognizer;
  readonly count: () => void;
  readonly end: AbortController;
}

interface Stretch {
  readonly startSample: number;
  readonly endSample: number;
}

interface Doubt extends Stretch {
  readonly failure: unknown;
}

/** Turns recordings into text as they arrive, passage by passage, from where it stopped the last time. */
export class Transcriber implements Transcriptions {
  readonly #plane: ControlPlane;
  readonly #runs = new Map<string, Run>();
  readonly #pausedUntil = new Map<string, number>();
  readonly #ending = new Set<Promise<void>>();

  constructor(plane: ControlPlane) {
    this.#plane = plane;
  }

  partial(meetingId: string): Run["partial"] {
    return this.#runs.get(meetingId)?.partial;
  }

  wake(meeting: StoredMeeting, isAsked = false): void {
    const running = this.#runs.get(meeting.id);
    if (running) {
      running.more.resolve();
      if (isAsked) running.retryNow();
      return;
    }
    if (
      !isAsked &&
      (this.#pausedUntil.get(meeting.id) ?? 0) > performance.now() &&
      meeting.captureState !== "STOPPED"
    )
      return;
    this.#pausedUntil.delete(meeting.id);
    const run = new Run(meeting);
    this.#runs.set(meeting.id, run);
    const done = this.#work(run).finally(() => {
      this.#runs.delete(meeting.id);
      this.#ending.delete(done);
    });
    this.#ending.add(done);
  }

  async close(): Promise<void> {
    for (const { stop, more } of this.#runs.values()) {
      stop.abort();
      more.resolve();
    }
    await Promise.all(this.#ending);
  }

  #work(run: Run): Promise<void> {
    const { id } = run.meeting;
    return run.do({
      attempt: async (count) => {
        try {
          const isComplete = await this.#transcribe(run, count);
          if (isComplete) this.#plane.service(minutesWriter).wake(getMeeting(this.#plane, run.meeting, id));
          else this.#pausedUntil.set(id, performance.now() + PAUSE_MS);
        } catch (failure) {
          const isGone = failure instanceof ApiError && failure.status === 404;
          if (!isGone) throw failure;
        }
      },
      mayRetrySoon: (failure) => !isLasting(failure),
      fail: (failure, isLast) => this.#fail(run, failure, isLast),
      // While it is recorded, new sound starts the next attempt.
      keepsRetrying: () => findMeeting(this.#plane, id)?.captureState === "STOPPED",
    });
  }

  #fail({ meeting }: Run, failure: unknown, isLast = false): void {
    if (!(failure instanceof ApiError)) console.error("[control-plane] A transcript failed.", failure);
    const pauseMs = isLasting(failure) ? LASTING_PAUSE_MS : PAUSE_MS;
    this.#pausedUntil.set(meeting.id, performance.now() + pauseMs);
    const transcriptFailure = failure instanceof ApiError ? failure.message : "MEETING_TRANSCRIPT_FAILED";
    try {
      updateMeeting(this.#plane, meeting, meeting.id, { transcriptFailure });
      if (isLast) tellOfFailure(this.#plane, meeting, "transcript", transcriptFailure);
    } catch (gone) {
      if (!(gone instanceof ApiError)) throw gone;
    }
  }

  /** False when the workspace has no speech provider for its owner. */
  async #transcribe(run: Run, attempt: number): Promise<boolean> {
    const plane = this.#plane;
    const { id } = run.meeting;
    const { signal } = run.stop;
    const caller = callerFor(plane, run.meeting, signal);
    const offeringFor = (behind: number) => chooseOffering(plane, caller, behind > BEHIND_SAMPLES);
    if (!offeringFor(0)) return false;
    const sound = plane.service(meetingSounds).of(id);
    let meeting = getMeeting(plane, caller, id);
    let position = meeting.transcribedSamples;
    const segmenter = new SpeechSegmenter(position);
    let passage: Passage | undefined;
    /** Where what is being said began. */
    let begun: number | undefined;
    /** Before the end of what is being said, which is heard again as a whole. */
    let refusal: unknown;
    /** What the provider hasn't taken since the last passage that it has. */
    let doubts: Doubt[] = [];
    let taken: Stretch | undefined;

    const open = (startSample: number) => {
      const offering = offeringFor(soundOf(plane, meeting).samples - position);
      if (!offering) throw new ApiError(409, "MODEL_PROVIDER_NOT_CONFIGURED");
      return this.#open(caller, offering, startSample, signal);
    };
    const askAgain = async ({ startSample, endSample }: Stretch) => {
      const again = await open(startSample);
      try {
        for (let at = startSample; at < endSample; at += STEP_SAMPLES)
          again.recognizer.write(await sound.read(at, Math.min(STEP_SAMPLES, endSample - at)));
        return await this.#finish(again);
      } finally {
        again.end.abort();
      }
    };
    let isStuck = attempt > MAX_ATTEMPTS;
    const mayBeNoise = (failure: unknown) =>
      isDoubtful(failure) || (isStuck && !signal.aborted && isAway(failure));
    /** The provider works: what it still can't take is no speech. */
    const settleDoubts = async () => {
      for (const doubt of doubts) {
        for (let left = MAX_DOUBTS; left > 0; left -= 1) {
          try {
            this.#store(run, caller, doubt, await askAgain(doubt));
            break;
          } catch (failure) {
            if (isRefusal(failure)) break;
            if (!mayBeNoise(failure)) throw failure;
            await wait(isAway(failure) ? RESTART_MS : DOUBT_MS, signal);
          }
        }
      }
      doubts = [];
    };
    const known = () => taken ?? lastHeard(plane, id);
    /** What was refused is noise only if the provider still takes what it has taken before. */
    const checkDoubts = async () => {
      const [first] = doubts;
      if (!first) return;
      await askAgain(known() ?? first);
      await settleDoubts();
    };
    const doubt = async (each: Doubt) => {
      doubts.push(each);
      if (isAway(each.failure)) await wait(RESTART_MS, signal);
      if (doubts.length <= MAX_REFUSALS) return;
      // A recording may begin with long noise. A few looks for the first words are enough.
      if (attempt > MAX_ATTEMPTS || known()) await checkDoubts();
      else if (meeting.captureState !== "STOPPED" && doubts.length % MAX_REFUSALS === 1)
        this.#fail(run, each.failure);
    };
    const take = async (part: SpeechPart) => {
      if (part.type === "speech") {
        begun ??= part.startSample;
        if (refusal !== undefined) return;
        try {
          passage ??= await open(part.startSample);
          this.#hear(run, passage, passage.recognizer.write(part.audio));
        } catch (failure) {
          if (!mayBeNoise(failure)) throw failure;
          refusal = failure;
        }
        return;
      }
      if (begun === undefined) return;
      const heard = { startSample: begun, endSample: part.endSample };
      const [ended, failed] = [passage, refusal];
      passage = begun = refusal = undefined;
      let text: string;
      try {
        if (!ended || failed !== undefined) throw failed;
        text = await this.#finish(ended);
      } catch (failure) {
        ended?.end.abort();
        if (!mayBeNoise(failure)) throw failure;
        return doubt({ ...heard, failure });
      }
      await settleDoubts();
      this.#store(run, caller, heard, text);
      taken = heard;
      isStuck = false;
    };
    const takeAll = async (parts: readonly SpeechPart[]) => {
      for (const part of parts) await take(part);
    };

    try {
      while (!signal.aborted) {
        run.more = Promise.withResolvers();
        meeting = getMeeting(plane, caller, id);
        const { samples } = soundOf(plane, meeting);
        if (position < samples) {
          const audio = await sound.read(position, STEP_SAMPLES);
          position += audio.length / 2;
          await takeAll(segmenter.push(audio));
          if (
            !segmenter.isSpeaking &&
            doubts.length === 0 &&
            position - getMeeting(plane, caller, id).transcribedSamples > SILENCE_SAMPLES
          )
            updateMeeting(plane, caller, id, { transcribedSamples: position });
          continue;
        }
        if (meeting.captureState === "STOPPED") {
          await takeAll(segmenter.end());
          await checkDoubts();
          updateMeeting(plane, caller, id, { transcribedSamples: samples, transcriptFailure: null });
          return true;
        }
        const quiet = delay(QUIET_MS, "quiet" as const, { signal, ref: false }).catch(() => undefined);
        const event = await Promise.race([run.more.promise, segmenter.isSpeaking ? quiet : run.more.promise]);
        if (event === "quiet") await takeAll(segmenter.end());
      }
      throw new Error("MEETING_TRANSCRIPT_STOPPED");
    } finally {
      passage?.end.abort();
      delete run.partial;
    }
  }

  async #open(
    caller: WorkspaceCaller,
    offering: SpeechOffering,
    startSample: number,
    signal: AbortSignal,
  ): Promise<Passage> {
    const count = beginMediaCall(this.#plane, caller, offering);
    const end = new AbortController();
    const upstream = speechUpstreamOf(this.#plane, offering, caller.locale);
    const recognizer = await openRecognizer(
      upstream,
      MEETING_SAMPLE_RATE,
      AbortSignal.any([signal, end.signal]),
    );
    return { startSample, recognizer, count, end };
  }

  #lastPartialAt = new WeakMap<Run, number>();

  #hear(run: Run, { startSample }: Passage, text: string): void {
    const heard = toLine(text);
    if (heard === "" || heard === run.partial?.text) return;
    run.partial = { startMs: toMs(startSample), text: heard };
    const now = performance.now();
    if (now - (this.#lastPartialAt.get(run) ?? -Infinity) < PARTIAL_INTERVAL_MS) return;
    this.#lastPartialAt.set(run, now);
    announceMeeting(this.#plane, run.meeting, "transcript.changed");
  }

  async #finish({ recognizer, count, end }: Passage): Promise<string> {
    const limit = setTimeout(() => end.abort(), MAX_ANSWER_MS);
    const text = toLine(await recognizer.finish().finally(() => clearTimeout(limit)));
    end.abort();
    count();
    return text;
  }

  /** Text and position are stored together, so that nothing is written twice after a crash. */
  #store(run: Run, caller: WorkspaceCaller, { startSample, endSample }: Stretch, text: string): void {
    const plane = this.#plane;
    const { id } = run.meeting;
    delete run.partial;
    plane.transaction(() => {
      const { utteranceCount, epoch } = getMeeting(plane, caller, id);
      const seq = utteranceCount + 1;
      if (text !== "") {
        const utterance: MeetingUtterance = {
          seq,
          startMs: toMs(startSample),
          endMs: toMs(endSample),
          text,
          jobId: String(epoch),
        };
        plane.sql
          .run`INSERT INTO meeting_utterances VALUES (${id}, ${seq}, ${text.toLowerCase()}, ${JSON.stringify(utterance)})`;
      }
      const heard = text !== "" && {
        utteranceCount: seq,
        previewText: text.slice(-PREVIEW_LENGTH).toWellFormed(),
      };
      const change = { transcribedSamples: endSample, transcriptFailure: null, ...heard };
      updateMeeting(plane, caller, id, change, { kind: "transcript.changed" });
    });
    run.advance();
  }
}

function lastHeard(plane: ControlPlane, meetingId: string): Stretch | undefined {
  const last = utterancesOf(plane, meetingId).at(-1);
  return last && { startSample: toSamples(last.startMs), endSample: toSamples(last.endMs) };
}

function chooseOffering(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  isBehind: boolean,
): SpeechOffering | undefined {
  const usable = listSpeechOfferings(plane, caller).filter((each) => mayUse(each, caller));
  return (isBehind ? usable.find(({ mode }) => mode === "BATCH") : undefined) ?? usable[0];
}
