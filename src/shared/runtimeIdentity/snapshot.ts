import {
  absentOr,
  hasFields,
  isCount,
  isOneOf,
  isUuid,
  textOf,
} from "@corvane/client-sdk/validation/values.ts";

const states = [
  "STOPPED",
  "REGISTERING",
  "STARTING",
  "READY",
  "DEGRADED",
  "DRAINING",
  "REAUTH_REQUIRED",
  "OWNERSHIP_CONFLICT",
  "VERSION_INCOMPATIBLE",
  "FAILED",
] as const;

const platforms = ["macos", "windows", "unsupported"] as const;

/** How the control plane sees the registration. */
const readinessStates = [
  "REGISTERING",
  "READY",
  "OFFLINE",
  "DRAINING",
  "DRAINED",
  "REAUTH_REQUIRED",
  "INCOMPATIBLE",
  "CAPABILITY_MISSING",
  "REVOKED",
] as const;

const isFailureCode = textOf(/^[A-Z][A-Z0-9_]{1,127}$/);
const hasDateTimeForm = textOf(/^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}/);
const isDateTime = (value: unknown) => hasDateTimeForm(value) && !Number.isNaN(Date.parse(value));

/** This desktop's registration as a runtime, as pages may know it: nothing that could sign in. */
export interface DesktopRuntimeIdentitySnapshot {
  readonly state: (typeof states)[number];
  readonly platform: (typeof platforms)[number];
  /** Drawn once for every start of the host. */
  readonly processBootId: string;
  readonly workspaceId?: string;
  readonly logicalRuntimeId?: string;
  readonly registrationId?: string;
  readonly readiness?: (typeof readinessStates)[number];
  readonly credentialGeneration?: number;
  readonly resourceVersion?: number;
  readonly failureCode?: string;
  readonly retryAt?: string;
}

const fields = {
  state: (value: unknown) => isOneOf(value, states),
  platform: (value: unknown) => isOneOf(value, platforms),
  processBootId: isUuid,
  workspaceId: absentOr(isUuid),
  logicalRuntimeId: absentOr(isUuid),
  registrationId: absentOr(isUuid),
  readiness: absentOr((value) => isOneOf(value, readinessStates)),
  credentialGeneration: absentOr(isCount),
  resourceVersion: absentOr(isCount),
  failureCode: absentOr(isFailureCode),
  retryAt: absentOr(isDateTime),
};

/** Refuses a record with any other key as a whole, so that no credential can travel along. */
export const isDesktopRuntimeIdentitySnapshot = (value: unknown): value is DesktopRuntimeIdentitySnapshot =>
  hasFields(value, fields);
