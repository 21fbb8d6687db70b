/*
 * Edits a single Markdown document with no wiki around it. `WikiDocumentWindow` turns the document
 * into a session and offers it every later version that arrives; `OpenDocument` draws the bar and
 * the note for that session. It also tells the surrounding page whether there is unsaved text, and
 * hands it the means to save or discard. `NoteModeControl` is shared with the workspace.
 */
import BookOpen from "lucide-react/icons/book-open";
import BookPlus from "lucide-react/icons/book-plus";
import FileX from "lucide-react/icons/file-x";
import Pencil from "lucide-react/icons/pencil";
import Save from "lucide-react/icons/save";
import { memo, useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { LoadingState } from "../components/feedback/AsyncView.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SaveState } from "./notes/NoteBar.tsx";
import { NotePane, useNoteStatus, type NoteMode } from "./notes/NotePane.tsx";
import type { NoteSession } from "./notes/noteSession.ts";
import { useWikiDocuments, type WikiDocuments } from "./notes/useWikiDocuments.ts";
import { PersonalWikiEmptyState } from "./PersonalWikiEmptyState.tsx";
import type { PersonalWikiPageProps } from "./screen.ts";
import { useGuardedAction } from "./useGuardedAction.ts";
import { useShortcuts } from "./useShortcuts.ts";

/**
 * Memoized, so it renders again only when `mode` or `onModeChange` changes identity. Both callers
 * pass a state setter, which React keeps the same.
 */
export const NoteModeControl = memo(function NoteModeControl({
  mode,
  onModeChange,
}: {
  readonly mode: NoteMode;
  readonly onModeChange: (mode: NoteMode) => void;
}) {
  const t = useTranslate();
  return (
    <SegmentedControl
      aria-label={t("personalWiki.view")}
      iconOnly
      value={mode}
      onValueChange={onModeChange}
      choices={[
        { value: "edit", label: t("common.edit"), icon: <Pencil aria-hidden="true" className="size-4" /> },
        {
          value: "read",
          label: t("personalWiki.read"),
          icon: <BookOpen aria-hidden="true" className="size-4" />,
        },
      ]}
    />
  );
});

/**
 * Lives outside the component so that the note gets the same function on each render.
 */
const always = () => true;

interface OpenDocumentProps extends PersonalWikiPageProps {
  readonly session: NoteSession;
  readonly documents: WikiDocuments;
}

/**
 * Must be mounted with a key of its document: the watch on the session is set up once per mount.
 */
function OpenDocument(props: OpenDocumentProps) {
  const { session, documents, onAddDocumentToWiki, onUnsavedChange, onSaveCopy } = props;
  const t = useTranslate();
  const guard = useGuardedAction();
  const [mode, setMode] = useState<NoteMode>("edit");
  const { phase, theirs } = useNoteStatus(session);
  const isUnsaved = phase !== "saved";
  // An effect event, so it uses the latest `onUnsavedChange` without making the effect run again.
  // It asks the session itself, because the subscription can call it before React has rendered the
  // new phase.
  const report = useEffectEvent(() =>
    onUnsavedChange?.({
      isUnsaved: session.getStatus().phase !== "saved",
      save: () => session.save(),
      discard: () => session.discard(),
    }),
  );
  // Keeps the effect from subscribing twice. It runs again whenever `isUnsaved` changes, and a ref
  // outlasts those runs where a local variable would not.
  const isWatched = useRef(false);
  useEffect(() => {
    report();
    if (isWatched.current) return;
    isWatched.current = true;
    // For as long as the session lives: a hidden tab has no effects, but its text may still be settled.
    let last = isUnsaved;
    session.subscribe(() => {
      const next = session.getStatus().phase !== "saved";
      if (next !== last) report();
      // Remembered after each notice, so only a step between saved and unsaved is reported. Saved,
      // unsaved, unsaved, saved gives two reports, not three.
      last = next;
    });
  }, [isUnsaved, session]);

  // Runs through `guard`, like the other actions a user starts here; the shortcut and the button
  // share it.
  const save = () => void guard(() => session.save());
  useShortcuts({ "mod+s": save, "mod+e": () => setMode(mode === "edit" ? "read" : "edit") });
  return (
    <>
      <div className="flex h-12 shrink-0 items-center gap-2 border-b border-line px-3">
        <span title={session.document.path} className="min-w-0 grow truncate text-sm text-muted">
          {session.document.path}
        </span>
        <SaveState session={session} />
        <Button
          tone="ghost"
          icon={Save}
          iconOnly
          aria-label={t("common.save")}
          title={t("common.save")}
          aria-keyshortcuts="Control+S"
          disabled={!isUnsaved || theirs !== undefined}
          onClick={save}
        />
        <NoteModeControl mode={mode} onModeChange={setMode} />
        {onAddDocumentToWiki && (
          <Button icon={BookPlus} onClick={() => onAddDocumentToWiki(session.document, session.editor.text)}>
            {t("personalWiki.addToWiki")}
          </Button>
        )}
      </div>
      <NotePane
        session={session}
        mode={mode}
        takesFocus={always}
        onFollow={documents.followLink}
        onSaveCopy={onSaveCopy}
        onSaveAsNewNote={documents.saveAsNewNote}
      />
    </>
  );
}

/** A Markdown file from outside the wiki: the note's editor without the wiki around it. */
export function WikiDocumentWindow(props: PersonalWikiPageProps) {
  const t = useTranslate();
  const { document, loadingDocument } = props;
  // No wiki is passed, as this document stands on its own.
  const documents = useWikiDocuments(props, undefined);
  // Undefined without a document. A session takes precedence over `loadingDocument` below, so the
  // editor stays while the document is loaded again.
  const session = document && documents.sessions.open(document);
  useEffect(() => {
    // Opening happens while rendering, but offering waits for the effect, since it hands the
    // session new content.
    if (document) session?.offer(document);
  }, [document, session]);
  return (
    <div className="flex size-full min-h-0 flex-col bg-surface">
      {session && (
        <OpenDocument
          key={session.document.repositoryId}
          {...props}
          session={session}
          documents={documents}
        />
      )}
      {!session && loadingDocument && (
        <div className="p-6">
          <LoadingState />
        </div>
      )}
      {!session && !loadingDocument && (
        <PersonalWikiEmptyState icon={FileX} message={t("personalWiki.documentUnavailable")} />
      )}
    </div>
  );
}
