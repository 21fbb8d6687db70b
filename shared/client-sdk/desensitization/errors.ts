import { failureField } from "../errors/failures.ts";

const ENVIRONMENT_CODE = new RegExp(
  `\\bDESENSITIZATION_(?:${[
    "NOT_READY",
    "ENGINE_UPDATE_REQUIRED",
    "ARTIFACT_PROTOCOL_UNSUPPORTED",
    "RULES_NOT_CONFIGURED",
    "RULES_UNAVAILABLE",
    "SYNC_INVALID",
    "MODEL_MISSING",
    "MODEL_RESOURCE_MISSING",
    "OCR_MISSING",
    "LOCAL_STORAGE_UNAVAILABLE",
    "KEYCHAIN_UNAVAILABLE",
    "PATH_TOO_LONG",
    "PATH_UNAVAILABLE",
    "RUNTIME_IMPORT_FAILED",
  ].join("|")})\\b`,
);

/** Whether desensitisation is not set up on this desktop, rather than unable to treat one file. */
export function isDesensitizationEnvironmentError(failure: unknown): boolean {
  const text = typeof failure === "string" ? failure : failureField(failure, "message");
  return typeof text === "string" && ENVIRONMENT_CODE.test(text);
}
