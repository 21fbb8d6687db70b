/*
 * Checks that a pending redraw does not wipe the first input out of a controlled field. An update
 * is left waiting, an input event is dispatched by hand, and a redraw is forced while that event
 * is still bubbling.
 */
import { act, useState } from "react";
import { flushSync } from "react-dom";
import { expect, test, vi } from "vitest";
import { screen, show } from "../../../../src/renderer/testing/page.tsx";
import { Input } from "../forms/Input.tsx";
import { FormDialog } from "./FormDialog.tsx";

test("what is typed first stays when the page is about to be drawn anew", async () => {
  let answerArrives: (answer: string) => void = () => undefined;
  function Form() {
    const [name, setName] = useState("");
    const [description, setDescription] = useState("");
    answerArrives = setDescription;
    return (
      <FormDialog title="New" description={description} onSubmit={() => undefined} onClose={() => undefined}>
        <Input aria-label="Name" value={name} onValueChange={setName} />
      </FormDialog>
    );
  }
  await show(<Form />);
  const field = screen.getByLabelText<HTMLInputElement>("Name");
  // What a browser does, and nothing here would: React learns which event it is, and may draw between two listeners.
  const typed = new InputEvent("input", { bubbles: true });
  field.closest("[role=dialog]")?.addEventListener("input", () => flushSync(() => undefined));
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", false);
  // Left pending: all up to the next `await` is synchronous, so the field still belongs to a
  // render where `name` is empty.
  answerArrives("Answered");
  field.dispatchEvent(new InputEvent("beforeinput", { bubbles: true }));
  // The prototype's setter goes past React's own tracking of the value. After a plain assignment
  // React would see no change and skip `onValueChange`.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, "Ada");
  vi.stubGlobal("event", typed);
  field.dispatchEvent(typed);
  vi.stubGlobal("event", undefined);
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  await act(async () => undefined);
  await screen.findByText("Answered");
  expect(field.value).toBe("Ada");
});
