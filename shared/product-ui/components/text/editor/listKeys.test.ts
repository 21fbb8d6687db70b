/*
 * Runs the commands for Enter and Tab on bare states, then the whole extension in a view. In the
 * tables "|" stands for the caret: it is taken out to make the document, and put back at the
 * selection's head to compare.
 */
import { markdown, markdownLanguage } from "@codemirror/lang-markdown";
import { EditorState, type Transaction } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { expect, test } from "vitest";
import { listKeys, newLine, tab } from "./listKeys.ts";

// Each row holds the text, what is typed, the text after Enter and the text after typing. In the
// first, Enter gives a second "2." and leaves "2. b" alone; only the "x" makes that one 3 and the
// next 4.
test.each([
  ["1. a|\n2. b\n3. c", "x", "1. a\n2. |\n2. b\n3. c", "1. a\n2. x|\n3. b\n4. c"],
  ["1. a|\n2. b\n3. c", "4", "1. a\n2. |\n2. b\n3. c", "1. a\n2. 4|\n2. b\n3. c"],
  ["7. Rent|\n8. Notice", "x", "7. Rent\n8. |\n8. Notice", "7. Rent\n8. x|\n8. Notice"],
  ["- a|", "- b", "- a\n- |", "- a\n- b|"],
  ["- a|", "  - b", "- a\n- |", "- a\n  - b|"],
  ["- [ ] a|", "- [x] b", "- [ ] a\n- [ ] |", "- [ ] a\n- [x] b|"],
  ["- a\n- |", "b", "- a\n\n|", "- a\n\nb|"],
  ["8. 5. Trip|", "x", "8. 5. Trip|", "8. 5. Tripx|"],
  ["24. Dec|", "31. Dec", "24. Dec\n25. |", "24. Dec\n31. Dec|"],
  ["1. a\n2. |\n2. b", "x", "1. a\n|\n2. b", "1. a\nx|\n2. b"],
])("in %j, a new line with %j changes no other before it is an item", (text, typed, begun, done) => {
  const extensions = [markdown({ base: markdownLanguage, addKeymap: false }), listKeys];
  const [doc, anchor] = [text.replace("|", ""), text.indexOf("|")];
  let state = EditorState.create({ doc, selection: { anchor }, extensions });
  const dispatch = (transaction: Transaction) => (state = transaction.state);
  const shown = () => {
    const { head } = state.selection.main;
    return `${state.sliceDoc(0, head)}|${state.sliceDoc(head)}`;
  };
  newLine({ state, dispatch });
  expect(shown()).toBe(begun);
  // Sign by sign and as typed input, since the filter looks at no other event and at one character
  // behind the caret. For "- b", the "-" stands behind the given mark until the blank removes the
  // given one.
  for (const sign of typed) dispatch(state.update(state.replaceSelection(sign), { userEvent: "input.type" }));
  expect(shown()).toBe(done);
});

test.each([
  ["Room 5|", "Room 5\t|"],
  ["24. Dec|", "24. Dec\t|"],
  ["- one\n- two|", "- one\n  - two|"],
  ["1. |a", "  1. |a"],
  ["|a", "  |a"],
])("a tab in %j gives %j", (text, typed) => {
  const [doc, anchor] = [text.replace("|", ""), text.indexOf("|")];
  tab({
    state: EditorState.create({ doc, selection: { anchor } }),
    dispatch({ state }) {
      const { head } = state.selection.main;
      expect(`${state.sliceDoc(0, head)}|${state.sliceDoc(head)}`).toBe(typed);
    },
  });
  // The comparison sits in dispatch, so a command that dispatches nothing would pass without this
  // count.
  expect.assertions(1);
});

test("Tab passes a text on, and indents it only for whoever is writing", () => {
  const view = new EditorView({ doc: "# Rent", extensions: [listKeys], parent: document.body });
  const { contentDOM } = view;
  // dispatchEvent returns false once a handler has prevented the default, which is how a key that
  // the editor took shows.
  const press = (key: string, keyCode: number) =>
    contentDOM.dispatchEvent(new KeyboardEvent("keydown", { key, keyCode, bubbles: true, cancelable: true }));
  /** Whether the key leads to the next control. */
  const passes = () => press("Tab", 9);
  expect([passes(), view.state.doc.toString()]).toEqual([true, "# Rent"]);
  view.dispatch(view.state.replaceSelection("!"), { userEvent: "input.type" });
  expect([passes(), view.state.doc.toString()]).toEqual([false, "!\t# Rent"]);
  // The content never had the real focus, so the active element is another one and the writing
  // ends.
  contentDOM.dispatchEvent(new FocusEvent("blur"));
  expect(passes()).toBe(true);
  contentDOM.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, button: 1 }));
  expect(passes()).toBe(false);
  press("Escape", 27);
  expect(passes()).toBe(true);
  view.destroy();
});
