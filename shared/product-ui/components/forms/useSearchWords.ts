import { useEffect, useEffectEvent, useRef, useState, type RefObject } from "react";

/** Words that a link to a page brings along for its search. It is a new object each time they are asked for. */
export interface GivenSearch {
  readonly words: string;
}

/**
 * What a search field in `field` holds. Given words take the place of what was typed, and the field the focus, once
 * `reveal` has made room for it.
 */
export function useSearchWords(
  given: GivenSearch | undefined,
  field: RefObject<HTMLElement | null>,
  reveal?: () => void,
) {
  const [words, setWords] = useState(given?.words ?? "");
  const [taken, setTaken] = useState(given);
  if (taken !== given) {
    setTaken(given);
    if (given) setWords(given.words);
  }
  const revealed = useRef<GivenSearch>(undefined);
  const show = useEffectEvent(() => reveal?.());
  useEffect(() => {
    // A tab that is shown again keeps its focus.
    if (!given || revealed.current === given) return;
    revealed.current = given;
    show();
    requestAnimationFrame(() => field.current?.querySelector("input")?.focus());
  }, [given, field]);
  return [words, setWords] as const;
}
