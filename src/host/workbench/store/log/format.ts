import { isCount, isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { sha256Bytes } from "../../../files/digests.ts";

/**
 * The lines of a conversation's log. The first names the conversation; every further one is a commit,
 * which holds all of the record but the history, and of the history what changed.
 */

export const STORE_VERSION = 1;

export const LOG_CORRUPT = "WORKBENCH_SESSION_LOG_CORRUPT";
const LOG_UNSUPPORTED = "WORKBENCH_SESSION_LOG_UNSUPPORTED";

export interface SessionLogHeader {
  readonly type: "session";
  readonly version: typeof STORE_VERSION;
  readonly id: string;
  readonly workspaceId: string;
  readonly createdAt: number;
}

export type SessionMetadata = Omit<StoredWorkbenchSession, "history" | "outputs">;

/** An entry that is new, or other than before, at its place in the history. */
export interface HistoryChange {
  readonly index: number;
  readonly entry: StructuredHistoryEntry;
}

export interface SessionLogCommit {
  readonly type: "commit";
  readonly version: typeof STORE_VERSION;
  /** Counts the log's commits, from 1. */
  readonly revision: number;
  readonly metadata: SessionMetadata;
  readonly historyLength: number;
  readonly historyChanges: readonly HistoryChange[];
  readonly outputsChanged: boolean;
  /** Only when they changed; null when the conversation has none any more. */
  readonly outputs?: WorkbenchOutputSnapshot | null;
}

const CHECKSUM = /^[0-9a-f]{64}$/;
/** Where the payload begins in every line that was written here. */
const PAYLOAD_START = `{"checksum":"${"0".repeat(64)}","payload":`.length;

export function encodeEnvelope(payload: SessionLogHeader | SessionLogCommit): Buffer {
  const text = JSON.stringify(payload);
  return Buffer.from(`{"checksum":"${sha256Bytes(text)}","payload":${text}}\n`);
}

/** A line without its line feed. */
export function decodeEnvelope(line: Buffer): unknown {
  const envelope: unknown = JSON.parse(line.toString());
  if (!isRecord(envelope)) throw new Error(LOG_CORRUPT);
  const { checksum, payload } = envelope;
  const isSound =
    typeof checksum === "string" &&
    CHECKSUM.test(checksum) &&
    typeof payload === "object" &&
    payload !== null &&
    (sha256Bytes(line.subarray(PAYLOAD_START, -1)) === checksum ||
      sha256Bytes(JSON.stringify(payload)) === checksum);
  if (!isSound) throw new Error(LOG_CORRUPT);
  return payload;
}

export function parseHeader(payload: unknown, sessionId: string): SessionLogHeader {
  const isHeader =
    isRecord(payload) &&
    payload.type === "session" &&
    payload.version === STORE_VERSION &&
    payload.id === sessionId &&
    typeof payload.workspaceId === "string" &&
    Number.isSafeInteger(payload.createdAt);
  if (!isHeader) throw new Error(LOG_UNSUPPORTED);
  return payload as unknown as SessionLogHeader;
}

export const isCommit = (payload: unknown): payload is ValueRecord =>
  isRecord(payload) && payload.type === "commit";

/** Its entries are only as sound as the line's checksum says. */
export function parseCommit(payload: unknown, revision: unknown): SessionLogCommit {
  const isSound =
    isCommit(payload) &&
    payload.version === STORE_VERSION &&
    payload.revision === revision &&
    isRecord(payload.metadata) &&
    isCount(payload.historyLength) &&
    Array.isArray(payload.historyChanges) &&
    typeof payload.outputsChanged === "boolean";
  if (!isSound) throw new Error(LOG_CORRUPT);
  return payload as unknown as SessionLogCommit;
}
