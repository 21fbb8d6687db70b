/*
 * Reads membership fields out of untyped payloads and refuses those that don't fit.
 */
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import { choiceReader, readRecord, readString, refusePayload } from "../ipc/payload.ts";

export const readEditableRole = choiceReader("role", ["OWNER", "ADMIN", "MEMBER", "VIEWER"]);

/** The caller has tested the keys. */
export function readOrganizationInput(payload: unknown): {
  readonly name: string;
  readonly description: string;
  readonly parentId?: string;
} {
  const input = { name: readString(payload, "name"), description: readString(payload, "description") };
  const { parentId } = readRecord(payload);
  // An absent or undefined `parentId` leaves the key out of the result.
  return parentId === undefined ? input : { ...input, parentId: readString(payload, "parentId") };
}

/**
 * The length counts after trimming: with a maximum of 5, "  Sales " passes as "Sales" and "Sales1"
 * is refused. An empty text passes.
 */
export function readOrganizationImportText(value: string, maximum: number): string {
  const text = value.trim();
  return text.length <= maximum && !hasControlCharacter(text) ? text : refusePayload();
}
