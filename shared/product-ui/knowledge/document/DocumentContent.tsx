/*
 * Shows a document's content in the form that suits it: laid-out pages in a frame, an image, a
 * recording, or text. `DocumentContent` first decides whether the parsed text will do; otherwise
 * it opens a preview, and `Original` picks the viewer by the provider that comes back. While an
 * office file is being opened, its passages stand in for it if they belong to the wanted revision.
 * Where no viewer can show the file, a message appears with a download link, unless downloads are
 * barred.
 */
import type { KnowledgeDocument, KnowledgePreview } from "@corvane/client-sdk/knowledge/records.ts";
import Download from "lucide-react/icons/download";
import FileQuestion from "lucide-react/icons/file-question-mark";
import { useEffect, useRef, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import type { DocumentView } from "../../preview/documents/DocumentViewSwitch.tsx";
import { watchFrameFailure } from "../../preview/documents/frameMessages.ts";
import { SandboxedFrame } from "../../preview/SandboxedFrame.tsx";
import { MediaViewer } from "../../preview/viewers/MediaViewer.tsx";
import { VisibleText } from "../../components/text/decidedText.ts";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { ReadingMark } from "../../permissions/ReadingMark.tsx";
import { KNOWLEDGE_CONTENT, useKnowledge } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { PassageText, TextSkeleton } from "./PassageText.tsx";
import { Recording, type PlayStart } from "./Recording.tsx";
import { useFoundWords } from "./useFoundWords.ts";

/**
 * Kinds whose passages are shown while the preview is pending. A PDF isn't among them, so it waits
 * behind the skeleton.
 */
const OFFICE_KINDS: readonly string[] = ["document", "sheet", "slides"];
const LAID_OUT_KINDS: readonly string[] = [...OFFICE_KINDS, "pdf"];

/** Whether the file's own look can hide some of the text that is searched, and that agents read. */
export const isLaidOut = ({ kind }: KnowledgeDocument): boolean => LAID_OUT_KINDS.includes(kind);

interface DocumentContentProps {
  readonly document: KnowledgeDocument;
  /** The one that the member sees, unless given. */
  readonly revision?: number | undefined;
  /**
   * A wish rather than a guarantee: "text" takes effect only once the document is parsed and is
   * either text or of a laid-out kind. Otherwise the original is shown.
   */
  readonly view: DocumentView;
  /** Where its text opens. */
  readonly passage?: number | undefined;
  /** To be marked in its text. */
  readonly words?: string | undefined;
  readonly start?: PlayStart | undefined;
}

function PlainText({ document, revision, words = "" }: Omit<DocumentContentProps, "view">) {
  const { client } = useKnowledge();
  const text = useQuery({
    key: [KNOWLEDGE_CONTENT, "text", document.id, revision ?? document.rowVersion],
    load: () => client.api.getKnowledgeText(document.id, revision),
  });
  // The element sits outside `AsyncView`, so the ref is already set while the text is still
  // loading. It is also what scrolls, and `tabIndex` lets the keyboard reach it.
  const root = useRef<HTMLDivElement>(null);
  useFoundWords(root, words);
  return (
    <div ref={root} tabIndex={0} className="min-h-0 grow overflow-y-auto -outline-offset-2">
      <AsyncView query={text} errors={knowledgeErrors} skeleton={<TextSkeleton />}>
        {({ text: content, mediaType }) => (
          <div className="mx-auto max-w-184 px-6 py-5 leading-6">
            <ReadingMark />
            {mediaType === "text/markdown" ? (
              <AgentMarkdown kind="note" text={content} />
            ) : (
              <p className="break-words whitespace-pre-wrap">
                <VisibleText text={content} />
              </p>
            )}
          </div>
        )}
      </AsyncView>
    </div>
  );
}

export function DownloadLink({ url }: { readonly url: string }) {
  const t = useTranslate();
  // Only an explicit false hides the link; where `canDownload` is left out, downloading is
  // allowed.
  if (useKnowledge().canDownload === false) return undefined;
  return (
    <Button asChild>
      <a href={url} target="_blank" rel="noopener noreferrer">
        <Download aria-hidden="true" className="size-4" />
        {t("common.download")}
      </a>
    </Button>
  );
}

function LaidOutPages({ url, title, downloadUrl }: Record<"url" | "title" | "downloadUrl", string>) {
  const t = useTranslate();
  // Holds the URL that failed instead of a flag. After a failure of one URL, a different one no
  // longer matches, so its frame is tried at once without any reset.
  const [failedUrl, setFailedUrl] = useState<string>();
  // The callback records the URL for which it was set up, so a late failure of an earlier frame
  // can't replace the current one.
  useEffect(() => watchFrameFailure(url, () => setFailedUrl(url)), [url]);
  if (failedUrl !== url) return <SandboxedFrame title={title} url={url} followsTheme />;
  return (
    <EmptyState
      icon={FileQuestion}
      title={t("knowledgeCenter.documentOpenFailed")}
      action={<DownloadLink url={downloadUrl} />}
    />
  );
}

function Original({
  preview,
  ...content
}: Omit<DocumentContentProps, "view"> & { readonly preview: KnowledgePreview }) {
  const t = useTranslate();
  const { canDownload = true } = useKnowledge();
  const { document } = content;
  const { provider, frameUrl = "", mediaKind, downloadUrl, title } = preview;
  switch (provider) {
    case "text":
      return <PlainText {...content} />;
    case "image":
      return (
        <MediaViewer
          file={{ path: document.fileName }}
          name={title}
          preview={{ status: "ready", kind: "IMAGE", content: frameUrl }}
        />
      );
    case "media":
      // The key remounts the player when the URL changes, so that no state of one recording
      // carries over to the next.
      return <Recording key={frameUrl} url={frameUrl} isFilm={mediaKind === "video"} {...content} />;
    case "html":
      return <LaidOutPages url={frameUrl} title={title} downloadUrl={downloadUrl} />;
    case "none":
      // Without a viewer, parsed text can take the place of the file, but not of a picture, so
      // images go straight to the message below.
      if (document.kind !== "image") {
        const { parseStatus } = document.fileMeta;
        if (parseStatus === "ready") return <PassageText {...content} />;
        if (parseStatus === "pending") {
          return (
            <LoadingState>
              <TextSkeleton />
            </LoadingState>
          );
        }
      }
      // Reached by images, and by other documents whose parsing is neither ready nor pending. The
      // wording follows `canDownload`, because the link renders nothing where downloads are
      // barred.
      return (
        <EmptyState
          icon={FileQuestion}
          title={t(`knowledgeCenter.${canDownload ? "officePreviewUnavailable" : "documentOpenFailed"}`)}
          action={<DownloadLink url={downloadUrl} />}
        />
      );
  }
}

/** Whether it is shown as text, which loads by itself. */
const isRead = ({ provider }: KnowledgePreview, { kind, fileMeta }: KnowledgeDocument): boolean =>
  provider === "text" || (provider === "none" && kind !== "image" && fileMeta.parseStatus === "ready");

/** Opens the file for the member. What it returns lasts, so a document that changes meanwhile stays on screen. */
function usePreview(
  { id, revision: newest, publishedRevision }: KnowledgeDocument,
  revision: number | undefined,
  enabled: boolean,
) {
  const { client } = useKnowledge();
  const locale = useLocale();
  return useQuery({
    key: [KNOWLEDGE_CONTENT, "preview", id, revision ?? [newest, publishedRevision]],
    // Without a given revision the key holds both the newest and the published one, so a change of
    // either opens the file again; with one, only that number counts. The theme is read from the
    // page at the moment of opening.
    load: () =>
      client.api.openKnowledgeDocument(id, {
        locale,
        theme: window.document.documentElement.dataset["theme"] === "dark" ? "dark" : "light",
        ...(revision !== undefined && { revision }),
      }),
    enabled,
    staleMs: Infinity,
  });
}

export function DocumentContent({
  view,
  onRead,
  ...content
}: DocumentContentProps & {
  /** The member has begun to read the text that stands in for the original. */
  readonly onRead?: () => void;
}) {
  const { document, revision } = content;
  const { kind, fileMeta, parsedRevision } = document;
  const isParsed = fileMeta.parseStatus === "ready";
  const isText = view === "text" && isParsed && (kind === "text" || isLaidOut(document));
  // Hooks must run on every render, so the text view disables this query instead of skipping the
  // call. No preview is opened for it.
  const preview = usePreview(document, revision, !isText);
  // An office suite takes seconds to lay a file out.
  const isWaiting = preview.isPending && isParsed && OFFICE_KINDS.includes(kind);
  // Passages may stand in only for the revision that was parsed. With `parsedRevision` 4, asking
  // for 4 or for none shows them, while asking for 3 leaves the skeleton until the preview
  // arrives.
  if (isText || (isWaiting && (revision ?? parsedRevision) === parsedRevision)) {
    // Scrolling is reported only while the passages stand in for the original. In the text view
    // the member chose the text, so nothing is to be reported.
    return <PassageText {...content} onScroll={isText ? undefined : onRead} />;
  }
  // `PlainText` places its own mark once its text has loaded. A mark here as well would appear
  // twice, and before there is anything to read, so `isRead` keeps it out for what is shown as
  // text.
  return (
    <AsyncView query={preview} errors={knowledgeErrors} skeleton={<TextSkeleton />}>
      {(opened) => (
        <>
          {!isRead(opened, document) && <ReadingMark />}
          <Original preview={opened} {...content} />
        </>
      )}
    </AsyncView>
  );
}
