import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { refusalText } from "./refusals.ts";

test.each([
  [new Error("Error invoking remote method 'runtimes:delete': Error: RUNTIME_IN_USE"), /in use again/],
  [{ code: "DESKTOP_VALUE_FLOW_INSTANCE_COMPLETED" }, /complete/],
  [{ code: "GOVERNANCE_WORKSPACE_FROZEN" }, /frozen all agents/],
  [{ code: "SOMETHING_NEW" }, undefined],
  ["serviceUnavailable.detail", undefined],
])("a refusal is worded by its code, whoever answered it: %o", (failure, text) => {
  const worded = refusalText(failure, createTranslator("en-US"));
  if (text) expect(worded).toMatch(text);
  else expect(worded).toBeUndefined();
});
