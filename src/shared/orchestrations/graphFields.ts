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

/** Validates a graph editor record. The error names the fields, so that editor bugs can be found. */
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
