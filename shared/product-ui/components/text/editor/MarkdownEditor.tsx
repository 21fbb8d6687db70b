import { useLayoutEffect, useRef } from "react";
import { cn } from "../../cn.ts";
import type { EditorDocument } from "./editorDocument.ts";

interface MarkdownEditorProps {
  readonly document: EditorDocument;
  readonly autoFocus?: boolean | undefined;
  readonly className?: string;
}

/** Fills its container, and scrolls by itself. */
export function MarkdownEditor({ document, autoFocus = false, className }: MarkdownEditorProps) {
  const host = useRef<HTMLDivElement>(null);
  const focusesFirst = useRef(autoFocus);
  useLayoutEffect(() => {
    if (!host.current) return;
    const detach = document.attach(host.current);
    if (focusesFirst.current) document.focus();
    return detach;
  }, [document]);
  return (
    <div ref={host} data-slot="markdown-editor" className={cn("flex min-h-0 grow flex-col", className)} />
  );
}
