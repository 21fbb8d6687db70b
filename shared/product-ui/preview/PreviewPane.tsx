/*
 * Shows one target beside a conversation: one with a `url` goes to the browser pane, and any other
 * is read as a file. For a file, `useResourcePreview` yields an outcome for the current
 * `reloadKey`, and `content` turns that into an error, a loading state, a sandboxed page or a
 * viewer. Retry, refresh, the poll for a pending preview and a changed version all reload through
 * the same counter. The marks live in `FilePane`, above both the viewer that makes them and the
 * panel that lists them.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { resourceDisplayName } from "@corvane/client-sdk/toolCalls/labels.ts";
import PenLine from "lucide-react/icons/pen-line";
import RotateCw from "lucide-react/icons/rotate-cw";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { ErrorState } from "../components/feedback/AsyncView.tsx";
import { RenderBoundary } from "../components/feedback/RenderBoundary.tsx";
import { ProductFileTypeIcon } from "../components/files/ProductFileTypeIcon.tsx";
import { onWindowEvent } from "../data/signal.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { AnnotationPanel } from "./annotations/AnnotationPanel.tsx";
import { MarkableArea } from "./annotations/MarkableArea.tsx";
import { MarkingContext } from "./annotations/marks.ts";
import { useAnnotations } from "./annotations/useAnnotations.ts";
import { BrowserPane } from "./BrowserPane.tsx";
import { FileMenu } from "./FileMenu.tsx";
import { leaveWithEscape } from "./leaveWithEscape.ts";
import { PaneHeader } from "./PaneHeader.tsx";
import { ResourceScope, useResourcePreview, useResources } from "./resourceScope.tsx";
import { SandboxedFrame } from "./SandboxedFrame.tsx";
import type { FileTarget, PreviewPaneProps } from "./types.ts";
import { FileComments } from "./viewers/FileComments.tsx";
import { NoPreview } from "./viewers/NoPreview.tsx";
import { PreviewLoading } from "./viewers/PreviewLoading.tsx";
import { viewerFor } from "./viewers/viewers.ts";

const CONVERSION_POLL_MS = 2000;

/**
 * What another program has done to the file is read once its reader comes back to the window, or to the tab. What is
 * shown was read for `readKey`.
 */
function useForeignChanges({ path }: FileTarget, readKey: number, reload: () => void): void {
  const { actions, directory } = useResources();
  // The version seen last and the key it was seen under. It is a ref because noting it must not
  // cause a render.
  const read = useRef<{ readonly key: number; readonly version: string | undefined }>(undefined);
  // An effect event sees the current `readKey` and `directory`, while the effect below starts anew
  // only for another key.
  const look = useEffectEvent(async () => {
    if (!directory) return;
    // A file that is gone stays on screen.
    const version = await actions.resourceVersion?.(directory, path).catch(() => undefined);
    if (version === undefined) return;
    const { key, version: last } = read.current ?? {};
    read.current = { key: readKey, version };
    // The first version seen under a key is only the baseline. If key 3 saw "a" and then sees "b",
    // the file is reloaded; the key becomes 4, and the next look sets a new baseline instead of
    // reloading again.
    if (key === readKey && version !== last) reload();
  });
  useEffect(() => {
    const again = () => void look();
    again();
    return onWindowEvent("focus")(again);
  }, [readKey]);
}

