import { use, useState } from "react";
import { RemovableChip } from "../feedback/RemovableChip.tsx";
import { isPointerPressed } from "../overlays/pointerEvents.ts";
import { Input, SavingContext } from "./Input.tsx";
import { excessError } from "./limits.ts";
import { useSaveOnLeaving } from "./savedOnLeaving.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface WordsInputProps {
  readonly words: readonly string[];
  /** Outside of a form, it saves them, and resolves to whether that succeeded. */
  readonly onChange: (words: string[]) => void | Promise<boolean>;
  readonly placeholder: string;
  readonly maxWords?: number;
  /** Of one word. */
  readonly maxLength?: number;
  readonly autoFocus?: boolean;
}

const wordsOf = (text: string): string[] =>
  text
    // A table's cells come with tabs between them.
    .split(/[,，、;；\p{Cc}]/u)
    .map((word) => word.toWellFormed().trim())
    .filter(Boolean);

/** A new row of words would move the button away from under the pointer that has just left the field to press it. */
function onceReleased(add: () => void): void {
  if (isPointerPressed()) addEventListener("pointerup", add, { once: true });
  else add();
}

/** Words that are added one by one, or pasted together, with Enter or on leaving the field. */
export function WordsInput({
  words,
  onChange,
  placeholder,
  maxWords = 50,
  maxLength = 100,
  autoFocus,
}: WordsInputProps) {
  const t = useTranslate();
  const [text, setText] = useState("");
  const withTyped = (typed: string) => [...new Set([...words, ...wordsOf(typed)])];
  function problemOf(typed: string): string | undefined {
    const count = withTyped(typed).length;
    if (count > maxWords) return t("common.limits.entries", { max: maxWords, count });
    return excessError(wordsOf(typed).find(({ length }) => length > maxLength) ?? "", maxLength, t);
  }
  async function add(typed: string): Promise<boolean> {
    if (problemOf(typed) !== undefined) return false;
    const next = withTyped(typed);
    setText("");
    if (next.length === words.length) return true;
    const isSaved = (await onChange(next)) !== false;
    if (!isSaved) setText((current) => current || typed);
    return isSaved;
  }
  const isInForm = use(SavingContext) !== undefined;
  const { saveNow } = useSaveOnLeaving(isInForm || text === "" ? undefined : text, add);
  const addNow = isInForm ? () => void add(text) : saveNow;
  return (
    <div className="grid gap-2">
      {words.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {words.map((word) => (
            <RemovableChip
              key={word}
              removeLabel={t("common.removeNamed", { name: word })}
              onRemove={() => void onChange(words.filter((each) => each !== word))}
            >
              <span className="truncate">{word}</span>
            </RemovableChip>
          ))}
        </div>
      )}
      <Input
        autoFocus={autoFocus}
        value={text}
        placeholder={placeholder}
        disabled={text === "" && words.length >= maxWords}
        problem={problemOf(text)}
        onValueChange={setText}
        onEnter={addNow}
        onBlur={() => onceReleased(addNow)}
      />
    </div>
  );
}
