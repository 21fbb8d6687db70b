/*
 * Recognizes the helper's report strictly: an additional key, another schema or the token of
 * another attempt makes it no match, as does incomplete text.
 */
import { hasExactKeys, isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";

export const WINDOWS_HANDOFF_SCHEMA = "corvane.desktop-update-handoff.v1";

/** Whether the helper of this very attempt has reported. */
export function isHandoffRecord(text: string, token: string): boolean {
  const record = parseJson(text);
  return (
    isRecord(record) &&
    hasExactKeys(record, ["schema", "token"]) &&
    record["schema"] === WINDOWS_HANDOFF_SCHEMA &&
    record["token"] === token
  );
}
