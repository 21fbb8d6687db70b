/*
 * Frames a piece of code with a header that holds its label and a copy button. The button gets the
 * code as it was passed in, whatever the highlighting makes of it. Language and meta share one
 * label, and whichever is missing leaves no stray space.
 */
import { use } from "react";
import { CopyButton } from "../../buttons/CopyButton.tsx";
import { cn } from "../../cn.ts";
import { DecidedTextContext } from "../decidedText.ts";
import { HighlightedCode } from "./HighlightedCode.tsx";

interface CodeBlockProps {
  readonly code: string;
  readonly language?: string | undefined;
  /** What else stands above the code. */
  readonly meta?: string | undefined;
}

export function CodeBlock({ code, language, meta }: CodeBlockProps) {
  // Inside this context long lines wrap, so that no part of them is hidden behind sideways
  // scrolling.
  const isDecided = use(DecidedTextContext);
  return (
    <div data-slot="code-block" className="min-w-0 overflow-clip rounded-lg border border-line bg-canvas">
      <div className="flex min-h-8 items-center justify-between border-b border-line pr-0.5 pl-3.5 text-xs text-muted select-none">
        <span className="min-w-0 wrap-anywhere">{[language, meta].filter(Boolean).join(" ")}</span>
        <CopyButton text={code} />
      </div>
      <HighlightedCode
        code={code}
        language={language}
        className={cn(isDecided && "wrap-anywhere whitespace-pre-wrap")}
      />
    </div>
  );
}
