/*
 * Compares two stored files picked from one list: the files set aside for comparison, followed by
 * the versions of the file at hand. Each entry carries its own loader, so the part that draws the
 * comparison needn't know how a file is fetched. The previews of both sides are loaded, and when
 * both give their whole text a line diff is offered. Otherwise the two previews stand side by
 * side.
 */
import { documentExtension } from "@corvane/client-sdk/files/documentPreview.ts";
import { diffLines } from "@corvane/client-sdk/toolCalls/fileChanges.ts";
import type { AttachmentVersion } from "@corvane/client-sdk/workItems/attachments.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import ArrowRight from "lucide-react/icons/arrow-right";
import GitCompare from "lucide-react/icons/git-compare";
import { useMemo, useState } from "react";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { Select } from "../components/forms/Select.tsx";
import { useStore } from "../data/store.ts";
import { useQuery } from "../data/useQuery.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { comparisonSets } from "../preview/documents/CompareAddButton.tsx";
import { DiffStat, DiffView } from "../transcript/activity/DiffView.tsx";
import { AttachmentContent } from "./AttachmentContent.tsx";
import type { AttachmentFile, LoadPreview, WorkAttachmentPort } from "./types.ts";
import { useAttachmentPreview, type PreviewState } from "./useAttachmentPreview.ts";

export interface AttachmentComparison {
  /** Who compares: the JSON text of tenant, workspace and actor. */
  readonly scope: string;
  readonly workItemId: string;
  readonly file: WorkItemFile;
  readonly port: WorkAttachmentPort;
}

/**
 * One choice in the pickers and the file behind it. The value is the file's id, which also serves
 * as the key of its preview, so it has to be unique among the sides.
 */
interface Side {
  readonly value: string;
  readonly label: string;
  readonly file: AttachmentFile;
  readonly load: LoadPreview;
}

/**
 * The pattern is anchored at both ends: .doc, .docx and .ods match, while .docm and .pdf don't.
 */
export const isOfficeFileName = (name: string): boolean =>
  /^\.(?:docx?|xlsx?|pptx?|od[tsp])$/.test(documentExtension(name));

/** Nothing unless the whole file is there. */
function wholeText({ preview }: PreviewState): string | undefined {
  // A diff against half a file would show the rest as removed or added. With nextOffset at 4096 of
  // 10000 bytes the result is therefore undefined.
  const chunk = preview?.textPreview?.chunk;
  if (chunk) return chunk.nextOffset === chunk.totalBytes ? chunk.content : undefined;
  // HTML is compared by its source, which is at hand only when content is a string and the page
  // has no frameUrl.
  return preview?.kind === "HTML_SANDBOX" && !preview.frameUrl && typeof preview.content === "string"
    ? preview.content
    : undefined;
}

/**
 * Tests for undefined and not for an empty string, so an empty file can still be compared. The
 * memo keeps a change of view from computing the diff again.
 */
const useDiff = (before: string | undefined, after: string | undefined) =>
  useMemo(
    () => (before === undefined || after === undefined ? undefined : diffLines(before, after)),
    [before, after],
  );

