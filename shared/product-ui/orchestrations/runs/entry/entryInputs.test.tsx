/*
 * Runs `askEntryAnswer` against the mounted dialog, with an api that offers nothing but the
 * loading of forms. The dialog has to be shown first: asking merely puts a question in the store,
 * and the promise settles when the dialog answers it.
 */
import { expect, test } from "vitest";
import { screen, show, user } from "../../../../../src/renderer/testing/page.tsx";
import { OrchestrationsScreenContext, type OrchestrationsScreen } from "../../context.ts";
import { EntryInputDialog } from "./EntryInputDialog.tsx";
import { askEntryAnswer } from "./entryInputs.ts";

test("a form that needs a text asks for it where a message only names the orchestration", async () => {
  // No fields and a required input: the form has something to ask only when the message brings no
  // text.
  const form = { snapshotId: "s", orchestrationName: "Offer", showInput: true, inputRequired: true };
  const loadWorkbenchOrchestrationEntryInput = async () => ({ ...form, defaultInput: "", fields: [] });
  const context = { api: { loadWorkbenchOrchestrationEntryInput } } as unknown as OrchestrationsScreen;
  await show(
    <OrchestrationsScreenContext value={context}>
      <EntryInputDialog />
    </OrchestrationsScreenContext>,
  );
  const inputOf = (answer: Awaited<ReturnType<typeof askEntryAnswer>>) => answer?.inputs["o"]?.input;
  expect(inputOf(await askEntryAnswer(["o"], "Two tents"))).toBe("Two tents");
  // Not awaited yet, because this promise settles only after the typing and the click below.
  const answer = askEntryAnswer(["o"], "");
  await user.type(await screen.findByRole("textbox"), "Three tents");
  await user.click(screen.getByRole("button", { name: "Run" }));
  expect(inputOf(await answer)).toBe("Three tents");
});

test("whoever starts an orchestration again has the version that was published since, with its values", async () => {
  // Both the snapshot's id and the default value follow this variable, so a change stands for a
  // newly published version.
  let price = "100";
  const fields = () => [
    { name: "price", label: "Price", type: "string", required: true, defaultValue: price },
  ];
  const loadWorkbenchOrchestrationEntryInput = async (id: string) => ({
    snapshotId: `at ${price}`,
    orchestrationName: "Offer",
    showInput: false,
    fields: id === "form" ? fields() : [],
  });
  const context = { api: { loadWorkbenchOrchestrationEntryInput } } as unknown as OrchestrationsScreen;
  await show(
    <OrchestrationsScreenContext value={context}>
      <EntryInputDialog />
    </OrchestrationsScreenContext>,
  );
  // Assigns the outer variable instead of declaring one, which is how the api's replies change
  // between the rounds. In the second round a form kept from the first would still say "100".
  for (price of ["100", "120"]) {
    // This form has no fields, so the answer comes without a click.
    expect((await askEntryAnswer(["plain"], "Go"))?.inputs["plain"]?.snapshotId).toBe(`at ${price}`);
    const answer = askEntryAnswer(["form"], "Go");
    await user.click(await screen.findByRole("button", { name: "Run" }));
    expect((await answer)?.inputs["form"]).toMatchObject({ snapshotId: `at ${price}`, fields: { price } });
  }
});
