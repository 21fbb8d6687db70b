import { findMentionTokens, mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import {
  ATOMS,
  editorSelection,
  editorTextRange,
  editorValue,
  selectEditorTextRange,
  serializeEditorContent,
  type TextRange,
} from "./content.ts";
import { hasEditorMarkupChanged, renderEditorContent, type EditorVocabulary } from "./render.ts";

interface Snapshot {
  readonly value: string;
  readonly selection: TextRange;
}

const MAX_UNDO_STEPS = 200;
const TYPING_PAUSE_MS = 800;
/** What a terminal's log is copied with. */
// oxlint-disable-next-line no-control-regex
const TERMINAL_STYLE = /\u001b\[[\d;?]*[A-Za-z]/g;

/**
 * Keeps an editable element equal to the rendering of its value. The browser types and deletes; whatever
 * else it leaves behind is redrawn. That would break its undo stack, so the editor keeps its own. Nothing
 * touches the DOM while an input method composes.
 */
export class Editor {
  readonly root: HTMLElement;
  readonly #onChange: (value: string) => void;
  #vocabulary: EditorVocabulary = {};
  #current: Snapshot = { value: "", selection: [0, 0] };
  readonly #undo: Snapshot[] = [];
  readonly #redo: Snapshot[] = [];
  #lastEdit = { kind: "", at: 0 };
  #composing = false;

  constructor(root: HTMLElement, value: string, onChange: (value: string) => void) {
    this.root = root;
    this.#onChange = onChange;
    this.#show({ value, selection: [value.length, value.length] });
  }

  get isComposing(): boolean {
    return this.#composing;
  }

  /** Follows the owner's value, as an undoable step, and redraws chips for a new vocabulary. */
  update(value: string, vocabulary: EditorVocabulary): void {
    const { mentionGroups, commands } = this.#vocabulary;
    this.#vocabulary = vocabulary;
    if (this.#composing) return;
    if (value !== this.#current.value) this.#commit({ value, selection: [value.length, value.length] });
    else if (mentionGroups !== vocabulary.mentionGroups || commands !== vocabulary.commands)
      this.#show({ value, selection: this.#selection() });
  }

  focus(): void {
    const selection = this.#selection();
    this.root.focus();
    selectEditorTextRange(this.root, selection);
  }

  /** Call before the browser edits and when the caret moves, so that undo and `insert` find their place. */
  rememberSelection(): void {
    if (!this.#composing) this.#current = { ...this.#current, selection: this.#selection() };
  }

  setComposing(composing: boolean): void {
    this.rememberSelection();
    this.#composing = composing;
    if (!composing) this.readInput("composition");
  }

  /** Takes over what the browser has typed or deleted. */
  readInput(inputType: string): void {
    if (this.#composing) return;
    const value = editorValue(this.root);
    const next = { value, selection: this.#selection() };
    if (value === this.#current.value) return this.#show(next);
    this.#commit(next, inputType);
  }

  /** Replaces a range, by default the selection, and puts the caret after the new text. */
  insert(text: string, [start, end]: TextRange = this.#selection()): void {
    const { value } = this.#current;
    const caret = start + text.length;
    this.rememberSelection();
    this.root.focus();
    this.#commit({ value: value.slice(0, start) + text + value.slice(end), selection: [caret, caret] });
    this.#revealCaret();
  }

  /**
   * A pasted token cannot show one agent's name over another's id, and control characters, for which a message
   * would be refused, stay out.
   */
  paste(text: string): void {
    const withLineFeeds = text.replace(TERMINAL_STYLE, "").replace(/\r\n?/g, "\n");
    let pasted = toPlainText(withLineFeeds).replaceAll("\u00A0", " ");
    for (const { start, length, mention } of findMentionTokens(
      pasted,
      this.#vocabulary.mentionGroups,
    ).toReversed())
      pasted = pasted.slice(0, start) + mentionToken(mention) + pasted.slice(start + length);
    if (pasted !== "") this.insert(pasted);
  }

  /** The selection's text when it holds chips or emoji, which the browser would not copy as their text. */
  selectedAtomText(): string | undefined {
    const fragment = editorSelection(this.root)?.cloneContents();
    return fragment?.querySelector(ATOMS) ? serializeEditorContent(fragment) : undefined;
  }

  removeMentionChip(chip: Element): void {
    const range = document.createRange();
    range.selectNode(chip);
    const [start, end] = editorTextRange(this.root, range);
    this.insert("", [start, this.#current.value[end] === " " ? end + 1 : end]);
  }

  undo(): void {
    this.#travel(this.#undo, this.#redo);
  }

  redo(): void {
    this.#travel(this.#redo, this.#undo);
  }

  #travel(from: Snapshot[], to: Snapshot[]): void {
    const snapshot = from.pop();
    if (!snapshot) return;
    to.push(this.#current);
    this.#lastEdit = { kind: "", at: 0 };
    this.#show(snapshot);
    this.#onChange(snapshot.value);
    this.#revealCaret();
  }

  #selection(): TextRange {
    const range = editorSelection(this.root);
    return range ? editorTextRange(this.root, range) : this.#current.selection;
  }

  /** Uninterrupted typing or deleting is one step. */
  #commit(next: Snapshot, kind = ""): void {
    const at = performance.now();
    const last = this.#lastEdit;
    const continues =
      /^(?:insertText|deleteContent)/.test(kind) && kind === last.kind && at - last.at < TYPING_PAUSE_MS;
    if (!continues) this.#undo.push(this.#current);
    if (this.#undo.length > MAX_UNDO_STEPS) this.#undo.shift();
    this.#redo.length = 0;
    this.#lastEdit = { kind, at };
    this.#show(next, kind === "");
    this.#onChange(next.value);
  }

  #show({ value, selection: [start, end] }: Snapshot, movesCaret = false): void {
    const selection = [Math.min(start, value.length), Math.min(end, value.length)] as const;
    this.#current = { value, selection };
    const rendered = renderEditorContent(value, this.#vocabulary);
    const changed = hasEditorMarkupChanged(this.root, rendered);
    if (changed) this.root.replaceChildren(...rendered.childNodes);
    if ((changed || movesCaret) && document.activeElement === this.root)
      selectEditorTextRange(this.root, selection);
  }

  /** The browser scrolls to the caret only after its own edits. */
  #revealCaret(): void {
    const { root } = this;
    const { value, selection } = this.#current;
    if (selection[1] >= value.length) return root.scrollTo(0, root.scrollHeight);
    const caret = editorSelection(root)?.getBoundingClientRect();
    if (!caret?.height) return;
    const { top, bottom } = root.getBoundingClientRect();
    root.scrollBy(0, Math.max(0, caret.bottom - bottom) + Math.min(0, caret.top - top));
  }
}
