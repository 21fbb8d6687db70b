/** A stored registration that fails with one of these stays unusable until the user repairs it. */
export const DAMAGED_REGISTRATION_CODES: ReadonlySet<string> = new Set([
  "RUNTIME_IDENTITY_LOCAL_STORAGE_INVALID",
  "RUNTIME_REGISTRATION_CREDENTIAL_INVALID",
  "RUNTIME_REGISTRATION_READINESS_INVALID",
  "RUNTIME_REGISTRATION_SCOPE_MISMATCH",
  "RUNTIME_REGISTRATION_STATE_INVALID",
]);

/** The same for the installation file and a scope's key file. */
export const DAMAGED_MACHINE_IDENTITY_CODES: ReadonlySet<string> = new Set([
  "RUNTIME_IDENTITY_APPLICATION_KEY_INVALID",
  "RUNTIME_IDENTITY_INSTALLATION_STATE_INVALID",
  "RUNTIME_IDENTITY_LOCAL_STORAGE_INVALID",
]);
