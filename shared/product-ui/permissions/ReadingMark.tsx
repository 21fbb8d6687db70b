import { createContext, useContext, type RefCallback } from "react";

export const ReadingMarkContext = createContext<RefCallback<HTMLElement> | undefined>(undefined);

/** Stands where content that has to be seen before a decision is shown, once it has loaded. */
export function ReadingMark() {
  const mark = useContext(ReadingMarkContext);
  return mark && <div ref={mark} aria-hidden="true" className="absolute size-px" />;
}
