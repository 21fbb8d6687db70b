/*
 * Checks how raw failures become messages and which ones lose the wrapper of a remote call.
 * Expected sentences come from the same translator, so the tests depend on the keys and not on the
 * wording.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { authError, resolvePuzzleRequest } from "./failures.ts";

const wrapped = (channel: string, code: string) =>
  new Error(`Error invoking remote method 'identity:${channel}': Error: ${code}`);

// An unknown reason such as "something else" or ENOSPC falls back to the entry for the bare code;
// a known one has its own key.
test.each([
  ["DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeExpired", "login.error.emailCodeExpired"],
  [
    wrapped("verify-code", "DESKTOP_AUTH_CODE_INVALID:login.error.emailCodeMismatch"),
    "login.error.emailCodeMismatch",
  ],
  [{ code: "DESKTOP_AUTH_CODE_INVALID:something else" }, "login.error.codeInvalid"],
  [new Error("DESKTOP_AUTH_SERVICE_UNAVAILABLE:ENOSPC"), "login.error.connection"],
  [
    new Error("DESKTOP_AUTH_SERVICE_UNAVAILABLE:CONTROL_PLANE_OUTDATED"),
    "api.problem.CONTROL_PLANE_OUTDATED",
  ],
  [undefined, "login.error.unknown"],
] as const)("%s is told as %s", (failure, key) => {
  const translate = createTranslator("ko-KR");
  expect(authError(failure, translate)).toBe(translate(key));
});

// Both the channel and the code must fit: password-login isn't a puzzle channel, and HOST_GONE
// lacks the IDENTITY_ prefix. Undefined means that the original message stays.
test.each([
  [wrapped("password-puzzle", "IDENTITY_RATE_LIMITED"), "IDENTITY_RATE_LIMITED"],
  [wrapped("password-login", "IDENTITY_RATE_LIMITED"), undefined],
  [wrapped("password-puzzle", "HOST_GONE"), undefined],
])("a puzzle's failure loses its wrapper, no other does", async (failure, code) => {
  await expect(resolvePuzzleRequest(Promise.reject(failure))).rejects.toThrow(code ?? failure.message);
});
