/*
 * Keeps workflow recordings in one folder each and moves them from capture through "processing",
 * "ready", "analyzing" and "review" to "published", with "failed" for those that were cut short.
 * Calls that change a stored recording find out the owner, wait their turn in a queue for that id,
 * check owner and state against the current record, and then write. Data goes to its file first
 * and counts only once the new record is stored, so leftovers of a failed write can be cut off by
 * comparing with the record. While a recording is captured, its record is also held in memory and
 * preferred to the one on disk. A separate set of ids protects captures and running analyses from
 * being reclaimed or listed as interrupted.
 */
import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import {
  ownerScope,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  isWorkflowRecorderAnalysis,
  type WorkflowRecorderAnalysis,
} from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import {
  MAX_RECORDER_FRAME_COUNT,
  type WorkflowRecorderEvent,
} from "@corvane/client-sdk/workflowRecorder/events.ts";
import {
  MAX_RECORDER_CHUNK_BYTES,
  MAX_RECORDER_FRAME_BYTES,
  MAX_RECORDER_VIDEO_BYTES,
  RECORDER_CHUNK_MS,
  RECORDING_INTERRUPTED,
  type WorkflowRecorderAnalysisEvidence,
  type WorkflowRecorderSession,
  type WorkflowRecorderStart,
  type WorkflowRecorderState,
} from "@corvane/client-sdk/workflowRecorder/recording.ts";
import { redactSensitiveText } from "@corvane/client-sdk/workflowRecorder/redaction.ts";
import { isCount, isIdentifier, isUuid } from "@corvane/client-sdk/validation/values.ts";
import { checkedEvent, EVENT_INVALID } from "../../main/workflowRecorder/events.ts";
import { buildTimeline, selectAnalysisFrames } from "../../main/workflowRecorder/evidence.ts";
import type { WorkflowRecorderPort } from "../../main/workflowRecorder/requests.ts";
import { boundedText, requiredText } from "../../main/workflowRecorder/texts.ts";
import { createKeyedQueue } from "../../shared/async/keyedQueue.ts";
import { removeAnalysisCopies } from "./analysisCopies.ts";
import { RecordingFiles, type RecordingOwner, type StoredRecording } from "./recordingFiles.ts";
import { reclaimRecorderStorageCapacity, recordingIds, type AvailableBytes } from "./storageReclaim.ts";

const MAX_FRAME_TOTAL_BYTES = 50 * 1024 * 1024;
const MAX_EVENT_COUNT = 2000;
const MAX_TITLE_CHARS = 200;
const MAX_OBJECTIVE_CHARS = 4000;
const MAX_NOTES_CHARS = 20_000;
const MAX_TRANSCRIPT_CHARS = 100_000;
const MAX_RAW_RESPONSE_CHARS = 200_000;
const MAX_DURATION_MS = 86_400_000;
const MAX_LISTED = 100;
/**
 * Limits how many records `list` reads at the same time.
 */
const READ_AT_ONCE = 32;
const MAX_ANALYSIS_FRAMES = 8;
const MAX_ANALYSIS_FRAME_TOTAL_BYTES = 8 * 1024 * 1024;

const CAPTURING: readonly WorkflowRecorderState[] = ["recording", "paused"];
/**
 * States that only a running application can lead out of. Found on disk without an entry in
 * `#active`, they mean that the recording was interrupted.
 */
const IN_FLIGHT: readonly WorkflowRecorderState[] = ["recording", "paused", "processing", "analyzing"];
/**
 * "failed" belongs here because an interrupted recording keeps what it has stored. A failed
 * analysis goes back to "ready" instead.
 */
const ANALYZABLE: readonly WorkflowRecorderState[] = ["ready", "review", "failed"];

const now = () => new Date().toISOString();
const invalid = (code: string) => new Error(code);

function checkId(value: string, code: string): void {
  if (!isUuid(value)) throw invalid(code);
}

