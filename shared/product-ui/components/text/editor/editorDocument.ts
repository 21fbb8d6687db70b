import { autocompletion } from "@codemirror/autocomplete";
import { EditorState, Text, Transaction, type Extension, type StateEffect } from "@codemirror/state";
import { EditorView } from "@codemirror/view";

const normalized = (text: string) => (text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text);

/** Only what differs, so that the caret, the marks and the place in the text stay. */
function difference(before: string, after: string) {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  return { from: start, to: before.length - end, insert: after.slice(start, after.length - end) };
}

/** For a view without a text, in which the timers of the last one may still run out. */
const emptyState = () => EditorState.create({ extensions: autocompletion() });

/** Creating a view takes longer than showing another text in one. */
let spareView: EditorView | undefined;

/** A text that is being edited. It outlives the views that show it, with its history and its place. */
export class EditorDocument {
  readonly #lineBreak: string;
  #state: EditorState;
  #view: EditorView | undefined;
  #detach: (() => void) | undefined;
  #scroll: StateEffect<unknown> | undefined;
  #place = 0;

  constructor(text: string, extensions: Extension, onChange: () => void) {
    this.#lineBreak = text.includes("\r\n") ? "\r\n" : "\n";
    const doc = normalized(text);
    // In a new note, which is a heading alone, the text goes below it.
    const anchor = /^# [^\n]*\n+$/.test(doc) ? doc.length : 0;
    this.#state = EditorState.create({
      // Faster than its own search for every kind of line break.
      doc: Text.of(doc.split("\n")),
      selection: { anchor },
      extensions: [
        extensions,
        EditorView.updateListener.of(({ docChanged, changes, state }) => {
          this.#state = state;
          if (!docChanged) return;
          this.#place = changes.mapPos(this.#place);
          this.#scroll = this.#scroll?.map(changes);
          onChange();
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
    // Faster than a slice, which is put together from its lines only when it is sent.
    return this.#state.doc.toJSON().join(this.#lineBreak);
  }

  /** One view at a time: whatever showed the text before no longer does. */
  attach(parent: Element): () => void {
    this.#detach?.();
    const view = spareView ?? new EditorView();
    spareView = undefined;
    parent.append(view.dom);
    view.setState(this.#state);
    if (this.#scroll) view.dispatch({ effects: this.#scroll });
    this.#view = view;
    // Asked for when the view goes, the page would have to be laid out for it.
    const onScroll = () => {
      this.#place = this.place;
      this.#scroll = view.scrollSnapshot();
    };
    view.scrollDOM.addEventListener("scroll", onScroll, { passive: true });
    const detach = () => {
      if (this.#detach !== detach) return;
      this.#detach = undefined;
      view.scrollDOM.removeEventListener("scroll", onScroll);
      this.#view = undefined;
      view.dom.remove();
      if (spareView) return view.destroy();
      spareView = view;
      // The next text may be shown at once, and takes the place of this one.
      queueMicrotask(() => spareView === view && view.setState(emptyState()));
    };
    this.#detach = detach;
    return detach;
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