function Sides({
  sides,
  initial,
  port,
}: {
  readonly sides: readonly Side[];
  readonly initial: readonly [Side, Side];
  readonly port: WorkAttachmentPort;
}) {
  const t = useTranslate();
  // Holds only what the reader has picked, by id, so it starts out empty.
  const [chosen, setChosen] = useState<Partial<Record<"before" | "after", string>>>({});
  const [view, setView] = useState<"changes" | "sideBySide">("changes");
  // An id that is no longer among the sides falls back to the initial side, just as no pick does.
  const before = sides.find(({ value }) => value === chosen.before) ?? initial[0];
  const after = sides.find(({ value }) => value === chosen.after) ?? initial[1];
  // Each side is loaded under its own id, so picking another file on one side leaves the other's
  // key as it was.
  const [oldState, newState] = [
    useAttachmentPreview(before.value, before.load),
    useAttachmentPreview(after.value, after.load),
  ];
  const [oldText, newText] = [wholeText(oldState), wholeText(newState)];
  // Undefined unless both texts are whole. The view switch is then hidden and the panes are shown,
  // whatever view says.
  const lines = useDiff(oldText, newText);
  // Both pickers offer the full list, so one file can be on both sides. Its text then equals
  // itself and is reported as identical.
  const picker = (name: "before" | "after", { value }: Side) => (
    <Select
      size="compact"
      className="w-72 min-w-0"
      aria-label={t(`attachment.compare.${name}`)}
      choices={sides}
      value={value}
      onValueChange={(next) => setChosen({ ...chosen, [name]: next })}
    />
  );
  const pane = ({ file, label }: Side, state: PreviewState) => (
    <section aria-label={label} className="flex min-h-0 min-w-0 flex-col">
      <AttachmentContent
        name={file.fileName}
        state={state}
        inlineUrl={port.inlineHref(file)}
        webPreviewUrl={port.webPreviewHref(file)}
      />
    </section>
  );
  // DiffView's key joins both ids, so another pair starts with a fresh view and no state from the
  // last one.
  return (
    <>
      <div className="flex shrink-0 items-center gap-2 border-b border-line px-4 py-2 text-sm">
        {picker("before", before)}
        <ArrowRight aria-hidden="true" className="size-4 shrink-0 text-muted" />
        {picker("after", after)}
        {lines && (
          <>
            <span className="mr-auto ml-1 shrink-0 tabular-nums">
              {oldText === newText ? t("attachment.compare.identical") : <DiffStat lines={lines} />}
            </span>
            <SegmentedControl
              aria-label={t("attachment.compare.title")}
              choices={(["changes", "sideBySide"] as const).map((value) => ({
                value,
                label: t(`attachment.compare.${value}`),
              }))}
              value={view}
              onValueChange={setView}
            />
          </>
        )}
      </div>
      {lines && view === "changes" ? (
        <div className="flex min-h-0 grow flex-col p-4 *:max-h-none">
          <DiffView key={before.value + after.value} lines={lines} />
        </div>
      ) : (
        <div className="grid min-h-0 grow grid-cols-2 divide-x divide-line">
          {pane(before, oldState)}
          {pane(after, newState)}
        </div>
      )}
    </>
  );
}

/** Two of a file's versions, or of the files set aside for comparison: texts line by line, all else side by side. */
export function VersionComparison({ scope, workItemId, file, port }: AttachmentComparison) {
  const [t, format] = [useTranslate(), useFormat()];
  const versions = useQuery({
    key: ["attachments", "versions", file.id],
    load: () => port.compareVersions(workItemId, file),
  });
  // The sets are kept by scope, so what one actor sets aside in a workspace isn't offered under
  // another scope.
  const setAside = useStore(comparisonSets, (sets) => sets[scope]) ?? [];

  // Builds a side that loads the file's ordinary preview. Files set aside use it as it is, and
  // versions build on it.
  function sideOf({ fileId, fileName }: Pick<AttachmentVersion, "fileId" | "fileName">, label: string): Side {
    const stored = { id: fileId, fileName };
    return { value: fileId, label, file: stored, load: (signal) => port.loadPreview(stored, signal) };
  }
  function versionSide(entry: AttachmentVersion, hasOfficeEditor: boolean): Side {
    const { version, attemptId, createdAt } = entry;
    const side = sideOf(
      entry,
      t(attemptId ? "attachment.compare.agentVersion" : "attachment.compare.version", {
        version,
        time: format.dateTime(createdAt),
      }),
    );
    // Without an office editor, or for other kinds of file, the ordinary preview is all there is.
    if (!hasOfficeEditor || !isOfficeFileName(entry.fileName)) return side;
    // Asks for a frame of the office editor first. The second argument of then catches a failure
    // of compareSource alone, and the side falls back to its ordinary preview instead of showing
    // an error.
    const load: LoadPreview = (signal) =>
      port.compareSource(workItemId, file, version, attemptId).then(
        ({ frameUrl }) => ({ status: "ready", kind: "OFFICE", content: frameUrl }),
        () => side.load(signal),
      );
    return { ...side, load };
  }

  return (
    <AsyncView query={versions}>
      {({ items, hasOfficeEditor }) => {
        // A file set aside that is also one of the versions is listed once, as the version, since
        // two sides with one id couldn't be told apart.
        const others = setAside.filter(({ fileId }) => !items.some((each) => each.fileId === fileId));
        // The versions come last on purpose: the initial pair is taken from the end.
        const sides = [
          ...others.map((each) => sideOf(each, each.fileName)),
          ...items.map((each) => versionSide(each, hasOfficeEditor)),
        ];
        // With x set aside and the versions v1, v2 and v3 in that order, the pair is v2 and v3.
        // With v1 alone it is x and v1. A single side leaves after undefined, and the empty state
        // is shown.
        const [before, after] = sides.slice(-2);
        return before && after ? (
          <Sides sides={sides} initial={[before, after]} port={port} />
        ) : (
          <EmptyState
            icon={GitCompare}
            title={t("attachment.compare.empty")}
            description={t("attachment.compare.emptyHint")}
          />
        );
      }}
    </AsyncView>
  );
}
