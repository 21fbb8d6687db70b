import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { redactSecrets } from "@corvane/client-sdk/text/redaction.ts";
import { isRecord, isTextList, toPlainText, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { REQUEST_FAILED } from "../protocol.ts";

/** Builds the error response for a failed request. */
export type ErrorMapper = (failure: unknown, locale?: string) => object;

const MAXIMUM_DETAILS = 2000;

/** Failed requests to the control plane are records with a code and a description. */
function agentRunErrorText(failure: unknown): string {
  if (failure instanceof Error) {
    // What was refused for its words can be written once more.
    const reasons = failure instanceof ControlPlaneFailure && valueAt(failure.details, "reasons");
    return [failure.message, ...(isTextList(reasons) ? reasons : [])].join(": ");
  }
  if (!isRecord(failure)) return String(failure);
  const { code, detail, message, title } = failure;
  const [what = "", description = ""] = [[code], [detail, message, title]].map((texts) =>
    texts.map((text) => (typeof text === "string" ? text.trim() : "")).find((text) => text !== ""),
  );
  return what && description && what !== description ? `${what}: ${description}` : what || description;
}

/** What the agent may know of a failure: no credentials, and not too much. */
export function boundedAgentRunError(failure: unknown): string {
  const text = toPlainText(agentRunErrorText(failure), " ");
  const safe = redactSecrets(text).trim();
  return safe.slice(0, MAXIMUM_DETAILS) || "WORKBENCH_AGENT_RUNTIME_EXECUTION_FAILED";
}

export const errorAnswer = (message: string, data?: object) => ({
  error: { code: REQUEST_FAILED, message, data },
});

/** Always the same message, with the failure beside it. */
export const failsWith =
  (message: string): ErrorMapper =>
  (failure) =>
    errorAnswer(message, { details: boundedAgentRunError(failure) });

/** The failure's own code if it is of one of these families, and nothing else of it. */
export function failsWithCode(families: readonly string[], otherwise: string): ErrorMapper {
  const code = new RegExp(`(?:${families.join("|")})[A-Z_]+`);
  return (failure) => errorAnswer(code.exec(agentRunErrorText(failure))?.[0] ?? otherwise);
}