/**
 * Checks the type at run time as well, and refuses an empty array: a chunk or frame without bytes
 * would be counted but hold nothing.
 */
function checkBytes(bytes: unknown, max: number, code: string): void {
  const fits = bytes instanceof Uint8Array && bytes.byteLength >= 1 && bytes.byteLength <= max;
  if (!fits) throw invalid(code);
}

/** The garbage collector would let a minute of video pile up first. */
function release({ buffer, byteLength }: Uint8Array): void {
  // What is part of something larger has other users.
  if (buffer instanceof ArrayBuffer && buffer.byteLength === byteLength) buffer.transfer(0);
}

const titleOf = (value: unknown) => requiredText(value, MAX_TITLE_CHARS, "WORKFLOW_RECORDER_TITLE_INVALID");
const objectiveOf = (value: unknown) =>
  boundedText(value, MAX_OBJECTIVE_CHARS, "WORKFLOW_RECORDER_OBJECTIVE_INVALID");
/**
 * The length is checked on the text as it came in, before anything in it is hidden.
 */
const notesOf = (value: unknown) =>
  redactSensitiveText(boundedText(value, MAX_NOTES_CHARS, "WORKFLOW_RECORDER_NOTES_INVALID"));
const transcriptOf = (value: unknown) =>
  redactSensitiveText(boundedText(value, MAX_TRANSCRIPT_CHARS, "WORKFLOW_RECORDER_TRANSCRIPT_INVALID"));
const rawResponseOf = (value: unknown) =>
  redactSensitiveText(boundedText(value, MAX_RAW_RESPONSE_CHARS, "WORKFLOW_RECORDER_ANALYSIS_INVALID"));

/** A recording that this run of the application captures. */
interface Capture {
  /**
   * The record as last stored. It is replaced only after a write has succeeded, so it never runs
   * ahead of the disk.
   */
  recording: StoredRecording;
  /** The end of a file may hold what a failed write left there. */
  torn: boolean;
}

type Change = Partial<StoredRecording>;

export interface WorkflowRecorderOptions {
  /** Names the signed-in member of a workspace; fails when nobody of that workspace is signed in. */
  readonly ownerKey?: (workspaceId: string) => Promise<string | undefined>;
  readonly availableBytes?: AvailableBytes;
  /** Deletes the conversation that has analysed a recording, with the pictures and the transcript that it was given. */
  readonly deleteAnalysis?: (workbenchSessionId: string) => Promise<void>;
  /** The folders in which these lie. */
  readonly copiesFor?: (workspaceId: string, workbenchSessionId: string) => Promise<readonly string[]>;
}

/**
 * The workflow recordings on this computer. Pages name them by id only; every path is made here. A recording
 * belongs to the member who made it, and nobody else sees it.
 */
export class DesktopWorkflowRecorderService implements WorkflowRecorderPort {
  readonly #root: string;
  readonly #options: WorkflowRecorderOptions;
  /**
   * Runs the work on one recording in order, while different recordings don't wait for each other.
   * Work inside it must not queue for the same id again, or it would wait for itself.
   */
  readonly #serial = createKeyedQueue();
  /** Neither reclaimed nor taken for interrupted. */
  readonly #active = new Set<string>();
  /**
   * Holds an id from `start` until the recording is stopped, discarded, forgotten or abandoned. An
   * analysis is entered in `#active` only, which is why abandoning captures leaves it alone.
   */
  readonly #captures = new Map<string, Capture>();

  constructor(root: string, options: WorkflowRecorderOptions = {}) {
    this.#root = root;
    this.#options = options;
  }

  /**
   * Also true while paused, and while `stop` is still hashing the video.
   */
  get isCapturing(): boolean {
    return this.#captures.size > 0;
  }

