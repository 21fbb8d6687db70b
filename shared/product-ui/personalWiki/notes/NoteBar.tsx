/*
 * Draws the strip that belongs to the open note, with its history buttons, folder and save state.
 * The parent passes the history steps and the session; the save state subscribes to the session by
 * itself and so follows it without new props.
 */
import ArrowLeft from "lucide-react/icons/arrow-left";
import ArrowRight from "lucide-react/icons/arrow-right";
import { cn } from "../../components/cn.ts";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useStableCallbacks } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { wikiFolderText } from "../entries.ts";
import { useNoteStatus } from "./NotePane.tsx";
import type { NoteSession } from "./noteSession.ts";
import type { WikiDocuments } from "./useWikiDocuments.ts";

/** How the text stands to its file. Nothing while all is well. */
export function SaveState({ session }: { readonly session: NoteSession }) {
  const t = useTranslate();
  const { phase, theirs } = useNoteStatus(session);
  // A conflict usually comes with the phase "unsaved", so the phase alone would not tell. With {
  // phase: "unsaved", theirs } the warning shows, with { phase: "unsaved" } the quiet text.
  const isStuck = phase === "failed" || theirs !== undefined;
  // The element stays when it is empty, since screen readers announce changes within a status
  // region that is already there.
  return (
    <span role="status" className={cn("text-sm", isStuck ? "text-warning-ink" : "text-muted")}>
      {phase === "saved" ? null : t(isStuck ? "personalWiki.notWritten" : "markdownEditor.unsaved")}
    </span>
  );
}

interface NoteBarProps extends Pick<WikiDocuments, "back" | "forward"> {
  readonly path: string;
  readonly session: NoteSession | undefined;
}

/** Below the tabs: the way back and forward, the note's folder, and whether it is saved. */
export function NoteBar({ back, forward, path, session }: NoteBarProps) {
  const t = useTranslate();
  // A direction without a function has nowhere to go: its button is disabled, and the optional
  // call does nothing.
  const go = useStableCallbacks({ back: () => back?.(), forward: () => forward?.() });
  return (
    <div className="mx-auto flex h-9 w-full max-w-180 shrink-0 items-center gap-1 px-4">
      <IconButton
        size="compact"
        icon={ArrowLeft}
        label={t("common.back")}
        aria-keyshortcuts="Alt+ArrowLeft"
        disabled={!back}
        onClick={go.back}
      />
      <IconButton
        size="compact"
        icon={ArrowRight}
        label={t("personalWiki.forward")}
        aria-keyshortcuts="Alt+ArrowRight"
        disabled={!forward}
        onClick={go.forward}
      />
      <span className="ml-1 min-w-0 grow truncate text-sm text-muted">{wikiFolderText(path)}</span>
      {session && <SaveState session={session} />}
    </div>
  );
}