function FilePane({
  file,
  actions,
  revision = 0,
  onRequestEdits,
  draftKey,
  onClose,
}: PreviewPaneProps & { readonly file: FileTarget }) {
  const t = useTranslate();
  const [reloads, setReloads] = useState(0);
  // A step in either number changes the key: revision 2 with one local reload gives 3.
  const reloadKey = revision + reloads;
  const outcome = useResourcePreview(file, reloadKey);
  const name = file.attachment?.name ?? resourceDisplayName(file.path, t);
  const reload = () => setReloads((count) => count + 1);
  useForeignChanges(file, reloadKey, reload);
  // The path is part of the draft key, so files that share a `draftKey` keep separate marks: "d"
  // and "a.md" give "d:a.md".
  const annotations = useAnnotations(
    { ...file, name },
    onRequestEdits,
    draftKey === undefined ? undefined : `${draftKey}:${file.path}`,
  );
  const shown =
    outcome && "preview" in outcome && outcome.preview?.status === "ready" ? outcome.preview : undefined;
  // Marking needs a receiver for the request and a ready preview that has a viewer. Sound and
  // video offer no place to mark.
  const canMark =
    onRequestEdits && shown && viewerFor(shown, name) && shown.kind !== "AUDIO" && shown.kind !== "VIDEO";
  // The panel may be open in `annotations` while the preview isn't ready. It is hidden then, but
  // its marks and comments stay.
  const isMarking = Boolean(canMark) && annotations.isOpen;
  // Each pending outcome schedules one more read after two seconds, and the outcome of that read
  // schedules the next. The cleanup drops the timer when another outcome arrives or the pane goes
  // away.
  useEffect(() => {
    if (!outcome || "error" in outcome || outcome.preview?.status !== "pending") return;
    const timer = setTimeout(() => setReloads((count) => count + 1), CONVERSION_POLL_MS);
    return () => clearTimeout(timer);
  }, [outcome]);

  function content() {
    if (outcome && "error" in outcome) {
      return (
        <ErrorState
          message={actions.errorMessage?.(outcome.error) ?? t("common.error.unknown")}
          onRetry={reload}
        />
      );
    }
    // No outcome yet and a pending preview look the same to the user. Errors are handled before
    // this, since an outcome with an error is not read for its preview.
    if (!outcome || outcome.preview?.status === "pending") return <PreviewLoading />;
    const { preview } = outcome;
    // An outcome that has arrived without a preview is not loading any more, so it gets an error
    // with a retry.
    if (!preview) return <ErrorState message={t("desktop.workbench.preview.missing")} onRetry={reload} />;
    if (preview.status !== "ready") return <NoPreview file={file} />;
    // Not in a guest view, which may go to any address and take along what it has read.
    if (preview.kind === "WEB_APP" && typeof preview.content === "string")
      return <SandboxedFrame key={reloadKey} title={name} url={preview.content} />;
    // A ready preview of a kind without a viewer ends in `NoPreview`, which is also the fallback
    // of the boundary around the viewer.
    const Viewer = viewerFor(preview, name) ?? NoPreview;
    return (
      <RenderBoundary fallback={<NoPreview file={file} />}>
        <FileComments comments={preview.comments} />
        <Viewer file={file} name={name} preview={preview} />
      </RenderBoundary>
    );
  }

  return (
    <>
      <PaneHeader onClose={onClose}>
        <ProductFileTypeIcon filename={name} />
        <h2 title={visibleFileName(file.path)} className="ml-1 min-w-0 grow truncate font-medium text-nowrap">
          {visibleFileName(name)}
        </h2>
        {canMark && (
          <IconButton
            size="compact"
            icon={PenLine}
            label={t("desktop.workbench.artifactEdits.title")}
            aria-pressed={isMarking}
            className={isMarking ? "bg-fill text-accent-ink" : undefined}
            data-toggle="marking"
            onClick={() => annotations.setOpen(!isMarking)}
          />
        )}
        <IconButton size="compact" icon={RotateCw} label={t("common.refresh")} onClick={reload} />
        <FileMenu file={file} />
      </PaneHeader>
      <MarkingContext value={isMarking ? annotations.marking : undefined}>
        <MarkableArea>{content()}</MarkableArea>
      </MarkingContext>
      {isMarking && <AnnotationPanel annotations={annotations} />}
    </>
  );
}

/** A file or web page beside the conversation. It fills its container. */
export function PreviewPane(props: PreviewPaneProps) {
  const t = useTranslate();
  const { target, opener, onClose } = props;
  const pane = useRef<HTMLElement>(null);
  useEffect(() => {
    // Without an opener the focus stays where it is. With one, it moves here for each new target,
    // so that Escape reaches the handler on the section.
    if (opener) pane.current?.focus({ preventScroll: true });
  }, [opener, target]);
  // The focus goes back to the opener, so that a keyboard user carries on from where the pane was
  // opened.
  function close() {
    onClose();
    opener?.focus();
  }
  // Replaces the caller's `onClose`, so that the close button in the header returns the focus just
  // as Escape does.
  const content = { ...props, onClose: close };
  return (
    <ResourceScope {...props}>
      <section
        ref={pane}
        tabIndex={-1}
        aria-label={t("desktop.workbench.preview.title")}
        data-slot="preview-pane"
        className="flex size-full min-h-0 min-w-0 flex-col bg-surface outline-none"
        onKeyDown={opener === undefined ? undefined : leaveWithEscape(close)}
      >
        {"url" in target ? (
          <BrowserPane key={target.url} initialUrl={target.url} {...content} />
        ) : (
          <FilePane key={target.path} file={target} {...content} />
        )}
      </section>
    </ResourceScope>
  );
}
