import type { AvailableCommand } from "@corvane/client-sdk/workbench/agent.ts";
import { useLayoutEffect, useRef } from "react";
import { renderEditorContent } from "./editor/render.ts";

/** A sent message with the chips that it had in the editor. */
export function CommandText({
  text,
  commands,
}: {
  readonly text: string;
  readonly commands?: readonly AvailableCommand[] | undefined;
}) {
  const root = useRef<HTMLSpanElement>(null);
  // The added space makes a command at the very end count as finished.
  useLayoutEffect(
    () => root.current?.replaceChildren(...renderEditorContent(`${text} `, { commands }).childNodes),
    [text, commands],
  );
  return <span ref={root} className="whitespace-pre-wrap [&_.cvn-mention-chip\_\_remove]:hidden" />;
}
