import { autocompletion } from "@codemirror/autocomplete";
import {
  EditorState,
  Text,
  Transaction,
  type ChangeDesc,
  type Extension,
  type StateEffect,
  type TransactionSpec,
} from "@codemirror/state";
import { EditorView, type ViewUpdate } from "@codemirror/view";
import { isUntitled } from "@corvane/client-sdk/personalWiki/paths.ts";
import { pastedPlainText } from "@corvane/client-sdk/validation/values.ts";

/** More than a page. To split a long text into its lines takes longer than to draw this much of it. */
const BEGINNING_LENGTH = 20_000;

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
  /** What the state doesn't hold yet, until the beginning is in view. */
  #rest: string | undefined;
  #version = 0;
  /** The text as it was last asked for, and what has changed since. */
  #text: string;
  #changes: ChangeDesc | undefined;
  #view: EditorView | undefined;
  #detach: (() => void) | undefined;
  #scroll: StateEffect<unknown> | undefined;
  #place = 0;
  #isCompleting = false;

  constructor(text: string, extensions: Extension, onChange: () => void) {
    this.#lineBreak = text.includes("\r\n") ? "\r\n" : "\n";
    this.#text = normalized(text);
    const end = this.#text.indexOf("\n", BEGINNING_LENGTH);
    const beginning = end < 0 ? this.#text : this.#text.slice(0, end);
    if (end >= 0) this.#rest = this.#text.slice(end);
    // A new note is a heading alone. What is typed gives it a title, or goes below the one that it has.
    const heading = /^# ([^\n]*)\n+$/.exec(beginning)?.[1];
    const isUnnamed = heading !== undefined && isUntitled(heading);
    const selection = isUnnamed
      ? { anchor: 2, head: 2 + heading.length }
      : { anchor: heading === undefined ? 0 : beginning.length };
    this.#state = EditorState.create({
      // Faster than its own search for every kind of line break.
      doc: Text.of(beginning.split("\n")),
      selection,
      extensions: [
        extensions,
        // A file that holds a null can't be saved, and a slide's lines would run together.
        EditorView.clipboardInputFilter.of((text) => pastedPlainText(text)),
        EditorView.updateListener.of((update) => {
          if (this.#take(update)) onChange();
        }),
        // Whoever types or selects has all of it.
        EditorView.domEventHandlers({ focus: () => this.#complete() }),
      ],
    });
  }

  /** Whether the text is another one now. */
  #take({ state, docChanged, changes }: Pick<ViewUpdate, "state" | "docChanged" | "changes">): boolean {
    this.#state = state;
    if (!docChanged || this.#isCompleting) return false;
    this.#version += 1;
    this.#changes = this.#changes?.composeDesc(changes) ?? changes.desc;
    this.#place = changes.mapPos(this.#place);
    this.#scroll = this.#scroll?.map(changes);
    return true;
  }

  #dispatch(change: TransactionSpec): void {
    if (this.#view) this.#view.dispatch(change);
    else this.#take(this.#state.update(change));
  }

  #complete(): void {
    const rest = this.#rest;
    if (rest === undefined) return;
    this.#rest = undefined;
    // A box that was ticked meanwhile has changed a shorter text.
    this.#readText();
    this.#isCompleting = true;
    this.#dispatch({
      changes: { from: this.#state.doc.length, insert: Text.of(rest.split("\n")) },
      annotations: Transaction.addToHistory.of(false),
    });
    this.#isCompleting = false;
  }

  /** Another one after each change of the text. */
  get version(): number {
    return this.#version;
  }

  /** Each change makes a new object. */
  get content(): Text {
    this.#complete();
    return this.#state.doc;
  }

  /** With simple line breaks. To put a long text together from its lines would hold up whoever types. */
  #readText(): string {
    const [last, { doc }] = [this.#text, this.#state];
    let [text, end] = ["", 0];
    this.#changes?.iterChangedRanges((from, to, newFrom, newTo) => {
      text += last.slice(end, from) + doc.sliceString(newFrom, newTo);
      end = to;
    });
    this.#changes = undefined;
    this.#text = text + last.slice(end);
    return this.#text;
  }

  /** As it is written into the file, with the line breaks that it came with. */
  get text(): string {
    const text = this.#readText();
    return this.#lineBreak === "\n" ? text : text.replaceAll("\n", this.#lineBreak);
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
    if (this.#rest !== undefined) requestAnimationFrame(() => setTimeout(() => this.#complete()));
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
    this.#complete();
    this.#dispatch({
      changes: difference(this.#readText(), normalized(text)),
      annotations: Transaction.addToHistory.of(isUndoable),
    });
  }

  /** Whether somebody is writing in the first line. */
  get isAtTitle(): boolean {
    const { doc, selection } = this.#state;
    return this.#view?.hasFocus === true && selection.main.head <= doc.line(1).to;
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
    this.#place = Math.min(position, this.content.length);
    this.#scroll = EditorView.scrollIntoView(this.#place, { y: "start" });
  }
}
