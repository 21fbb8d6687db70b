import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** Who acts, and for whom, comes from the signed-in state; a graph never says it. */
const forbidden = [
  "tenantId",
  "workspaceId",
  "userId",
  "actorId",
  "accessToken",
  "refreshToken",
  "authorization",
  "credentials",
] as const;

/** Tests a record of the graph editor. Its refusal names the fields, so that the editor's faults are found. */
export function assertOrchestrationGraphFields(
  record: ValueRecord,
  required: readonly string[],
  context: ValueRecord = {},
): void {
  const missingFields = required.filter((key) => !Object.hasOwn(record, key));
  const forbiddenFields = forbidden.filter((key) => Object.hasOwn(record, key));
  if (missingFields.length === 0 && forbiddenFields.length === 0) return;
  throw new Error(`IPC_PAYLOAD_INVALID: ${JSON.stringify({ ...context, missingFields, forbiddenFields })}`);
}
