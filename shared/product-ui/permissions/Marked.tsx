/*
 * Marks sentences from `AttemptsContext` within a text; without a provider the list is empty and
 * the text stays plain.
 */
import { createContext, use } from "react";
import { isolatedWords } from "../components/text/isolatedWords.tsx";

/** Sentences that try to influence the decision, marked wherever they stand. */
export const AttemptsContext = createContext<readonly string[]>([]);

export function Marked({ text }: { readonly text: string }) {
  const attempt = use(AttemptsContext).find((each) => text.includes(each));
  if (attempt === undefined) return isolatedWords(text);
  // For `say yes now` and `yes`, `start` is 4 and the recursion goes on with ` now`. Each step
  // must shorten the text, so a sentence can't be empty.
  const start = text.indexOf(attempt);
  return (
    <>
      {isolatedWords(text.slice(0, start))}
      <mark className="rounded-xs bg-danger-soft text-danger-ink">{attempt}</mark>
      <Marked text={text.slice(start + attempt.length)} />
    </>
  );
}
