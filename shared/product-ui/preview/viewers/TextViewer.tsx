/*
 * Shows a file as text: Markdown rendered or as source, at the reader's choice, and anything else
 * as highlighted code. `useText` supplies the text, at once from a string or after reading a Blob,
 * and serves the markup viewer as well.
 */
import { useEffect, useState } from "react";
import { CopyButton } from "../../components/buttons/CopyButton.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { HighlightedCode } from "../../components/text/code/HighlightedCode.tsx";
import { useVisibleText } from "../../components/text/decidedText.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import type { ViewerProps } from "./types.ts";

/** Parsing more than this would freeze the page. */
const MAX_RENDERED_LENGTH = 200_000;

/**
 * Gives an empty string until the first Blob is read. When another Blob follows, the former text
 * stays until the new one is there.
 */
export function useText(content: string | Blob): string {
  const [read, setRead] = useState("");
  useEffect(() => {
    let active = true;
    if (content instanceof Blob) void content.text().then((text) => active && setRead(text));
    // Keeps a slow read of an earlier Blob from replacing the text of a later one.
    return () => void (active = false);
  }, [content]);
  return typeof content === "string" ? content : read;
}

export function TextViewer({ file, name, preview }: ViewerProps) {
  const t = useTranslate();
  const text = useText(preview.content);
  // Used for the code view alone; the copy button and the Markdown view get `text`.
  const shown = useVisibleText(text);
  const [view, setView] = useState<"rendered" | "source">("rendered");
  // The last ending in lower case: `notes.v2.MD` gives `md`, and a name without a dot gives
  // undefined.
  const extension = /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase();
  const isMarkdown = (extension === "md" || extension === "markdown") && text.length <= MAX_RENDERED_LENGTH;
  const choices = (["rendered", "source"] as const).map((value) => ({
    value,
    label: t(`desktop.workbench.preview.${value}`),
  }));
  return (
    <>
      <div className="flex shrink-0 items-center gap-2 px-2 pt-2 pl-4">
        {isMarkdown && (
          <SegmentedControl
            aria-label={t("desktop.workbench.preview.title")}
            choices={choices}
            value={view}
            onValueChange={setView}
          />
        )}
        <CopyButton text={text} className="ml-auto" />
      </div>
      {isMarkdown && view === "rendered" ? (
        <div tabIndex={0} className="min-h-0 grow overflow-y-auto px-5 py-3 -outline-offset-2">
          <AgentMarkdown kind="file" text={text} basePath={file.path} className="mx-auto max-w-200" />
        </div>
      ) : (
        <HighlightedCode
          code={shown}
          language={extension}
          className="min-h-0 grow overflow-y-auto px-4 pt-1 whitespace-pre-wrap"
        />
      )}
    </>
  );
}
