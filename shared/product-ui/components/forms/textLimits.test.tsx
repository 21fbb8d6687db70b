/*
 * Checks what fields do with text that they can't take as it is. Two forms, a dialog and a bare
 * field with buttons, go through the same steps: an overlong paste stays visible, each way of
 * saving is tried in vain, and a shorter text then goes through. The other tests cover a field
 * that saves itself, control characters in a paste, and a paste too large for one line.
 */
import { useState } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { Button } from "../buttons/Button.tsx";
import { FormDialog } from "../overlays/FormDialog.tsx";
import { Field } from "./Field.tsx";
import { Input, Textarea } from "./Input.tsx";
import { SavedInput } from "./savedOnLeaving.tsx";

const save = vi.fn<(text: string) => Promise<boolean>>(async () => true);
// `void` matters: `mockClear` returns the mock, and Vitest would call a function returned from
// here as a cleanup.
beforeEach(() => void save.mockClear());

/**
 * Note has no limit of its own, so that Enter there tries to submit while Name is still too long.
 */
function NameDialog() {
  const [name, setName] = useState("");
  const [note, setNote] = useState("");
  const form = useWriteForm(() => save(name), { onClose: () => undefined });
  return (
    <FormDialog title="Rename" {...form}>
      <Field label="Name" description="Seen by all">
        <Input maxLength={8} value={name} onValueChange={setName} />
      </Field>
      <Field label="Note">
        <Input value={note} onValueChange={setNote} />
      </Field>
    </FormDialog>
  );
}

/** No form: its button, Enter and leaving it save. */
function Comment() {
  const [text, setText] = useState("");
  // It doesn't look at the length, so the refusal expected below has to come from the controls.
  const send = () => void save(text);
  return (
    <div>
      <Textarea
        aria-label="Name"
        maxLength={8}
        value={text}
        onValueChange={setText}
        onEnter={send}
        onBlur={send}
      />
      <Button onClick={() => undefined}>Cancel</Button>
      <Button busy={false} onClick={send}>
        Save
      </Button>
    </div>
  );
}

test.each([
  ["a dialog", <NameDialog key="dialog" />],
  ["a field with a button", <Comment key="comment" />],
])("%s keeps all that is pasted, and saves none of it until it fits", async (_name, form) => {
  await show(form);
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "Name" });
  await user.click(field);
  // 16 characters against a limit of 8, hence "8 characters too long" below.
  await user.paste("Quarterly report");
  expect(field.value).toBe("Quarterly report");
  expect(field.getAttribute("aria-invalid")).toBe("true");
  expect(screen.getAllByText("8 characters too long")).not.toEqual([]);

  await user.keyboard("{Enter}{Control>}{Enter}{/Control}");
  // Only the dialog has this second field, so the query must be one that may find nothing.
  const other = screen.queryByRole("textbox", { name: "Note" });
  if (other) await user.type(other, "later{Enter}");
  await user.click(screen.getByRole("button", { name: "Save" }));
  // The refused click on Save leads back to the field that is too long.
  expect(document.activeElement).toBe(field);
  expect(save).not.toHaveBeenCalled();

  await user.clear(field);
  await user.type(field, "Report");
  expect(screen.queryByText(/too long/)).toBeNull();
  await user.click(screen.getByRole("button", { name: "Save" }));
  // Only the last call counts, since leaving the bare field for its button saves as well as the
  // click.
  expect(save).toHaveBeenLastCalledWith("Report");
});

test("a field that saves itself waits, too, also when its page goes", async () => {
  await show(<SavedInput aria-label="Name" maxLength={8} value="Report" onSave={save} />);
  // "Report of May" has 13 characters. Enter, Tab and the unmounting each try to save it, and the
  // length check before `onSave` stops them all.
  await user.type(screen.getByRole("textbox"), " of May{Enter}{Tab}");
  await show(<p />);
  expect(save).not.toHaveBeenCalled();
});

test("what slides and chats leave in a copied text doesn't get into a field, where it would be refused", async () => {
  const written = vi.fn<(text: string) => void>();
  await show(<Textarea aria-label="Text" defaultValue="" onValueChange={written} />);
  await user.click(screen.getByRole("textbox"));
  // The vertical tab becomes a line break, and the backspace character is dropped.
  await user.paste("Agenda\vCosts\b of 2,400");
  expect(written).toHaveBeenLastCalledWith("Agenda\nCosts of 2,400");
});

test("a line refuses a whole document, and says so", async () => {
  await show(<Input aria-label="Name" />, { toasts: true });
  const field = screen.getByRole<HTMLInputElement>("textbox");
  await user.click(field);
  await user.paste("word ".repeat(10_000));
  expect(field.value).toHaveLength(50_000);
  // This would bring the field from 50,000 to 150,000 characters. The paste is refused as a whole,
  // not cut to what would fit.
  await user.paste("word ".repeat(20_000));
  expect(field.value).toHaveLength(50_000);
  await screen.findByText(/at most 100,000 characters/);
});
