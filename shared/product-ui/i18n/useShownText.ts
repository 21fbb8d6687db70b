import type { Translate } from "@corvane/localization";
import { useState } from "react";
import { useTranslate } from "./useTranslate.ts";

/** A text before it is put into words, so that what stays on screen follows its reader's language. */
export type Wording = (translate: Translate) => string;

/** What holds sentences in its reader's language, such as an answer to an action. It goes when that changes. */
export function useWorded<Value>(): [Value | undefined, (value?: Value) => void] {
  const t = useTranslate();
  const [last, setLast] = useState<{ readonly value: Value | undefined; readonly t: Translate }>();
  return [last?.t === t ? last.value : undefined, (value) => setLast({ value, t })];
}

/** A sentence that stays until another takes its place, such as what is wrong with an input. */
export function useShownText(): [string | undefined, (text?: Wording | string) => void] {
  const t = useTranslate();
  const [said, say] = useWorded<string>();
  const [wording, setWording] = useState<{ readonly of: Wording }>();
  return [
    wording?.of(t) ?? said,
    (text) => {
      say(typeof text === "string" ? text : undefined);
      setWording(typeof text === "function" ? { of: text } : undefined);
    },
  ];
}
