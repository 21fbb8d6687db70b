/*
 * Defines the host snapshot and checks an unknown value against it at run time. Type and guard
 * share the two state lists, but the optional fields are named in both and must be kept in step.
 */
import { hasOnlyKeys, isOneOf, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";

const hostStates = [
  "stopped",
  "registering",
  "starting",
  "running",
  "stopping",
  "externally-managed",
  "failed",
] as const;
const cliStates = ["ready", "missing", "unverified", "version-mismatch", "command-failed"] as const;

/** What a page learns of the local host program that works for this desktop. */
export interface DesktopManagedHostSnapshot {
  readonly state: (typeof hostStates)[number];
  readonly cliState?: (typeof cliStates)[number];
  readonly pid?: number;
  readonly message?: string;
  readonly runtimeId?: string;
  readonly deviceName?: string;
  readonly workspaceId?: string;
}

/**
 * The keys also tell the guard which fields may stand beside `state`, so a snapshot with a field
 * missing here is refused.
 */
const optionalFields: Readonly<Record<string, (value: unknown) => boolean>> = {
  cliState: (value) => isOneOf(value, cliStates),
  pid: Number.isSafeInteger,
  message: isString,
  runtimeId: isString,
  deviceName: isString,
  workspaceId: isString,
};

/**
 * An optional field that is undefined skips its test; a `pid` of 12.5 fails.
 */
export function isDesktopManagedHostSnapshot(value: unknown): value is DesktopManagedHostSnapshot {
  return (
    isRecord(value) &&
    hasOnlyKeys(value, ["state", ...Object.keys(optionalFields)]) &&
    isOneOf(value["state"], hostStates) &&
    Object.entries(optionalFields).every(([key, test]) => value[key] === undefined || test(value[key]))
  );
}
