import { expect, test } from "vitest";
import { extractCandidates } from "./candidates.ts";

test("an employee remembers what is said around a key, and nothing of the key", () => {
  const key =
    "-----BEGIN PRIVATE KEY-----\nMIIEvAIBADANBgkqhkiG9w0BAQ\nalwaysAgSkAgEAAoIBAQC7\n-----END PRIVATE KEY-----";
  const message = `Always write reports as tables. Remember my key ghp_abcdefghijklmnopqrstuvwxyz0123456789\n${key}`;
  expect(extractCandidates("Ada", message).map(({ summary }) => summary)).toEqual([
    "Always write reports as tables.",
  ]);
});
