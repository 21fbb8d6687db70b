import {
  REGISTRATION_READINESS,
  type RegistrationReadiness,
} from "@corvane/client-sdk/runtimeIdentity/readiness.ts";
import {
  absentOr,
  hasFields,
  isBoundedErrorCode,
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

export type RuntimeIdentityPlatform = (typeof platforms)[number];

const hasDateTimeForm = textOf(/^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}/);
const isDateTime = (value: unknown) => hasDateTimeForm(value) && !Number.isNaN(Date.parse(value));

/** This desktop's registration as a runtime, as pages may know it: nothing that could sign in. */
export interface DesktopRuntimeIdentitySnapshot {
  readonly state: (typeof states)[number];
  readonly platform: RuntimeIdentityPlatform;
  /** Drawn once for every start of the host. */
  readonly processBootId: string;
  readonly workspaceId?: string;
  readonly logicalRuntimeId?: string;
  readonly registrationId?: string;
  readonly readiness?: RegistrationReadiness;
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
  readiness: absentOr((value) => isOneOf(value, REGISTRATION_READINESS)),
  credentialGeneration: absentOr(isCount),
  resourceVersion: absentOr(isCount),
  failureCode: absentOr(isBoundedErrorCode),
  retryAt: absentOr(isDateTime),
};

/** Refuses a record with any other key as a whole, so that no credential can travel along. */
export const isDesktopRuntimeIdentitySnapshot = (value: unknown): value is DesktopRuntimeIdentitySnapshot =>
  hasFields(value, fields);
