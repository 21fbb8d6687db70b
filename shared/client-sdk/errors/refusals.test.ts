/*
 * Runs a table of failures through `refusalText` with the `en-US` translator and matches each
 * wording, or expects none.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { refusalText } from "./refusals.ts";

// `MICROPHONE_PERMISSION_DENIED` stays unworded because the lookbehind in `COMMON_CASES` keeps
// `_PERMISSION_DENIED` away from the sentence about rights. The last row starts in lower case, so
// no code is read from it.
test.each([
  [new Error("Error invoking remote method 'runtimes:delete': Error: RUNTIME_IN_USE"), /in use again/],
  [{ code: "DESKTOP_VALUE_FLOW_INSTANCE_COMPLETED" }, /complete/],
  [{ code: "GOVERNANCE_WORKSPACE_FROZEN" }, /frozen all agents/],
  [{ code: "COMPANION_MEMORY_FORGOTTEN" }, /has been deleted/],
  [new Error("ORCHESTRATION_BUILD_STALE"), /latest version/],
  [{ code: "DESKTOP_AUTH_EXPIRED" }, /Sign in again/],
  [{ code: "DESKTOP_INBOX_WORKSPACE_SCOPE_DENIED" }, /workspace has changed/],
  [{ code: "WORKER_ARCHIVED" }, /The agent is archived/],
  [{ code: "AGENT_BUDGET_EXCEEDED" }, /budget for this month/],
  [{ code: "MICROPHONE_PERMISSION_DENIED" }, undefined],
  [{ code: "SOMETHING_NEW" }, undefined],
  ["serviceUnavailable.detail", undefined],
])("a refusal is worded by its code, whoever answered it: %o", (failure, text) => {
  const worded = refusalText(failure, createTranslator("en-US"));
  if (text) expect(worded).toMatch(text);
  else expect(worded).toBeUndefined();
});
