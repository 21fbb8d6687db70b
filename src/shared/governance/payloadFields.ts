import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { readOneOf, refusePayload } from "../ipc/payload.ts";

export const auditQueryEnum = <const Value extends string>(
  value: unknown,
  allowed: readonly Value[],
): Value | undefined => (value === undefined ? undefined : readOneOf({ value }, "value", allowed));

export const readAuditEventId = (value: unknown): string =>
  isUuid(value) ? value.toLowerCase() : refusePayload();

export const auditQueryUuid = (value: unknown): string | undefined =>
  value === undefined ? undefined : readAuditEventId(value);
