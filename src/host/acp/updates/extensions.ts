import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

const none: ValueRecord = {};

/** What the agent runtime tells beyond the protocol, in the `_meta` of anything it sends. */
export function corvaneExtensions(meta: unknown): ValueRecord {
  const extensions = isRecord(meta) ? meta["corvane"] : undefined;
  return isRecord(extensions) ? extensions : none;
}
