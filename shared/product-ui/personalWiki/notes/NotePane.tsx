/*
 * Shows one note for editing or reading, with a notice above it when the session reports trouble.
 * The session owns the text and its status; the components here subscribe to it and hand the
 * user's choices back. While the pane is mounted it also asks the session regularly whether the
 * file has changed, in both modes.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { MarkdownEditor } from "../../components/text/editor/MarkdownEditor.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { ReadingView } from "../reading/ReadingView.tsx";
import type { WikiDocument } from "../types.ts";
import { ConflictDialog } from "./ConflictDialog.tsx";
import type { NoteSession, NoteStatus } from "./noteSession.ts";

const CHECK_INTERVAL_MS = 3000;

/**
 * Stands in for subscribe when there is no session, and returns the unsubscribe function that
 * React expects. It lives outside the hook because a new function at each render would make React
 * subscribe again.
 */
const neverChanges = () => () => undefined;

export type NoteMode = "edit" | "read";

/**
 * React compares snapshots by identity. This works because the session keeps the same status
 * object until a field differs; building a new one in getStatus would render without end.
 */
export const useNoteStatus = (session: NoteSession): NoteStatus =>
  useSyncExternalStore(session.subscribe, session.getStatus);

/** Where the note is by now: it may get another name while it is open. */
export const useNotePath = (session: NoteSession | undefined): string | undefined =>
  useSyncExternalStore(session?.subscribe ?? neverChanges, () => session?.getPath());

/** What another program does to the file shows while the note is on screen. */
function useForeignChanges(session: NoteSession): void {
  // Another session or unmounting ends the timer and the listener before anything is started for
  // the next one. The check on focus spares someone who returns a wait of up to three seconds, and
  // the session ignores a check while another one or a save is running.
  useEffect(() => {
    const check = () => {
      if (document.visibilityState === "visible") void session.check();
    };
    const timer = setInterval(check, CHECK_INTERVAL_MS);
    addEventListener("focus", check);
    return () => {
      clearInterval(timer);
      removeEventListener("focus", check);
      // Whoever turns to something else has finished its title.
      void session.nameByTitle();
    };
  }, [session]);
}

function Notices({
  session,
  onSaveCopy,
  onSaveAsNewNote,
}: Pick<NotePaneProps, "session" | "onSaveCopy" | "onSaveAsNewNote">) {
  const t = useTranslate();
  // The order of the cases below is their rank. A conflict comes first because saving stands still
  // until it is resolved.
  const { phase, theirs, isMissing } = useNoteStatus(session);
  const [isComparing, setComparing] = useState(false);
  // Needs no error text: save does not reject, and a new failure shows through the phase.
  const retry = useMutation(() => session.save());
  const copy = useMutation(() => onSaveAsNewNote(session), {
    errors: { fallback: "personalWiki.saveFailed" },
  });
  if (theirs)
    return (
      <>
        <Alert
          tone="warning"
          className="m-3 mb-1"
          title={t("personalWiki.conflict.title")}
          action={<Button onClick={() => setComparing(true)}>{t("personalWiki.conflict.compare")}</Button>}
        >
          {t("personalWiki.conflict.description")}
        </Alert>
        {isComparing && (
          <ConflictDialog
            session={session}
            theirs={theirs}
            onSaveCopy={onSaveCopy}
            onClose={() => setComparing(false)}
          />
        )}
      </>
    );
  // Comes before the failed phase because both can hold at once: a failed save keeps isMissing in
  // the status.
  if (isMissing)
    return (
      <Alert
        tone="warning"
        className="m-3 mb-1"
        action={
          <Button busy={copy.isPending} onClick={() => copy.mutate()}>
            {t("personalWiki.saveAsNewNote")}
          </Button>
        }
      >
        {t("personalWiki.fileMissing")}
      </Alert>
    );
  if (phase !== "failed") return null;
  return (
    <Alert
      className="m-3 mb-1"
      action={
        <Button busy={retry.isPending} onClick={() => retry.mutate()}>
          {t("common.retry")}
        </Button>
      }
    >
      {t("personalWiki.saveFailed")}
    </Alert>
  );
}

interface NotePaneProps {
  readonly session: NoteSession;
  readonly mode: NoteMode;
  readonly takesFocus?: () => boolean;
  readonly onFollow: (target: string, document: WikiDocument) => void;
  readonly onSaveCopy: (document: WikiDocument, body: string) => Promise<unknown>;
  readonly onSaveAsNewNote: (session: NoteSession) => Promise<void>;
}

function NoteReader({ session, onFollow }: Pick<NotePaneProps, "session" | "onFollow">) {
  // CodeMirror's Text is immutable, so the same object means the same text, and the memo builds
  // the long string only after a change.
  const content = useSyncExternalStore(session.subscribe, session.getContent);
  const { document, editor } = session;
  return (
    <ReadingView
      label={document.title}
      text={useMemo(() => content.toString(), [content])}
      path={document.path}
      onFollow={(target) => onFollow(target, document)}
      place={editor}
    />
  );
}

export function NotePane(props: NotePaneProps) {
  // Called here rather than in the editor, which is unmounted while its tab is hidden and absent
  // in reading mode. The text survives that in the session's editor.
  useForeignChanges(props.session);
  // A page that keeps running behind another tab leaves the text to the page that shows it.
  const isVisible = useDocumentTabVisible();
  return (
    <div className="flex min-h-0 grow flex-col">
      <Notices {...props} />
      {/* Both begin with the paragraph that was at the top. */}
      {props.mode === "edit" ? (
        isVisible && <MarkdownEditor document={props.session.editor} takesFocus={props.takesFocus} />
      ) : (
        <NoteReader {...props} />
      )}
    </div>
  );
}
