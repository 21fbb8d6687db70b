import { findMentionTokens, mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { placeUserText, replaceText, type WrittenText } from "@corvane/client-sdk/text/ownText.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { afterInput, copiedText, noteCopied } from "../../components/forms/whoWrote.ts";
import {
  editorSelection,
  editorTextRange,
  editorValue,
  selectEditorTextRange,
  type TextRange,
} from "./content.ts";
import { hasEditorMarkupChanged, renderEditorContent, type EditorVocabulary } from "./render.ts";

interface Snapshot extends WrittenText {
  readonly selection: TextRange;
}

/** Without `userText` the owner doesn't ask who has written what. */
export interface EditedText {
  readonly text: string;
  readonly userText: string | undefined;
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
  readonly #onChange: (written: WrittenText) => void;
  #vocabulary: EditorVocabulary = {};
  #current: Snapshot = { text: "", userText: "", selection: [0, 0] };
  readonly #undo: Snapshot[] = [];
  readonly #redo: Snapshot[] = [];
  #lastEdit = { kind: "", at: 0 };
  #composing = false;
  #asksWhoWrote = false;

  constructor(root: HTMLElement, written: EditedText, onChange: (written: WrittenText) => void) {
    this.root = root;
    this.#onChange = onChange;
    this.#show(this.#startFrom(written));
  }

  get isComposing(): boolean {
    return this.#composing;
  }

  /** Follows the owner's value, as an undoable step, and redraws chips for a new vocabulary. */
  update(written: EditedText, vocabulary: EditorVocabulary): void {
    const { mentionGroups, commands, callsWhoIsPasted } = this.#vocabulary;
    this.#vocabulary = vocabulary;
    if (this.#composing) return;
    const isRedrawn =
      mentionGroups !== vocabulary.mentionGroups ||
      commands !== vocabulary.commands ||
      callsWhoIsPasted !== vocabulary.callsWhoIsPasted;
    const { text, userText } = this.#current;
    if (written.text !== text) return this.#commit(this.#startFrom(written));
    const known = placeUserText({ text, userText: written.userText ?? userText });
    if (isRedrawn || known.userText !== userText) this.#show({ ...known, selection: this.#selection() });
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
    const text = editorValue(this.root);
    const selection = this.#selection();
    if (text === this.#current.text) return this.#show({ ...this.#current, selection });
    this.#commit({ ...afterInput(this.#current, text, selection[1], inputType), selection }, inputType);
  }

  /** Replaces a range, by default the selection, and puts the caret after the new text. */
  insert(text: string, range: TextRange = this.#selection(), userText = text): void {
    const caret = range[0] + text.length;
    this.rememberSelection();
    this.root.focus();
    this.#commit({ ...replaceText(this.#current, range, { text, userText }), selection: [caret, caret] });
    this.#revealCaret();
  }

  /**
   * A pasted token cannot show one agent's name over another's id, and control characters, for which a message
   * would be refused, stay out.
   */
  paste(text: string): void {
    const withLineFeeds = text.replace(TERMINAL_STYLE, "").replace(/\r\n?|[\v\f]/g, "\n");
    let pasted = toPlainText(withLineFeeds).replaceAll("\u00A0", " ");
    for (const { start, length, mention } of findMentionTokens(
      pasted,
      this.#vocabulary.mentionGroups,
    ).toReversed())
      pasted = pasted.slice(0, start) + mentionToken(mention) + pasted.slice(start + length);
    if (pasted !== "") this.insert(pasted, undefined, copiedText(pasted).userText);
  }

  /** The selection as it is written: the browser would copy chips and emoji otherwise. */
  copySelection(): string {
    const { text, userText } = this.#current;
    const selected = editorSelection(this.root);
    const range = selected ? editorTextRange(this.root, selected) : [0, 0];
    return noteCopied({ text: text.slice(...range), userText: userText.slice(...range) });
  }

  removeMentionChip(chip: Element): void {
    const range = document.createRange();
    range.selectNode(chip);
    const [start, end] = editorTextRange(this.root, range);
    this.insert("", [start, this.#current.text[end] === " " ? end + 1 : end]);
  }

  undo(): void {
    this.#travel(this.#undo, this.#redo);
  }

  redo(): void {
    this.#travel(this.#redo, this.#undo);
  }

  #startFrom({ text, userText }: EditedText): Snapshot {
    this.#asksWhoWrote = userText !== undefined;
    return { ...placeUserText({ text, userText: userText ?? "" }), selection: [text.length, text.length] };
  }

  #travel(from: Snapshot[], to: Snapshot[]): void {
    const snapshot = from.pop();
    if (!snapshot) return;
    to.push(this.#current);
    this.#lastEdit = { kind: "", at: 0 };
    this.#show(snapshot);
    this.#onChange(snapshot);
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
    this.#onChange(next);
  }

  #show({ text, userText, selection: [start, end] }: Snapshot, movesCaret = false): void {
    const selection = [Math.min(start, text.length), Math.min(end, text.length)] as const;
    this.#current = { text, userText, selection };
    const rendered = renderEditorContent(text, this.#vocabulary, this.#asksWhoWrote ? userText : text);
    const changed = hasEditorMarkupChanged(this.root, rendered);
    if (changed) this.root.replaceChildren(...rendered.childNodes);
    if ((changed || movesCaret) && document.activeElement === this.root)
      selectEditorTextRange(this.root, selection);
  }

  /** The browser scrolls to the caret only after its own edits. */
  #revealCaret(): void {
    const { root } = this;
    const { text, selection } = this.#current;
    if (selection[1] >= text.length) return root.scrollTo(0, root.scrollHeight);
    const caret = editorSelection(root)?.getBoundingClientRect();
    if (!caret?.height) return;
    const { top, bottom } = root.getBoundingClientRect();
    root.scrollBy(0, Math.max(0, caret.bottom - bottom) + Math.min(0, caret.top - top));
  }
}
