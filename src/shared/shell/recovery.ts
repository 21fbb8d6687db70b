import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { assertExactKeys, readField, readRecord, readString, refusePayload } from "../ipc/payload.ts";

/** What a page was showing, kept by it so that it can go on there after a failure. */
export interface RecoverySnapshot {
  readonly workspaceId: string;
  readonly route: string;
  readonly state: ValueRecord;
  /** Milliseconds since the epoch. */
  readonly capturedAt: number;
}

export interface RestoredPage {
  readonly kind: "restored";
  readonly workspaceId: string;
  readonly route: string;
  readonly state: ValueRecord;
}

export function readRecoverySnapshot(payload: unknown): RecoverySnapshot {
  assertExactKeys(readRecord(payload), ["workspaceId", "route", "state", "capturedAt"]);
  const capturedAt = readField(payload, "capturedAt");
  return {
    workspaceId: readString(payload, "workspaceId"),
    route: readString(payload, "route"),
    state: readRecord(readField(payload, "state")),
    capturedAt: typeof capturedAt === "number" ? capturedAt : refusePayload(),
  };
}
