/*
 * Takes one approval rule through its whole life: built in the dialog, saved, checked by the
 * parser of the client SDK and opened again. A fake source supplies the fields and steps of two
 * workflows, so no bridge is needed. The saved entry links the stages, since what the first dialog
 * hands to `onSave` is what the parser and the second dialog receive.
 */
import type { AutoApprovalEntry } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { parseAutoApprovalMutation } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { newEntry, RuleDialog } from "@corvane/product-ui/externalTodos/autoApproval/RuleDialog.tsx";
import type { AutoApprovalSource } from "@corvane/product-ui/externalTodos/autoApproval/source.ts";
import { expect, test, vi } from "vitest";
import { screen, show, user, waitFor } from "../testing/page.tsx";

const days = { key: "field:days", label: "Days", type: "NUMBER" };
/**
 * A field of a table row, as its key shows. That is why the stored requirement further down has
 * the scope `DETAIL`.
 */
const row = { key: "detail:items.price", label: "Price", type: "TEXT" };

const source = {
  getAutoApprovalWorkflows: async () => ({ items: [], total: 0, page: 1, pageSize: 100 }),
  // What only one of the forms has can't be compared for both.
  getAutoApprovalWorkflowFields: async (_application: string, id: string) =>
    id === "a" ? [days, row, { ...days, key: "field:x", label: "Only here" }] : [days, row],
  getAutoApprovalWorkflowNodes: async () => [{ id: "hr", name: "HR" }],
  listExternalTodos: async () => ({ items: [] }),
} as unknown as AutoApprovalSource;

test("a rule on fields of the form is stored as the control plane judges it, and can be edited again", async () => {
  const onSave = vi.fn<(entry: AutoApprovalEntry) => Promise<void>>(async () => undefined);
  // The random key makes React mount a new dialog each time. With a fixed one, the second opening
  // could keep the state of the first, and the test wouldn't show that the entry alone is enough.
  const open = (entry: AutoApprovalEntry) =>
    show(
      <RuleDialog
        key={crypto.randomUUID()}
        applicationId="kelt"
        entry={entry}
        source={source}
        onSave={onSave}
        onClose={() => undefined}
      />,
    );
  // Two workflows, so that the dialog has to offer the fields they share: `days` and `row`, but
  // not the third one of "a".
  const workflows = ["a", "b"].map((id) => ({ id, name: id }));
  await open({ ...newEntry(), workflows });
  async function choose(name: string, option: string): Promise<void> {
    await user.click(screen.getByRole("combobox", { name }));
    await user.click(await screen.findByRole("option", { name: option }));
  }
  await screen.findByRole("combobox", { name: "Steps" });
  await choose("Judged by", "Form fields");
  // Not done with `choose`, because the list has to stay open for a look at what it leaves out.
  await user.click(screen.getByRole("combobox", { name: "Field" }));
  expect(screen.queryByRole("option", { name: "Only here" })).toBeNull();
  await user.click(screen.getByRole("option", { name: "Price" }));
  await choose("Comparison", "at most");
  const save = screen.getByRole("button", { name: "Save" });
  // The rule has a field and a comparison but no value yet, so it can't be saved.
  expect(save).toHaveProperty("disabled", true);
  await user.type(screen.getByRole("textbox", { name: "Value" }), "100");
  await user.click(save);
  await waitFor(() => expect(onSave).toHaveBeenCalledOnce());
  const [[saved]] = onSave.mock.calls as [[AutoApprovalEntry]];
  const mutation = { enabled: true, scanIntervalMinutes: 30, entries: [saved] };
  // The parser has to give the entry back unchanged. A property that it drops or rewrites would
  // make the two differ.
  expect(parseAutoApprovalMutation(mutation).entries).toEqual([saved]);
  // The value stays the string "100", as typed, even though it is compared with `<=`. The readable
  // text and the tree describe the same condition.
  expect(saved.requirements).toMatchObject([
    {
      mode: "GORULES",
      scope: "DETAIL",
      text: "Price at most 100",
      fields: [{ key: row.key, label: "Price" }],
      requirementTree: { combinator: "and", rules: [{ field: row.key, operator: "<=", value: "100" }] },
    },
  ]);
  await open(saved);
  expect(await screen.findByRole("textbox", { name: "Value" })).toHaveProperty("value", "100");
});