  async list(workspaceId: string): Promise<readonly WorkflowRecorderSession[]> {
    const ownerKey = await this.#owner(workspaceId);
    await mkdir(this.#root, { recursive: true, mode: 0o700 });
    const listed: (StoredRecording | undefined)[] = [];
    const ids = await recordingIds(this.#root);
    // One damaged recording must not hide the others.
    const read = (id: string) => this.#readSettled(id, workspaceId, ownerKey).catch(() => undefined);
    // Takes up to 32 ids at a time from the end until none are left: 70 ids are read as 32, 32 and
    // 6. The order doesn't matter, as the result is sorted below.
    while (ids.length > 0) listed.push(...(await Promise.all(ids.splice(-READ_AT_ONCE).map(read))));
    // `updatedAt` is an ISO time in UTC, so comparing the text compares the time. Sorting comes
    // before cutting, which keeps the 100 latest.
    return listed
      .filter((each) => each !== undefined)
      .toSorted((one, other) => (one.updatedAt < other.updatedAt ? 1 : -1))
      .slice(0, MAX_LISTED);
  }

  async start(workspaceId: string, input: WorkflowRecorderStart): Promise<WorkflowRecorderSession> {
    const ownerKey = await this.#owner(workspaceId);
    await mkdir(this.#root, { recursive: true, mode: 0o700 });
    // Comes before the new recording exists, and gets `#active` so that captures and running
    // analyses are left out when room is made.
    await reclaimRecorderStorageCapacity(this.#root, this.#active, this.#options.availableBytes);
    const time = now();
    const recording: StoredRecording = {
      schemaVersion: 1,
      id: randomUUID(),
      workspaceId,
      title: titleOf(input.title),
      objective: objectiveOf(input.objective),
      notes: "",
      state: "recording",
      microphoneEnabled: input.microphoneEnabled === true,
      speechRecognitionEnabled: input.speechRecognitionEnabled === true,
      createdAt: time,
      updatedAt: time,
      startedAt: time,
      durationMs: 0,
      chunkCount: 0,
      videoBytes: 0,
      frameCount: 0,
      eventCount: 0,
      transcript: "",
      frames: [],
      ...(ownerKey !== undefined && { ownerKey }),
    };
    // Entered before anything is on disk. Otherwise a `list` or another `start` at the same moment
    // could find the new folder and take it for interrupted or free to remove.
    this.#active.add(recording.id);
    this.#captures.set(recording.id, { recording, torn: false });
    try {
      await this.#files(recording.id).create(recording);
    } catch (failure) {
      // Without this, a recording that was never created would keep `isCapturing` true.
      this.#release(recording.id);
      throw failure;
    }
    return recording;
  }

  /** The page that records is gone. What it has stored is then listed as interrupted. */
  abandonCaptures(): void {
    // Removing entries while going through the keys of a Map is allowed; the remaining ones are
    // still visited. Nothing is written here: the next `list` finds the state "recording" without
    // an active entry and settles it.
    for (const id of this.#captures.keys()) this.#release(id);
  }

  /** Takes the bytes over: once they are stored, the caller has them no more. */
  async appendChunk(workspaceId: string, id: string, sequence: number, bytes: Uint8Array) {
    if (!isCount(sequence)) throw invalid("WORKFLOW_RECORDER_SEQUENCE_INVALID");
    checkBytes(bytes, MAX_RECORDER_CHUNK_BYTES, "WORKFLOW_RECORDER_CHUNK_INVALID");
    const stored = await this.#append(workspaceId, id, async (files, { chunkCount, videoBytes }) => {
      // Chunks are counted from 0, so with two stored only number 2 is accepted. A repeated or
      // skipped chunk would make the video unreadable or longer than it was.
      if (sequence !== chunkCount) throw invalid("WORKFLOW_RECORDER_CHUNK_SEQUENCE_INVALID");
      const total = videoBytes + bytes.byteLength;
      if (total > MAX_RECORDER_VIDEO_BYTES) throw invalid("WORKFLOW_RECORDER_VIDEO_LIMIT");
      return async () => {
        await files.appendVideo(bytes);
        return { chunkCount: chunkCount + 1, videoBytes: total };
      };
    });
    // Only after success: when storing fails, the caller still has the bytes and can send the same
    // chunk again.
    release(bytes);
    return stored;
  }

  async appendFrame(
    workspaceId: string,
    id: string,
    sequence: number,
    timestampMs: number,
    bytes: Uint8Array,
  ) {
    const code = "WORKFLOW_RECORDER_FRAME_INVALID";
    const isValid =
      Number.isSafeInteger(sequence) &&
      sequence >= 1 &&
      sequence <= MAX_RECORDER_FRAME_COUNT &&
      Number.isFinite(timestampMs) &&
      timestampMs >= 0;
    if (!isValid) throw invalid(code);
    checkBytes(bytes, MAX_RECORDER_FRAME_BYTES, code);
    return this.#append(workspaceId, id, async (files, { frameCount, frames }) => {
      // Frames are counted from 1, unlike chunks: with none stored, the first has to be number 1.
      if (frameCount >= MAX_RECORDER_FRAME_COUNT || sequence !== frameCount + 1)
        throw invalid("WORKFLOW_RECORDER_FRAME_SEQUENCE_INVALID");
      // The sum starts with the new frame, so the limit is checked as if it were already stored.
      // With 52,428,800 bytes stored, one more byte is refused.
      const total = frames.reduce((sum, { size }) => sum + size, bytes.byteLength);
      if (total > MAX_FRAME_TOTAL_BYTES) throw invalid("WORKFLOW_RECORDER_FRAME_LIMIT");
      // Makes a new array instead of adding to the old one. The record in memory must stay as it
      // is in case the new one can't be stored.
      return async () => ({
        frameCount: frameCount + 1,
        frames: [...frames, await files.writeFrame(sequence, Math.round(timestampMs), bytes)],
      });
    });
  }

  async appendEvent(workspaceId: string, id: string, input: WorkflowRecorderEvent) {
    const event = checkedEvent(input);
    return this.#append(workspaceId, id, async (files, { eventCount, frameCount }) => {
      if (eventCount >= MAX_EVENT_COUNT) throw invalid("WORKFLOW_RECORDER_EVENT_LIMIT");
      // A frame has to be stored before the event that names it. An event without a frame counts
      // as 0 here and passes.
      if ((event.frameSequence ?? 0) > frameCount) throw invalid(EVENT_INVALID);
      return async () => {
        await files.appendEvent({ sequence: eventCount + 1, ...event });
        return { eventCount: eventCount + 1 };
      };
    });
  }

  async pause(workspaceId: string, id: string) {
    // Changes only the state. Chunks, frames and events are still taken while paused, and a second
    // call is refused.
    return this.#mutate(workspaceId, id, ["recording"], () => ({ state: "paused" }));
  }

  async resume(workspaceId: string, id: string) {
    return this.#mutate(workspaceId, id, ["paused"], () => ({ state: "recording" }));
  }

  async stop(workspaceId: string, id: string, durationMs: number, transcript: string) {
    // Written as a negation so that NaN is refused too: both comparisons are false for it.
    if (!(durationMs >= 0 && durationMs <= MAX_DURATION_MS))
      throw invalid("WORKFLOW_RECORDER_DURATION_INVALID");
    const owner = await this.#ownerOf(workspaceId, id);
    return this.#serial(id, async () => {
      const recording = await this.#require(workspaceId, owner, id, CAPTURING);
      const stoppedAt = now();
      // A transcript that is refused fails here, before anything is stored or released, so the
      // recording is still being captured and can be stopped again.
      const stopped: Change = {
        state: "processing",
        transcript: transcriptOf(transcript),
        durationMs: Math.round(durationMs),
        stoppedAt,
        updatedAt: stoppedAt,
      };
      // The page's duration and transcript are stored before the video is hashed. If the
      // application ends in between, the recording is later listed as failed but keeps both.
      const processing = await this.#store(recording, stopped, true);
      try {
        const files = this.#files(id);
        // Also cuts when there is no capture in memory, since then nobody knows whether the last
        // write was complete. It has to happen before hashing, or the digest would cover bytes
        // that don't count.
        if (this.#captures.get(id)?.torn !== false) await files.cutBack(processing);
        // Without video this is `false`, and spreading that adds no member, so the record has no
        // digest.
        const digest = processing.videoBytes > 0 && { videoSha256: await files.hashVideo() };
        return await this.#store(processing, { state: "ready", ...digest, updatedAt: now() });
      } finally {
        // Also after a failure: the stored state is then "processing", and without the release no
        // `list` could settle it as interrupted.
        this.#release(id);
      }
    });
  }

  async updateDetails(
    workspaceId: string,
    id: string,
    title: string,
    objective: string,
    notes: string,
    transcript: string,
  ) {
    // A published recording can still be edited and stays published. During an analysis it can't,
    // so the texts don't change under it.
    return this.#mutate(workspaceId, id, [...ANALYZABLE, "published"], () => ({
      title: titleOf(title),
      objective: objectiveOf(objective),
      notes: notesOf(notes),
      transcript: transcriptOf(transcript),
    }));
  }

  async prepareAnalysis(
    workspaceId: string,
    id: string,
    includeFrames: boolean,
  ): Promise<WorkflowRecorderAnalysisEvidence> {
    // Only reads, so it can be repeated; the state moves on with `beginAnalysis`.
    const owner = await this.#ownerOf(workspaceId, id);
    const session = await this.#require(workspaceId, owner, id, ANALYZABLE);
    const files = this.#files(id);
    const events = await files.readEvents();
    const timeline = {
      name: "recording-timeline.md",
      mediaType: "text/markdown",
      bytes: new TextEncoder().encode(buildTimeline(session, events)),
    };
    const pictures = [];
    const selected = includeFrames
      ? selectAnalysisFrames(session.frames, events, MAX_ANALYSIS_FRAMES, MAX_ANALYSIS_FRAME_TOTAL_BYTES)
      : [];
    for (const frame of selected) {
      // Frame 7 becomes recording-frame-0007.jpg; the zeros keep the names in the order of the
      // frames.
      const name = `recording-frame-${String(frame.sequence).padStart(4, "0")}.jpg`;
      // A frame that no longer matches its recorded digest makes the whole call fail instead of
      // being left out.
      pictures.push({ name, mediaType: "image/jpeg", bytes: await files.readFrame(frame) });
    }
    return { session, events, files: [timeline, ...pictures] };
  }

  async beginAnalysis(workspaceId: string, id: string, workbenchSessionId: string) {
    if (!isIdentifier(workbenchSessionId)) throw invalid("WORKFLOW_RECORDER_WORKBENCH_SESSION_INVALID");
    const copies = (await this.#options.copiesFor?.(workspaceId, workbenchSessionId)) ?? [];
    // Adds to the conversations and copies of earlier attempts, since `discard` has to find them
    // all: after "run-1", beginning "run-2" stores both, and the Set drops repeated ones. The old
    // failure is cleared. The id becomes active only once the record is stored, and from then on
    // `list` doesn't take the analysis for interrupted.
    return this.#mutate(
      workspaceId,
      id,
      ANALYZABLE,
      (recording) => ({
        failureCode: undefined,
        state: "analyzing",
        analysisWorkbenchSessionId: workbenchSessionId,
        analysisWorkbenchSessionIds: [...new Set([...analysesOf(recording), workbenchSessionId])],
        analysisCopies: [...new Set([...(recording.analysisCopies ?? []), ...copies])],
      }),
      () => this.#active.add(id),
    );
  }

  async saveAnalysis(
    workspaceId: string,
    id: string,
    analysis: WorkflowRecorderAnalysis,
    rawResponse: string,
  ) {
    if (!isWorkflowRecorderAnalysis(analysis)) throw invalid("WORKFLOW_RECORDER_ANALYSIS_INVALID");
    const analysisRawResponse = rawResponseOf(rawResponse);
    // "review" is accepted as well, so an analysis can be saved again after changes. The release
    // ends the protection that `beginAnalysis` gave.
    return this.#mutate(
      workspaceId,
      id,
      ["analyzing", "review"],
      () => ({ failureCode: undefined, state: "review", analysis, analysisRawResponse }),
      () => this.#release(id),
    );
  }

  async failAnalysis(workspaceId: string, id: string, code: string, rawResponse = "") {
    // A code has to be 3 to 100 capitals, digits or underscores: "TIMEOUT" is kept, "timeout"
    // becomes the general code.
    const failureCode = /^[A-Z0-9_]{3,100}$/.test(code) ? code : "WORKFLOW_RECORDER_ANALYSIS_FAILED";
    return this.#mutate(
      workspaceId,
      id,
      ["analyzing"],
      () => {
        const analysisRawResponse = rawResponseOf(rawResponse);
        // Back to "ready", so another analysis can begin. An empty response adds no member, which
        // leaves one from an earlier attempt in place.
        return { state: "ready", failureCode, ...(analysisRawResponse !== "" && { analysisRawResponse }) };
      },
      () => this.#release(id),
    );
  }

  async markPublished(workspaceId: string, id: string, skillId: string) {
    checkId(skillId, "WORKFLOW_RECORDER_SKILL_ID_INVALID");
    // Publishing again is allowed and replaces the skill id.
    return this.#mutate(workspaceId, id, ["review", "published"], () => ({
      state: "published",
      publishedSkillId: skillId.toLowerCase(),
    }));
  }

  async discard(workspaceId: string, id: string): Promise<void> {
    const owner = await this.#ownerOf(workspaceId, id);
    await this.#serial(id, async () => {
      // Refused while "processing" or "analyzing". The record is what lists the conversations and
      // copies, so its folder goes last: if an earlier step fails, the recording is still there
      // and can be discarded again.
      const recording = await this.#require(workspaceId, owner, id, [
        ...CAPTURING,
        ...ANALYZABLE,
        "published",
      ]);
      // First: nothing else knows where its pictures are.
      for (const sessionId of analysesOf(recording)) await this.#options.deleteAnalysis?.(sessionId);
      await removeAnalysisCopies(recording.analysisCopies ?? []);
      await this.#files(id).remove();
      this.#release(id);
    });
  }

  /** For a deleted owner. What is still being recorded ends first. */
  async forget({
    isLastHere,
    ...owner
  }: WorkbenchOwnerScope & { readonly isLastHere: boolean }): Promise<void> {
    const ownerKey = workbenchOwnerKey(ownerScope(owner));
    // A recording that names no owner counts as theirs only when the last member here goes and the
    // workspace is the same. Until then it stays.
    const isTheirs = ({ workspaceId, ownerKey: recorded }: RecordingOwner) =>
      recorded === undefined ? isLastHere && workspaceId === owner.workspaceId : recorded === ownerKey;
    // When the folder can't be read, there is nothing to forget.
    for (const id of await recordingIds(this.#root).catch(() => [])) {
      const files = this.#files(id);
      const recording = this.#captures.get(id)?.recording ?? (await files.readOwner());
      // One that can't be read is shown to nobody, and may be theirs.
      const isLost = recording === undefined && !this.#active.has(id);
      // Passes over what others own, and also what can't be read but is active here, such as a
      // recording whose folder is just being made.
      if (!isLost && !(recording && isTheirs(recording))) continue;
      // Released before waiting in the queue, so `isCapturing` no longer counts it. A write that
      // is already queued runs first; later ones find neither a capture nor a folder and fail.
      this.#release(id);
      await this.#serial(id, async () => {
        await removeAnalysisCopies(recording?.analysisCopies ?? []);
        await files.remove();
      });
    }
  }

  /**
   * Gives undefined when no `ownerKey` option is set. Recordings are then stored without an owner
   * and told apart by workspace only.
   */
  async #owner(workspaceId: string): Promise<string | undefined> {
    checkId(workspaceId, "WORKFLOW_RECORDER_WORKSPACE_INVALID");
    return this.#options.ownerKey?.(workspaceId);
  }

  #ownerOf(workspaceId: string, id: string): Promise<string | undefined> {
    const owner = this.#owner(workspaceId);
    checkId(id, "WORKFLOW_RECORDER_SESSION_ID_INVALID");
    return owner;
  }

  /**
   * Each path to a recording is made here. The id must be a UUID and the folder must lie directly
   * in the root, which itself has to be an absolute path: with a relative one, the comparison
   * fails for each id.
   */
  #files(id: string): RecordingFiles {
    const directory = path.join(this.#root, id);
    if (!isUuid(id) || path.dirname(directory) !== path.resolve(this.#root))
      throw invalid("WORKFLOW_RECORDER_PATH_INVALID");
    return new RecordingFiles(directory);
  }

  #release(id: string): void {
    this.#active.delete(id);
    this.#captures.delete(id);
  }

  async #require(
    workspaceId: string,
    ownerKey: string | undefined,
    id: string,
    states: readonly WorkflowRecorderState[],
  ): Promise<StoredRecording> {
    // The capture comes first, because it spares reading the record again for each chunk. The
    // owner is checked before the state, so another member learns nothing about how far the
    // recording is.
    const recording = this.#captures.get(id)?.recording ?? (await this.#files(id).read());
    if (!belongsTo(recording, workspaceId, ownerKey)) throw invalid("WORKFLOW_RECORDER_WORKSPACE_DENIED");
    if (!states.includes(recording.state)) throw invalid("WORKFLOW_RECORDER_STATE_INVALID");
    return recording;
  }

  /** Members without a value are removed. */
  async #store(recording: StoredRecording, change: Change, quickly = false): Promise<StoredRecording> {
    const changed = merge(recording, change);
    const files = this.#files(recording.id);
    await (quickly ? files.writeQuickly(changed) : files.write(changed));
    // Looked up after the write, as the capture may have been released meanwhile. If the write
    // fails, memory keeps the old record, and the same sequence number is accepted again.
    const capture = this.#captures.get(recording.id);
    if (capture) capture.recording = changed;
    return changed;
  }

  async #mutate(
    workspaceId: string,
    id: string,
    states: readonly WorkflowRecorderState[],
    change: (recording: StoredRecording) => Change,
    done: () => unknown = () => undefined,
  ): Promise<WorkflowRecorderSession> {
    const owner = await this.#ownerOf(workspaceId, id);
    // The state is checked inside the queue, so it is the one that earlier calls left: of two
    // pauses sent together, the second sees "paused" and is refused. If `change` throws, nothing
    // is stored, and `done` runs only after the record is written.
    return this.#serial(id, async () => {
      const recording = await this.#require(workspaceId, owner, id, states);
      const changed = await this.#store(recording, { ...change(recording), updatedAt: now() });
      done();
      return changed;
    });
  }

  /** `prepare` checks against the record and returns what writes. Only the new record makes that count. */
  async #append(
    workspaceId: string,
    id: string,
    prepare: (files: RecordingFiles, recording: StoredRecording) => Promise<() => Promise<Change>>,
  ): Promise<WorkflowRecorderSession> {
    const owner = await this.#ownerOf(workspaceId, id);
    return this.#serial(id, async () => {
      const recording = await this.#require(workspaceId, owner, id, CAPTURING);
      const files = this.#files(id);
      // A refusal ends here, before any file is touched.
      const write = await prepare(files, recording);
      const capture = this.#captures.get(id);
      if (capture?.torn !== false) await files.cutBack(recording);
      // Set before writing and cleared only after the record is stored, so a failure in either
      // step leaves it true. Example: chunk 1 reaches the file but the record doesn't follow. The
      // count is still 1, and the next attempt with chunk 1 first cuts the surplus bytes off.
      if (capture) capture.torn = true;
      const changed = await this.#store(recording, { ...(await write()), updatedAt: now() }, true);
      if (capture) capture.torn = false;
      return changed;
    });
  }

  /** A recording as the list shows it: nothing drives one that was under way when the application ended. */
  async #readSettled(
    id: string,
    workspaceId: string,
    ownerKey: string | undefined,
  ): Promise<StoredRecording | undefined> {
    const isOurs = (each: StoredRecording) => belongsTo(each, workspaceId, ownerKey);
    const isInterrupted = ({ state }: StoredRecording) => IN_FLIGHT.includes(state) && !this.#active.has(id);
    const files = this.#files(id);
    const recording = await files.read();
    if (!isOurs(recording)) return undefined;
    if (!isInterrupted(recording)) return recording;
    // Reads and checks once more inside the queue: another `list` may have settled the recording
    // since the first look, or a call may have moved it on. Recordings that need no settling
    // return above without waiting.
    return this.#serial(id, async () => {
      const current = await files.read();
      if (!isOurs(current)) return undefined;
      if (!isInterrupted(current)) return current;
      // Only a capture needs its ending worked out. In "processing" and "analyzing" the duration
      // and transcript are already stored, and spreading `false` leaves them as they are.
      const ending = CAPTURING.includes(current.state) && (await recoverEnding(files, current));
      return this.#store(current, {
        state: "failed",
        failureCode: RECORDING_INTERRUPTED,
        ...ending,
        updatedAt: now(),
      });
    });
  }
}

