/*
 * Runs an EditorDocument in a real view and compares its text with what was put in, changed or
 * pasted.
 */
import { EditorView } from "@codemirror/view";
import { expect, test } from "vitest";
import { EditorDocument } from "./editorDocument.ts";

test.each(["\n", "\r\n"])(
  "a long text stays whole, whatever is changed and when it is read (%j)",
  (lineBreak) => {
    // Nearly 64,000 characters with simple line breaks, so the state begins with only the part up
    // to the first break after 20,000.
    const lines = Array.from({ length: 5000 }, (_, index) => `line ${index} 计划`);
    let changes = 0;
    const editor = new EditorDocument(lines.join(lineBreak), [], () => (changes += 1));
    const detach = editor.attach(document.body);
    const view = EditorView.findFromDOM(document.body) as EditorView;
    expect(editor.text).toBe(lines.join(lineBreak));
    expect(view.state.doc.lines).toBeLessThan(5000);
    // Changed while the rest is still outside the state, which must not get lost or be put in
    // twice.
    view.dispatch({ changes: { from: 0, to: 4, insert: "LINE" } });

    // Focus brings in the rest at once. That is no change of the text, so the count stays at 1.
    view.contentDOM.dispatchEvent(new FocusEvent("focus"));
    expect([view.state.doc.lines, changes]).toEqual([5000, 1]);
    const [first, last] = [view.state.doc.line(1), view.state.doc.line(5000)];
    view.dispatch({ changes: [{ from: first.to, insert: "\nnew" }, last] });
    detach();
    // Without a view the change goes straight into the state and onChange isn't called: the count
    // stays at 2.
    editor.replaceText(`${editor.text}end`, true);
    const edited = [lines[0]?.replace("line", "LINE"), "new", ...lines.slice(1, -1), "end"];
    expect(editor.text).toBe(edited.join(lineBreak));
    expect(editor.content.toString()).toBe(edited.join("\n"));
    expect(changes).toBe(2);
  },
);

test("lines copied from a slide stay lines, without what can't be saved", () => {
  const editor = new EditorDocument("", [], () => undefined);
  editor.attach(document.body);
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", "Agenda\vCosts\0\b of 2,400");
  const view = EditorView.findFromDOM(document.body) as EditorView;
  view.contentDOM.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  expect(editor.text).toBe("Agenda\nCosts of 2,400");
});
