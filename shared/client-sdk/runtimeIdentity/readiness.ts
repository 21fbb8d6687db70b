/** How the control plane sees a registration. */
export const REGISTRATION_READINESS = [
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

export type RegistrationReadiness = (typeof REGISTRATION_READINESS)[number];

export const isTerminalReadiness = (readiness: RegistrationReadiness): boolean =>
  readiness === "DRAINED" || readiness === "REVOKED";
