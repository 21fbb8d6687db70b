/*
 * Checks that an API refusal survives being written into an error message and read back, and that
 * other failures are not mistaken for one.
 */
import {
  deserializeOrchestrationApiError,
  encodeOrchestrationApiError,
} from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import { loadOrchestrationEntryInput } from "@corvane/client-sdk/orchestrations/client.ts";
import { expect, test } from "vitest";

test("a refusal reaches the page whole, through an error's message", async () => {
  // Quotes and braces inside the name show that the payload's end is found correctly.
  const refused = { code: "ORCHESTRATION_DISABLED", details: { name: 'Trip {"a": 1}' } };
  const refusal = await loadOrchestrationEntryInput("tenant", "workspace", "id", {
    endpoint: "http://127.0.0.1/",
    bearerCredential: "token",
    fetchImpl: async () => Response.json(refused, { status: 409 }),
  }).catch((failure: unknown) => failure);
  const message = encodeOrchestrationApiError(refusal);
  // The encoded refusal sits behind a foreign prefix here, so decoding can't expect it at the
  // start.
  expect(
    deserializeOrchestrationApiError(new Error(`Error invoking remote method 'x': Error: ${message}`)),
  ).toMatchObject({ kind: "ORCHESTRATION_API_ERROR", status: 409, ...refused });
  // The text with the marker is a plain string, not an error, and is turned down too.
  for (const other of [new Error("fetch failed"), "ORCHESTRATION_API_ERROR:{}", undefined]) {
    expect(encodeOrchestrationApiError(other)).toBeUndefined();
    expect(deserializeOrchestrationApiError(other)).toBeUndefined();
  }
});
