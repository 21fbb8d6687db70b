import { expect, test } from "vitest";
import { parseWorkbenchUiCommand } from "./ui.ts";

test("an agent's question to people has parts that can be told apart, and nothing beside", () => {
  const day = { id: "day", label: "哪一天？", options: [{ id: "monday", label: "周一" }] };
  const note = { id: "note", label: "Note" };
  const command = { title: "Meeting", components: [day, note] };
  expect(parseWorkbenchUiCommand(command)).toEqual(command);
  const faults = [
    { title: " " },
    { components: [] },
    { components: [note, note] },
    { components: [null] },
    { components: [{ ...day, options: [{ id: "monday" }] }] },
    { components: [{ ...note, html: "<b>" }] },
    { script: "" },
  ];
  for (const fault of faults) {
    expect(() => parseWorkbenchUiCommand({ ...command, ...fault })).toThrow("WORKBENCH_UI_INPUT_INVALID");
  }
});
