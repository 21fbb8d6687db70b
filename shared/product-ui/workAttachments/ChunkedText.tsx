/*
 * Shows the text loaded so far and adds further chunks, on a button press or by itself while a
 * cited passage hasn't been found. Each load starts at the offset where the last chunk ended and
 * joins its content to what is there. The longer text is then searched again, which either finds
 * the passage and shows it marked, or lets the effect start the next load.
 */
import { findEvidence, type AttachmentEvidenceTarget } from "@corvane/client-sdk/files/evidence.ts";
import { useEffect, useMemo, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useRefOncePer } from "../data/useOncePer.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { TextViewer } from "../preview/viewers/TextViewer.tsx";
import type { TextPreview } from "./types.ts";

/** A cited passage is looked for this far into a file. */
const MAX_SEARCHED_BYTES = 16 * 1024 * 1024;

const center = (element: Element) => element.scrollIntoView({ block: "center" });

interface ChunkedTextProps {
  readonly name: string;
  readonly source: TextPreview;
  readonly evidence?: AttachmentEvidenceTarget | undefined;
}

/** A text file, of which the reader loads as much as they need. */
export function ChunkedText({ name, source, evidence }: ChunkedTextProps) {
  const [t, format] = [useTranslate(), useFormat()];
  // The source seeds this state on mount only; a caller that shows another file has to give the
  // component a new key.
  const [{ content, nextOffset, totalBytes, sha256 }, setLoaded] = useState(source.chunk);
  const {
    mutate: loadMore,
    isPending,
    failure,
  } = useMutation(
    async () => {
      const next = await source.loadChunk({ offset: nextOffset, sha256 }, new AbortController().signal);
      // The offset and totals come from the new chunk, while content grows: "ab" followed by "cd"
      // becomes "abcd".
      setLoaded({ ...next, content: content + next.content });
    },
    { inlineError: true },
  );
  const scrollToPassage = useRefOncePer(evidence, center);
  const passage = useMemo(() => evidence && findEvidence(content, evidence), [content, evidence]);
  // The search ends at a match, at the end of the file or once 16 MiB are loaded. isPending keeps
  // it to one load at a time, and failure keeps a failing load from being repeated in a loop; the
  // button can still try again.
  const searches =
    evidence && !passage && nextOffset < Math.min(totalBytes, MAX_SEARCHED_BYTES) && !isPending && !failure;
  // Each load turns searches off while it is pending. If it ends without a match, searches turns
  // on again and the next load starts.
  useEffect(() => {
    if (searches) loadMore();
  }, [searches, loadMore]);

  return (
    <>
      {!passage ? (
        <TextViewer file={{ path: name }} name={name} preview={{ status: "ready", kind: "TEXT", content }} />
      ) : (
        <pre
          tabIndex={0}
          className="min-h-0 grow overflow-y-auto p-4 text-sm whitespace-pre-wrap select-text"
        >
          {content.slice(0, passage.start)}
          <mark ref={scrollToPassage} className="rounded-sm bg-warning-soft text-ink">
            {content.slice(passage.start, passage.end)}
          </mark>
          {content.slice(passage.end)}
        </pre>
      )}
      {nextOffset < totalBytes && (
        <div className="flex shrink-0 items-center justify-between gap-3 border-t border-line px-4 py-2 text-sm text-muted">
          <span role="status">
            {failure?.error instanceof Error
              ? failure.error.message
              : t("attachment.partShown", {
                  shown: format.bytes(nextOffset),
                  total: format.bytes(totalBytes),
                })}
          </span>
          <Button size="compact" busy={isPending} onClick={() => loadMore()}>
            {t("common.loadMore")}
          </Button>
        </div>
      )}
    </>
  );
}
