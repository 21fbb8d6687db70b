import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

const none: ValueRecord = {};

/** The agent runtime's protocol extensions, carried in the `_meta` of any message. */
export function corvaneExtensions(meta: unknown): ValueRecord {
  const extensions = isRecord(meta) ? meta["corvane"] : undefined;
  return isRecord(extensions) ? extensions : none;
}
