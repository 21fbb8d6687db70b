import { completionStatus } from "@codemirror/autocomplete";
import { indentLess, indentMore, insertTab } from "@codemirror/commands";
import { deleteMarkupBackward, insertNewlineContinueMarkupCommand } from "@codemirror/lang-markdown";
import { syntaxTree } from "@codemirror/language";
import {
  Annotation,
  EditorSelection,
  EditorState,
  Prec,
  StateField,
  type ChangeSpec,
  type Extension,
  type StateCommand,
  type Transaction,
} from "@codemirror/state";
import { keymap, ViewPlugin, type Command, type ViewUpdate } from "@codemirror/view";

const goOn = insertNewlineContinueMarkupCommand({ nonTightLists: false });

/** As in "12. 5. Trip", which is no item within another. */
const DATE = /^\s*\d+\. +\d+\.\s/;

const goesOn = Annotation.define<true>();

/** Behind the last mark that came by itself. */
const givenMark = StateField.define<number>({
  create: () => -1,
  update(end, transaction) {
    if (transaction.annotation(goesOn)) return transaction.newSelection.main.head;
    return end < 0 ? end : transaction.changes.mapPos(end, -1);
  },
});

/** Whether an item that was still empty is none any more, and the list has ended with the one above. */
function isLeft({ startState: { doc }, newDoc, newSelection }: Transaction): boolean {
  const { text, number } = newDoc.lineAt(newSelection.main.head);
  const isBlank = (at: number) => at < 1 || at > newDoc.lines || newDoc.line(at).text.trim() === "";
  return newDoc.lines === doc.lines && text === "" && !isBlank(number - 1) && isBlank(number + 1);
}

/** Goes on with a list, and leaves the lines below alone: the new one's number may be taken away again. */
export const newLine: StateCommand = ({ state, dispatch }) =>
  !DATE.test(state.doc.lineAt(state.selection.main.head).text) &&
  goOn({
    state,
    dispatch(transaction) {
      const { main, ranges } = state.selection;
      if (ranges.length > 1) return dispatch(transaction);
      const changes: ChangeSpec[] = [];
      transaction.changes.iterChanges((from, to, _from, _to, insert) => {
        if (from <= main.to) changes.push({ from, to, insert });
      });
      const annotations = goesOn.of(true);
      let { selection } = transaction;
      if (isLeft(transaction)) {
        // Right below an item, the next text would be part of it.
        const { from } = state.doc.lineAt(main.head);
        changes.push({ from, insert: "\n" });
        selection = EditorSelection.single(transaction.newSelection.main.head + 1);
      }
      dispatch(state.update({ changes, selection, annotations, scrollIntoView: true, userEvent: "input" }));
    },
  });

/** What makes the items below count on from the one that gets its first word. */
function laterNumbers(state: EditorState): ChangeSpec[] {
  const { doc, selection } = state;
  const line = doc.lineAt(selection.main.head);
  const indent = /^[\s>]*(?=\d+[.)]\s+$)/.exec(line.text)?.[0].length;
  if (indent === undefined || selection.main.head !== line.to) return [];
  const item = syntaxTree(state).resolveInner(line.from + indent, 1).parent;
  const numberOf = ({ from }: { readonly from: number }) =>
    Number.parseInt(doc.sliceString(from, from + 10), 10);
  const first = item?.parent?.getChild("ListItem");
  // Others are dates, rooms or clauses.
  if (!item || !first || numberOf(first) !== 1) return [];
  const changes: ChangeSpec[] = [];
  let number = numberOf(item);
  for (let next = item.nextSibling; next && numberOf(next) === number; next = next.nextSibling) {
    const { from } = next;
    changes.push({ from, to: from + String(number).length, insert: String(number + 1) });
    number += 1;
  }
  return changes;
}

const MARK = /^\s*(?:[-*+]|\d{1,9}[.)])$/;

/** Whoever writes the marks of a list themselves would have each twice. */
function secondMark(state: EditorState): ChangeSpec[] {
  const { doc, selection } = state;
  const end = state.field(givenMark);
  const line = doc.lineAt(selection.main.head);
  if (end <= line.from || end > selection.main.head) return [];
  const typed = doc.sliceString(end, selection.main.head);
  const given = doc.sliceString(line.from, end);
  const mark = /(?:[-*+]|\d{1,9}[.)])\s+(?:\[ \]\s+)?$/.exec(given);
  if (!mark || !MARK.test(typed)) return [];
  // Blanks before the mark are the whole indent.
  const start = /^\s/.test(typed) ? given.lastIndexOf(">") + 1 : mark.index;
  return [{ from: line.from + start, to: end }];
}

const countOn = EditorState.transactionFilter.of((transaction) => {
  if (!transaction.isUserEvent("input.type")) return transaction;
  const { startState, newDoc } = transaction;
  const { head } = startState.selection.main;
  const typed = newDoc.sliceString(head, head + 1);
  // A number may be the line's own.
  if (/\d/.test(typed)) return transaction;
  const changes = typed === " " ? secondMark(startState) : laterNumbers(startState);
  return changes.length > 0 ? [transaction, { changes }] : transaction;
});

/** A number may be a date's or a room's, with columns behind it. */
const INDENTED = /^[\s>]*(?:[-*+]\s.*|\d{1,9}[.)]\s*)?$/;

/** Indents a line at its start, and a list's item; behind words it stands between columns, as in word processors. */
export const tab: StateCommand = (target) => {
  const { doc, selection } = target.state;
  const { head } = selection.main;
  const command = INDENTED.test(doc.sliceString(doc.lineAt(head).from, head)) ? indentMore : insertTab;
  return command(target);
};

/** Whether somebody has typed or clicked in the text since the focus came to it. */
const writing = ViewPlugin.fromClass(
  class {
    isWriting = false;
    update({ transactions }: ViewUpdate) {
      if (transactions.some((each) => each.isUserEvent("input") || each.isUserEvent("delete")))
        this.isWriting = true;
    }
  },
  {
    eventObservers: {
      mousedown() {
        this.isWriting = true;
      },
      blur(_event, { contentDOM }) {
        // Who comes back from another window goes on.
        if (document.activeElement !== contentDOM) this.isWriting = false;
      },
      keydown({ key }, { state }) {
        if (key === "Escape" && completionStatus(state) !== "active") this.isWriting = false;
      },
    },
  },
);

/** Whoever only passes the text with Tab leaves it as it was. */
const whileWriting =
  (command: StateCommand): Command =>
  (view) =>
    view.plugin(writing)?.isWriting === true && command(view);

export const listKeys: Extension = [
  givenMark,
  countOn,
  writing,
  Prec.high(
    keymap.of([
      { key: "Enter", run: newLine },
      { key: "Backspace", run: deleteMarkupBackward },
      { key: "Tab", run: whileWriting(tab), shift: whileWriting(indentLess) },
    ]),
  ),
];
