import { failureChain, failureField, failureText } from "../errors/failures.ts";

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

/** The redaction code that a failure's message begins with or contains as a word. */
export const desensitizationCode = (failure: unknown): string | undefined =>
  /(?<!\w)DESENSITIZATION_[A-Z_]+(?!\w)/.exec(failureText(failure))?.[0];

const RESPONSE_CODES = new Map<unknown, string>([
  [401, "DESENSITIZATION_AUTH_REQUIRED"],
  [403, "DESENSITIZATION_FORBIDDEN"],
  [409, "DESENSITIZATION_VERSION_CONFLICT"],
  [412, "DESENSITIZATION_VERSION_CONFLICT"],
]);

/** What a refusing response means: the control plane's own code if it is one of redaction. */
export function desensitizationResponseError(response: unknown): Error {
  const code =
    desensitizationCode(response) ??
    RESPONSE_CODES.get(failureField(response, "status")) ??
    "DESENSITIZATION_SERVICE_UNAVAILABLE";
  return new Error(code, { cause: response });
}

/** A failure with its redaction code alone; anything else means that the service is out of reach. */
export function desensitizationOperationError(failure: unknown): Error {
  const code = failureChain(failure).map(desensitizationCode).find(Boolean);
  return new Error(code ?? "DESENSITIZATION_SERVICE_UNAVAILABLE", { cause: failure });
}

/** Failures that concern one file's own content: the other files of an upload can still go. */
const ONE_FILE = new RegExp(
  `^DESENSITIZATION_(?:${[
    "FILE_INVALID",
    "FILE_TOO_LARGE",
    "FORMAT_UNSUPPORTED",
    "TEXT_ENCODING_UNSUPPORTED",
    "TEXT_TOO_LARGE",
    "IMAGE_TOO_LARGE",
    "XML_UNSUPPORTED",
    "MATCH_LIMIT",
    "CONVERSION_FAILED",
    "OUTPUT_TOO_LARGE",
    "PROCESSING_FAILED",
    "MULTIFRAME_IMAGE_UNSUPPORTED",
    "EXTERNAL_CONTENT_UNSUPPORTED",
    "(?:DOCUMENT|EMBEDDED|STRUCTURED)_[A-Z_]+",
  ].join("|")})$`,
);

export const desensitizationFileCanContinue = (failure: unknown): boolean =>
  ONE_FILE.test(desensitizationCode(failure) ?? "");
