import { isOneOf, isRecord } from "../validation/values.ts";

/** Why one of the agent runtime's tools failed. Each code has a message in the `toolFailure` catalogue. */
export const TOOL_FAILURE_CODES = [
  "TOOL_ACCESS_DENIED",
  "TOOL_CANCELLED",
  "TOOL_CONNECTOR_ENDED",
  "TOOL_CONNECTOR_FAILED",
  "TOOL_CONNECTOR_INTERRUPTED",
  "TOOL_CONNECTOR_NOT_STARTED",
  "TOOL_CONNECTOR_SIGN_IN",
  "TOOL_CONNECTOR_TIMEOUT",
  "TOOL_CONNECTOR_UNAVAILABLE",
  "TOOL_DELEGATE_FAILED",
  "TOOL_DELEGATION_LIMIT",
  "TOOL_DISK_FULL",
  "TOOL_DOCUMENT_HOLDS_MORE",
  "TOOL_DOCUMENT_PAGES_UNAVAILABLE",
  "TOOL_DOCUMENT_PRINT_FAILED",
  "TOOL_DOCUMENT_UNREADABLE",
  "TOOL_FAILED",
  "TOOL_FILE_CHANGED",
  "TOOL_FILE_NAME_INVALID",
  "TOOL_FILE_NOT_FOUND",
  "TOOL_FILE_NOT_TEXT",
  "TOOL_FILE_TOO_LARGE",
  "TOOL_INPUT_INVALID",
  "TOOL_MODEL_DENIED",
  "TOOL_MODEL_NOT_CONFIGURED",
  "TOOL_NOT_A_FILE",
  "TOOL_ONLY_IN_APP",
  "TOOL_OTHERS_READ",
  "TOOL_PASSAGE_AMBIGUOUS",
  "TOOL_PASSAGE_NOT_FOUND",
  "TOOL_PATH_PROTECTED",
  "TOOL_PERMISSION_DENIED",
  "TOOL_SANDBOX_UNAVAILABLE",
  "TOOL_SCREEN_UNAVAILABLE",
  "TOOL_SKILL_UNAVAILABLE",
  "TOOL_UNATTENDED",
  "TOOL_UNKNOWN",
  "TOOL_VISION_UNAVAILABLE",
  "TOOL_WEB_ADDRESS_DENIED",
  "TOOL_WEB_ADDRESS_UNKNOWN",
  "TOOL_WEB_SEARCH_FAILED",
  "TOOL_WEB_SEARCH_NOT_CONFIGURED",
  "TOOL_WEB_UNREACHABLE",
  "TOOL_WIKI_NOT_CHOSEN",
] as const;

export type ToolFailureCode = (typeof TOOL_FAILURE_CODES)[number];

/** The `output` of a failed tool call. Tools that the host serves also report the host's own code. */
export interface ToolFailureOutput {
  readonly errorCode: ToolFailureCode;
  readonly hostCode?: string | undefined;
}

/** The message key for a failed tool call's `output`, or nothing when it carries no code. */
export function toolFailureMessageKey(output: unknown): `toolFailure.${ToolFailureCode}` | undefined {
  if (!isRecord(output) || typeof output["errorCode"] !== "string") return undefined;
  const code = output["errorCode"];
  return `toolFailure.${isOneOf(code, TOOL_FAILURE_CODES) ? code : "TOOL_FAILED"}`;
}
