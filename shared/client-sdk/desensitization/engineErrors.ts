/** Why the engine refused a file, a rule or its own start. */
export const engineReasons = [
  "ENGINE_UPDATE_REQUIRED",
  "PATH_TOO_LONG",
  "PATH_UNAVAILABLE",
  "RUNTIME_IMPORT_FAILED",
  "MODEL_MISSING",
  "OCR_MISSING",
  /** The office suite, which older formats and previews need. */
  "OFFICE_MISSING",
  "RULES_INVALID",
  /** A pattern ran out of time. */
  "RULE_TIMEOUT",
  "FILE_INVALID",
  "FILE_TOO_LARGE",
  "FORMAT_UNSUPPORTED",
  "DOCUMENT_ENCRYPTED",
  /** It unpacks to more than anybody would write. */
  "DOCUMENT_TOO_COMPLEX",
  /** A part that can't be read could hold what was found elsewhere. */
  "CONTENT_UNREADABLE",
  "VERIFICATION_FAILED",
  "PROCESSING_FAILED",
] as const;
export type EngineReason = (typeof engineReasons)[number];

/** The stable code of an engine's reason. */
export const desensitizationEngineErrorCode = (reason: unknown): string =>
  `DESENSITIZATION_${engineReasons.find((known) => known === reason) ?? "ENGINE_FAILED"}`;
