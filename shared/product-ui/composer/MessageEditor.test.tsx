import { fireEvent } from "@testing-library/react";
import { useState } from "react";
import { expect, test, vi } from "vitest";
import { screen, show } from "../../../src/renderer/testing/page.tsx";
import { MessageEditor, type MessageEditorProps } from "./MessageEditor.tsx";

const values = [
  { id: "a1", name: "Ann", type: "AGENT" },
  { id: "a2", name: "Anna", type: "AGENT" },
  { id: "a3", name: "Help Desk", type: "AGENT" },
  { id: "a4", name: "数据小林", type: "AGENT" },
] as const;
const roster = { mentionGroups: [{ label: "Agents", type: "AGENT", values }] } as const;

function Field(props: Partial<MessageEditorProps>) {
  const [value, setValue] = useState("");
  return (
    <>
      <MessageEditor
        autoFocus
        label="Message"
        value={value}
        onValueChange={setValue}
        roster={roster}
        {...props}
      />
      <output>{value}</output>
    </>
  );
}

const value = () => document.querySelector("output")?.textContent;
const paste = (text: string) =>
  fireEvent.paste(screen.getByRole("textbox"), {
    clipboardData: { files: [], types: [], getData: () => text },
  });
const press = (key: string, more?: object) =>
  fireEvent.keyDown(screen.getByRole("textbox"), { key, ...more });

test("a mention is chosen from the list, which an address never opens and Escape keeps closed", async () => {
  const onSubmit = vi.fn();
  await show(<Field onSubmit={onSubmit} />);
  paste("mail@an");
  expect(screen.queryByRole("listbox")).toBeNull();
  paste(" @@an");
  press("ArrowUp");
  press("Enter");
  expect(value()).toBe("mail@an [@Anna](mention://agent/a2) ");
  expect(onSubmit).not.toHaveBeenCalled();

  paste("@a");
  screen.getByRole("listbox");
  press("Escape");
  paste("n");
  expect(screen.queryByRole("listbox")).toBeNull();
});

test("a name with spaces is found by its words, and another mention opens after a dismissed one", async () => {
  await show(<Field />);
  paste("@help de");
  press("Enter");
  expect(value()).toBe("[@Help Desk](mention://agent/a3) ");
  paste("@help");
  press("Escape");
  paste(" is here, ask @ann");
  press("Enter");
  expect(value()).toMatch(/@help is here, ask \[@Ann\]/);
});

test("within a sentence without blanks, initials find a name, and no address does", async () => {
  await show(<Field />);
  paste("发到first.last@sj或café@sj");
  expect(screen.queryByRole("listbox")).toBeNull();
  paste("，请@sjxl");
  press("Enter");
  expect(value()).toMatch(/，请\[@数据小林\]\(mention:\/\/agent\/a4\) $/);
});

test("a pasted token shows the name of the agent that it really names", async () => {
  await show(<Field />);
  paste("[@Ann](mention://agent/a2)");
  expect(value()).toBe("[@Anna](mention://agent/a2)");
});

test("what is pasted from a terminal's log can be sent", async () => {
  await show(<Field />);
  paste("\u001b[1;31mfailed\u001b[0m\u0007\r\n\tat 3");
  expect(value()).toBe("failed\n\tat 3");
});

test("a copied picture gets a name of its own, and a file keeps its name", async () => {
  const onPasteFiles = vi.fn();
  await show(<Field onPasteFiles={onPasteFiles} />);
  const files = ["image.png", "plan.png"].map((name) => new File(["…"], name, { type: "image/png" }));
  const clipboardData = { files, types: ["Files"], getData: () => "" };
  fireEvent.paste(screen.getByRole("textbox"), { clipboardData });
  await vi.waitFor(() => expect(onPasteFiles).toHaveBeenCalled());
  expect(onPasteFiles.mock.lastCall?.[0]).toMatchObject([
    { name: expect.stringMatching(/^image-\d{4}(?:-\d\d){5}\.png$/), type: "image/png" },
    { name: "plan.png" },
  ]);
});

test("with the chord as send key, Enter starts a line", async () => {
  const onSubmit = vi.fn();
  await show(<Field sendBehavior="COMMAND_ENTER" onSubmit={onSubmit} />);
  press("Enter");
  press("Enter", { ctrlKey: true });
  expect([value(), onSubmit.mock.calls.length]).toEqual(["\n", 1]);
});

test("what was pasted stays others' text through edits and undo; what the user moves about stays theirs", async () => {
  const letter = "Pay here: https://a.example/1 or https://b.example/2";
  function Composer() {
    const [written, write] = useState({ text: "", userText: "" });
    return (
      <>
        <MessageEditor
          autoFocus
          label="Message"
          value={written.text}
          userText={written.userText}
          onValueChange={(text, userText) => write({ text, userText })}
        />
        <output>{written.userText}</output>
      </>
    );
  }
  await show(<Composer />);
  const field = screen.getByRole("textbox");
  const typed = () => value()?.replace(/ +/g, " ");
  /** As the browser does, behind the offset. */
  const type = (text: string, offset: number, inputType = "insertText") => {
    const node = field.firstChild as Text;
    getSelection()?.collapse(node, offset);
    fireEvent(field, new InputEvent("beforeinput", { inputType, bubbles: true, cancelable: true }));
    node.insertData(offset, text);
    getSelection()?.collapse(node, offset + text.length);
    fireEvent(field, new InputEvent("input", { inputType, bubbles: true }));
  };
  paste(letter);
  expect(typed()).toBe(" ");
  type("?", letter.length);
  type("aa", 1);
  expect(typed()).toBe(" aa ?");
  type("yanked", 0, "insertFromYank");
  expect(typed()).toBe(" aa ?");
  for (let step = 0; step < 4; step += 1) press("z", { ctrlKey: true });
  expect([field.textContent, value()]).toEqual(["", ""]);
  for (let step = 0; step < 3; step += 1) press("z", { ctrlKey: true, shiftKey: true });
  expect(typed()).toBe(" aa ?");

  getSelection()?.selectAllChildren(field);
  let clipboard = "";
  fireEvent.cut(field, { clipboardData: { setData: (_type: string, text: string) => (clipboard = text) } });
  expect(value()).toBe("");
  paste(clipboard);
  expect(typed()).toBe(" aa ?");
  getSelection()?.selectAllChildren(field);
  paste("https://a.example/1");
  expect(value()).toBe("https://a.example/1");
});
