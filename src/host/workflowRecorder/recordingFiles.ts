import { lstat, mkdir, readFile, rm, stat, truncate, writeFile } from "node:fs/promises";
import path from "node:path";
import { isWorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import {
  MAX_RECORDER_VIDEO_BYTES,
  WORKFLOW_RECORDER_STATES,
  type WorkflowRecorderFrame,
  type WorkflowRecorderSession,
} from "@corvane/client-sdk/workflowRecorder/recording.ts";
import {
  absentOr,
  hasMembers,
  isBoolean,
  isCount,
  isOneOf,
  isString,
  isTextList,
  isUuid,
  parseJson,
} from "@corvane/client-sdk/validation/values.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { parseStoredEvents } from "../../main/workflowRecorder/events.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { sha256, sha256Bytes } from "../files/digests.ts";
import { hasCode, temporaryName } from "../files/durable.ts";
import { readTextIfPresent } from "../files/readText.ts";

/** The record as it is on disk: whose recording it is stands there too. */
export interface StoredRecording extends WorkflowRecorderSession {
  /** Missing in recordings that belong to the whole workspace. */
  readonly ownerKey?: string;
  /** Folders with what its analyses were given. They outlive a conversation that the user deletes. */
  readonly analysisCopies?: readonly string[];
}

export type RecordingOwner = Pick<StoredRecording, "workspaceId" | "ownerKey" | "analysisCopies">;

const isNumber = (value: unknown) => typeof value === "number";
const recordFields = {
  schemaVersion: (value: unknown) => value === 1,
  id: isUuid,
  workspaceId: isString,
  title: isString,
  objective: isString,
  notes: isString,
  transcript: isString,
  createdAt: isString,
  updatedAt: isString,
  startedAt: isString,
  microphoneEnabled: isBoolean,
  speechRecognitionEnabled: isBoolean,
  durationMs: isNumber,
  videoBytes: isNumber,
  frameCount: isNumber,
  eventCount: isNumber,
  chunkCount: isCount,
  frames: Array.isArray,
  state: (value: unknown) => isOneOf(value, WORKFLOW_RECORDER_STATES),
  analysisWorkbenchSessionIds: absentOr(isTextList),
  analysis: absentOr(isWorkflowRecorderAnalysis),
  ownerKey: absentOr(isString),
  analysisCopies: absentOr(isTextList),
};

const isStoredSession = (value: unknown): value is StoredRecording => hasMembers(value, recordFields);

const unlessMissing = (failure: unknown) => {
  if (!hasCode(failure, "ENOENT")) throw failure;
};

/**
 * The folder of one recording. What is written counts only once the record names it, so whatever a failed
 * write or a dead host left behind is cut off or written over.
 */
export class RecordingFiles {
  readonly directory: string;
  readonly #record: string;
  readonly #video: string;
  readonly #events: string;

  constructor(directory: string) {
    this.directory = directory;
    this.#record = path.join(directory, "session.json");
    this.#video = path.join(directory, "recording.webm");
    this.#events = path.join(directory, "events.jsonl");
  }

  async create(recording: StoredRecording): Promise<void> {
    try {
      await mkdir(path.join(this.directory, "frames"), { recursive: true, mode: 0o700 });
      await this.write(recording);
    } catch (failure) {
      await this.remove().catch(() => undefined);
      throw failure;
    }
  }

  remove(): Promise<void> {
    return rm(this.directory, { recursive: true, maxRetries: 3 });
  }

  async read(): Promise<StoredRecording> {
    const recording: unknown = JSON.parse(await readFile(this.#record, "utf8"));
    if (!isStoredSession(recording) || recording.id !== path.basename(this.directory))
      throw new Error("WORKFLOW_RECORDER_SESSION_INVALID");
    return recording;
  }

  /** Also of a record that is damaged elsewhere, or from a later release; undefined when it names none. */
  async readOwner(): Promise<RecordingOwner | undefined> {
    const record = parseJson((await readTextIfPresent(this.#record)) ?? "");
    const { workspaceId, ownerKey, analysisCopies } = recordFields;
    return hasMembers(record, { workspaceId, ownerKey, analysisCopies })
      ? (record as unknown as RecordingOwner)
      : undefined;
  }

  write(recording: StoredRecording): Promise<void> {
    return writeFileAtomically(this.#record, recordText(recording));
  }

  /** For each second of a recording: lost with the power, but not with the host. */
  async writeQuickly(recording: StoredRecording): Promise<void> {
    const temporary = temporaryName(this.#record);
    try {
      await writeFile(temporary, recordText(recording), { mode: 0o600, flag: "wx" });
      await moveWhenFree(temporary, this.#record);
    } catch (failure) {
      await rm(temporary, { force: true });
      throw failure;
    }
  }

  appendVideo(bytes: Uint8Array): Promise<void> {
    return writeFile(this.#video, bytes, { mode: 0o600, flag: "a" });
  }

  appendEvent(event: object): Promise<void> {
    return writeFile(this.#events, `${JSON.stringify(event)}\n`, { mode: 0o600, flag: "a" });
  }

  async writeFrame(sequence: number, timestampMs: number, bytes: Uint8Array): Promise<WorkflowRecorderFrame> {
    const name = `frames/${String(sequence).padStart(4, "0")}.jpg`;
    // Not exclusively: a failed attempt may have left a file that no record names.
    await writeFile(path.join(this.directory, name), bytes, { mode: 0o600 });
    return { sequence, timestampMs, path: name, sha256: sha256Bytes(bytes), size: bytes.byteLength };
  }

  /** Removes what the record doesn't count from the ends of the video and the events. */
  async cutBack({ videoBytes, eventCount }: WorkflowRecorderSession): Promise<void> {
    const video = await stat(this.#video).catch(unlessMissing);
    if (video && video.size > videoBytes) await truncate(this.#video, videoBytes);

    const events = await readFile(this.#events).catch(unlessMissing);
    if (!events) return;
    let end = 0;
    for (let count = 0; count < eventCount; count += 1) {
      const lineEnd = events.indexOf(10, end);
      if (lineEnd < 0) return;
      end = lineEnd + 1;
    }
    if (end < events.length) await truncate(this.#events, end);
  }

  async hashVideo(): Promise<string> {
    const status = await lstat(this.#video);
    if (!status.isFile() || status.size > MAX_RECORDER_VIDEO_BYTES)
      throw new Error("WORKFLOW_RECORDER_VIDEO_INVALID");
    return sha256(this.#video);
  }

  async readEvents() {
    return parseStoredEvents((await readTextIfPresent(this.#events)) ?? "");
  }

  async readFrame({ path: name, sha256: digest, size }: WorkflowRecorderFrame): Promise<Uint8Array> {
    if (!isString(name) || !/^frames\/\d{4}\.jpg$/.test(name))
      throw new Error("WORKFLOW_RECORDER_PATH_INVALID");
    const bytes = await readFile(path.join(this.directory, name));
    if (bytes.byteLength !== size || sha256Bytes(bytes) !== digest)
      throw new Error("WORKFLOW_RECORDER_FRAME_HASH_MISMATCH");
    return bytes;
  }
}

const recordText = (recording: StoredRecording) => `${JSON.stringify(recording, null, 2)}\n`;
