/*
 * Reads an audit event id, lower-casing a UUID and refusing anything else.
 */
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { refusePayload } from "../ipc/payload.ts";

export const readAuditEventId = (value: unknown): string =>
  isUuid(value) ? value.toLowerCase() : refusePayload();
