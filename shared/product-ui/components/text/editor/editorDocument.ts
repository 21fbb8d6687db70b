import { EditorState, Transaction, type Extension, type StateEffect, type Text } from "@codemirror/state";
import { EditorView } from "@codemirror/view";

const normalized = (text: string) => text.replace(/\r\n?/g, "\n");

/** Only what differs, so that the caret, the marks and the place in the text stay. */
function difference(before: string, after: string) {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  return { from: start, to: before.length - end, insert: after.slice(start, after.length - end) };
}

/** A text that is being edited. It outlives the views that show it, with its history and its place. */
export class EditorDocument {
  readonly #lineBreak: string;
  #state: EditorState;
  #view: EditorView | undefined;
  #scroll: StateEffect<unknown> | undefined;
  #place = 0;

  constructor(text: string, extensions: Extension, onChange: () => void) {
    this.#lineBreak = text.includes("\r\n") ? "\r\n" : "\n";
    this.#state = EditorState.create({
      doc: normalized(text),
      extensions: [
        extensions,
        EditorView.updateListener.of(({ docChanged, state }) => {
          this.#state = state;
          if (docChanged) onChange();
        }),
      ],
    });
  }

  /** Each change makes a new object. */
  get content(): Text {
    return this.#state.doc;
  }

  /** As it is written into the file, with the line breaks that it came with. */
  get text(): string {
    return this.#state.doc.sliceString(0, this.#state.doc.length, this.#lineBreak);
  }

  attach(parent: Element): () => void {
    const view = new EditorView({
      state: this.#state,
      parent,
      ...(this.#scroll && { scrollTo: this.#scroll }),
    });
    this.#view = view;
    return () => {
      this.#place = this.place;
      this.#scroll = view.scrollSnapshot();
      this.#view = undefined;
      view.destroy();
    };
  }

  /** What comes from outside is no step that the user could undo. */
  replaceText(text: string, isUndoable: boolean): void {
    const change = {
      changes: difference(this.#state.doc.toString(), normalized(text)),
      annotations: Transaction.addToHistory.of(isUndoable),
    };
    if (this.#view) this.#view.dispatch(change);
    else this.#state = this.#state.update(change).state;
  }

  focus(): void {
    this.#view?.focus();
  }

  /** Where the paragraph at the top begins: in the view, or in the next one. */
  get place(): number {
    const view = this.#view;
    if (!view) return this.#place;
    return view.lineBlockAtHeight(Math.max(0, view.scrollDOM.scrollTop - view.documentPadding.top)).from;
  }

  set place(position: number) {
    this.#place = Math.min(position, this.#state.doc.length);
    this.#scroll = EditorView.scrollIntoView(this.#place, { y: "start" });
  }
}
