/*
 * Checks that a test case survives the way into a draft and back, even where the form has no field
 * for part of its input.
 */
import { testCases } from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import { describeEntryInput } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { expect, test } from "vitest";
import { caseForm, caseOfDraft, draftOfCase } from "./caseDrafts.ts";

test("a case keeps what its form has no field for", () => {
  // An attachment stands next to a plain text field, so that the case has a value the draft's
  // entry is not expected to show.
  const fields = [
    { name: "city", type: "string" },
    { name: "photo", type: "attachment" },
  ];
  const form = caseForm(describeEntryInput([{ componentKey: "native.user-input", config: { fields } }]));
  const nodeId = crypto.randomUUID();
  const written = {
    name: "Rain",
    inputs: { input: "Now", fields: { city: "Bergen", photo: [{ id: "1" }] }, payload: { order: 7 } },
    mockOutputs: { [nodeId]: { status: 200 } },
    assertions: [
      { type: "EQUALS" as const, nodeId, path: "status", value: 200 },
      { type: "RUN_STATUS" as const, value: "COMPLETED" },
    ],
    allowSideEffects: false,
  };
  // The draft must lead back to an equal case, with the photo and payload intact. An unclosed
  // brace in the other inputs must give undefined instead of a case.
  const draft = draftOfCase(written, form);
  expect(draft.entry).toMatchObject({ input: "Now", fields: { city: "Bergen" } });
  expect(tryParse(testCases, [caseOfDraft(draft, form)])).toEqual([written]);
  expect(caseOfDraft({ ...draft, otherInputs: "{" }, form)).toBeUndefined();
});
