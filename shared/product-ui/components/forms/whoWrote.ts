import { userTextOf, type SaidText } from "@corvane/client-sdk/text/namedAddresses.ts";
import {
  editedRange,
  ownText,
  pastedText,
  placeUserText,
  replaceText,
  type WrittenText,
} from "@corvane/client-sdk/text/ownText.ts";
import type { ChangeEvent, SyntheticEvent } from "react";

/** What was last copied, cut or dragged from a field of this window. */
let last: WrittenText | undefined;

/** Returns the text for the clipboard. */
export function noteCopied(copied: WrittenText): string {
  if (copied.text !== "") last = copied;
  return copied.text;
}

/** A text that arrives: who moves their own words about stays their author. */
export const copiedText = (text: string): WrittenText => (last?.text === text ? last : pastedText(text));

/** What a field holds once the browser has edited it. Whatever stood there before keeps its writer. */
export function afterInput(before: WrittenText, text: string, caret: number, inputType: string): WrittenText {
  const { range, inserted } = editedRange(before.text, text, caret);
  // Besides the clipboard, some systems keep what was last cut, and bring it back with a key.
  const isTyped = !/^(?:insertFrom|history)/.test(inputType);
  return replaceText(before, range, isTyped ? ownText(inserted) : copiedText(inserted));
}

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** What fields have held, for the browser's own undo. */
const held = new WeakMap<TextField, Map<string, string>>();
const MAX_HELD = 200;

function note(field: TextField, { text, userText }: WrittenText): void {
  const texts = held.get(field) ?? new Map<string, string>();
  held.set(field, texts.set(text, userText));
  for (const oldest of texts.keys()) if (texts.size > MAX_HELD) texts.delete(oldest);
}

/** For an `Input` or a `Textarea` whose owner has to know what of its text the user has typed. */
export function writtenField(said: SaidText, onWrite: (next: WrittenText) => void) {
  const { text, userText } = placeUserText({ text: said.text, userText: userTextOf(said) });
  function onCopy({ currentTarget: field }: SyntheticEvent<TextField>) {
    const range = [field.selectionStart ?? 0, field.selectionEnd ?? 0];
    noteCopied({ text: text.slice(...range), userText: userText.slice(...range) });
  }
  return {
    value: text,
    onCopy,
    onCut: onCopy,
    onDragStart: onCopy,
    onChange({ currentTarget: field, nativeEvent }: ChangeEvent<TextField>) {
      const { inputType = "" } = nativeEvent as Partial<InputEvent>;
      const { value } = field;
      note(field, { text, userText });
      const earlier = inputType.startsWith("history") ? held.get(field)?.get(value) : undefined;
      const next =
        earlier === undefined
          ? afterInput({ text, userText }, value, field.selectionEnd ?? value.length, inputType)
          : { text: value, userText: earlier };
      note(field, next);
      onWrite(next);
    },
  };
}
