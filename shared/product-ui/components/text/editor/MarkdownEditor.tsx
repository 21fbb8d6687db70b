/*
 * Gives an EditorDocument its place in the page: the effect attaches it to the host element before
 * the browser paints, and detaches it when the component goes or gets another document.
 */
import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { cn } from "../../cn.ts";
import type { EditorDocument } from "./editorDocument.ts";

interface MarkdownEditorProps {
  readonly document: EditorDocument;
  /** Asked each time a text is shown. */
  readonly takesFocus?: (() => boolean) | undefined;
  readonly className?: string;
}

/** Fills its container, and scrolls by itself. */
export function MarkdownEditor({ document, takesFocus, className }: MarkdownEditorProps) {
  const host = useRef<HTMLDivElement>(null);
  // An effect event, so that a new callback on a later render doesn't attach the text again.
  const asksForFocus = useEffectEvent(() => takesFocus?.() ?? false);
  useLayoutEffect(() => {
    if (!host.current) return;
    const detach = document.attach(host.current);
    if (asksForFocus()) document.focus();
    return detach;
  }, [document]);
  return (
    <div ref={host} data-slot="markdown-editor" className={cn("flex min-h-0 grow flex-col", className)} />
  );
}
