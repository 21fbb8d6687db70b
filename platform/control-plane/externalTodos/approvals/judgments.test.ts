/*
 * Calls judge on a form whose evidence is marked partial and checks only the judgment. Both cases
 * share one decision rule, which approves when the requirement "it" passes. The SEMANTIC one stays
 * UNKNOWN and so ends as HUMAN.
 */
import type { AutoApprovalEntry } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { expect, test } from "vitest";
import { judge } from "./judgments.ts";

/**
 * The form below has "2" for this field, within the limit of 3, so the requirement passes and the
 * rule approves.
 */
const days = {
  mode: "GORULES",
  requirementTree: { combinator: "and", rules: [{ field: "field:days", operator: "<=", value: "3" }] },
};

test.each([
  ["no model judges a part of a form", { mode: "SEMANTIC" }, "HUMAN"],
  ["rules that compare fields see all of it", days, "APPROVE"],
])("%s", async (_case, requirement, judgment) => {
  const entry = {
    requirements: [{ id: "it", scope: "DOCUMENT", text: "", fields: [], ...requirement }],
    decisionRules: [
      {
        when: { combinator: "and", rules: [{ field: "check:it", operator: "=", value: "PASS" }] },
        action: "APPROVE",
      },
    ],
    otherwise: "NONE",
  } as unknown as AutoApprovalEntry;
  const evidence = {
    formVersion: "1",
    context: "",
    isPartial: true,
    fields: { "field:days": "2" },
    rows: [],
  };
  // Without a control plane there is no model to ask.
  const judged = await judge({} as never, {} as never, { instructions: "" }, entry, evidence);
  expect(judged).toMatchObject({ judgment });
});
