import { CopyButton } from "../../buttons/CopyButton.tsx";
import { HighlightedCode } from "./HighlightedCode.tsx";

export function CodeBlock({
  code,
  language,
}: {
  readonly code: string;
  readonly language?: string | undefined;
}) {
  return (
    <div data-slot="code-block" className="min-w-0 overflow-clip rounded-lg border border-line bg-canvas">
      <div className="flex h-8 items-center justify-between border-b border-line pr-0.5 pl-3.5 text-xs text-muted select-none">
        <span className="truncate">{language}</span>
        <CopyButton text={code} />
      </div>
      <HighlightedCode code={code} language={language} />
    </div>
  );
}