/** What the page would have said at the end, as far as it is stored. */
async function recoverEnding(files: RecordingFiles, recording: WorkflowRecorderSession): Promise<Change> {
  // Comes before reading the events, because a half-written last line would otherwise be read with
  // them.
  await files.cutBack(recording);
  // Damaged events must not hide the recording.
  const events = await files.readEvents().catch(() => []);
  const times = [...recording.frames, ...events].map(({ timestampMs }) => timestampMs);
  const speech = events.filter(({ kind }) => kind === "speech").map(({ text }) => text);
  // The longest time that anything stored proves: one chunk of 1000 ms and an event at 2400 ms
  // give 2400, and without frames and events the chunks alone decide. The transcript is cut at its
  // limit rather than refused, so that a long one can't keep the recording from being settled.
  return {
    durationMs: Math.max(recording.chunkCount * RECORDER_CHUNK_MS, ...times),
    transcript: speech.join("\n").slice(0, MAX_TRANSCRIPT_CHARS),
  };
}

/**
 * A record without the list falls back to its single id, and gives an empty list when it has
 * neither.
 */
const analysesOf = (recording: StoredRecording): readonly string[] => {
  const { analysisWorkbenchSessionIds, analysisWorkbenchSessionId } = recording;
  return analysisWorkbenchSessionIds ?? [analysisWorkbenchSessionId].filter((id) => id !== undefined);
};

/**
 * The workspace must match in any case. A record that names no owner is matched by the workspace
 * alone.
 */
const belongsTo = (recording: StoredRecording, workspaceId: string, ownerKey: string | undefined): boolean =>
  recording.workspaceId === workspaceId &&
  (recording.ownerKey === undefined || recording.ownerKey === ownerKey);

/** A member that is removed and set again goes to the end. */
function merge(recording: StoredRecording, change: Change): StoredRecording {
  // Works on a copy, so the record passed in stays valid if storing fails. Clearing takes two
  // steps: `failureCode: undefined` first overwrites the old value, and the loop then removes the
  // key, so that the returned record has the same members as the stored JSON.
  const changed: Record<string, unknown> = { ...recording, ...change };
  for (const [key, value] of Object.entries(changed)) {
    if (value === undefined) delete changed[key];
  }
  return changed as unknown as StoredRecording;
}
