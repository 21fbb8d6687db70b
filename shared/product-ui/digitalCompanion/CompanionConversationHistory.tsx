/*
 * Shows the list of conversations laid over the current one, split into a current and an archived
 * view by one local flag. The component changes no conversation itself: opening, archiving,
 * restoring and closing all go to callbacks, and the rows follow from the props that come back. On
 * mounting it takes the focus and listens for Escape on the whole document; on unmounting it
 * undoes both. While the current conversation is at work, the rows of the others lose their open
 * action, but they can still be archived.
 */
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import { formatDate } from "@corvane/localization/intl.ts";
import Archive from "lucide-react/icons/archive";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import MessagesSquare from "lucide-react/icons/messages-square";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { ListRow } from "../components/lists/ListRow.tsx";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";

export interface CompanionConversation {
  readonly id: string;
  readonly archived: boolean;
  readonly title: string;
  readonly preview: string;
  readonly state: WorkbenchSessionState;
  readonly updatedAt: number;
}

/**
 * Typed as plain strings so that includes() accepts every session state, also those that are not
 * listed. In this list a match only adds a spinner to the row; whether a row can be opened is
 * decided apart from it.
 */
export const ACTIVE_COMPANION_STATES: readonly string[] = ["starting", "running", "recovering", "stopping"];

interface CompanionConversationHistoryProps {
  readonly conversations: readonly CompanionConversation[];
  readonly currentSessionId?: string | undefined;
  /** The current conversation is at work, and can't be left. */
  readonly active: boolean;
  /**
   * Set while a conversation is being opened: its row gets a spinner and loses its open action, so
   * a second click can't start the same opening again.
   */
  readonly openingConversationId?: string | undefined;
  readonly onOpen: (conversation: CompanionConversation) => void;
  readonly onArchive: (conversation: CompanionConversation) => void;
  readonly onRestore: (conversation: CompanionConversation) => void;
  readonly onClose: () => void;
}

/**
 * Takes milliseconds since the epoch. The machine-readable attribute is in UTC, the visible text
 * in the user's locale and without a year. A value that is no valid date makes toISOString throw,
 * which would break the rendering of the list.
 */
function Time({ at }: { readonly at: number }) {
  const locale = useLocale();
  const options = { month: "short", day: "numeric", hour: "2-digit", minute: "2-digit" } as const;
  return <time dateTime={new Date(at).toISOString()}>{formatDate(at, locale, options)}</time>;
}

/** The companion's conversations, over the current one. Escape closes it and returns the focus. */
export function CompanionConversationHistory({
  conversations,
  currentSessionId,
  active,
  openingConversationId,
  onOpen,
  onArchive,
  onRestore,
  onClose,
}: CompanionConversationHistoryProps) {
  const t = useTranslate();
  const root = useRef<HTMLElement>(null);
  // The opener has to be read before the section takes the focus, or the section itself would be
  // remembered. The section can be focused from code only because of its tabIndex of -1.
  useEffect(() => {
    const opener = document.activeElement as HTMLElement | null;
    root.current?.focus();
    return () => {
      // When the focused element leaves the page, the focus falls to the body, and only then does
      // it go back to the opener. If something else has taken the focus meanwhile, it keeps it.
      if (document.activeElement === document.body) opener?.focus();
    };
  }, []);
  // An effect event sees the onClose of the latest render, so the listener below can be attached
  // once, with no dependencies, and still never calls an outdated callback.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // The tooltip of the focused button takes the key too; a menu or dialog closes alone.
    const isElsewhere = event.target instanceof Element && event.target.closest("[role=menu], [role=dialog]");
    if (event.key === "Escape" && !isElsewhere) onClose();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener("keydown", listener);
    return () => document.removeEventListener("keydown", listener);
  }, []);
  const [archived, setArchived] = useState(false);
  // Keeps the order in which the caller passes the conversations. The number in the heading counts
  // this view only, not both.
  const shown = conversations.filter((each) => each.archived === archived);
  const isBusy = ({ id, state }: CompanionConversation) =>
    id === openingConversationId || ACTIVE_COMPANION_STATES.includes(state);
  return (
    <section
      ref={root}
      tabIndex={-1}
      aria-labelledby="companion-history"
      className="absolute inset-0 z-10 flex flex-col bg-surface outline-none animate-fade"
    >
      <header className="flex items-center gap-3 border-b border-line py-2.5 pr-2 pl-4">
        <div className="min-w-0 grow">
          <h2 id="companion-history" className="font-semibold">
            {t(`desktop.digitalCompanion.${archived ? "archivedHistory" : "history"}`)}
            <span className="ml-2 font-normal text-muted tabular-nums">{shown.length}</span>
          </h2>
          <p className="truncate text-sm text-muted">
            {t(`desktop.digitalCompanion.${archived ? "archivedHistoryDescription" : "historyDescription"}`)}
          </p>
        </div>
        <Button tone="ghost" onClick={() => setArchived(!archived)}>
          {t(`desktop.digitalCompanion.${archived ? "showHistory" : "showArchivedHistory"}`)}
        </Button>
      </header>
      {shown.length === 0 ? (
        <EmptyState
          icon={archived ? Archive : MessagesSquare}
          title={t(`desktop.digitalCompanion.${archived ? "archivedHistoryEmpty" : "historyEmpty"}`)}
        />
      ) : (
        <ul className="min-h-0 grow overflow-y-auto p-2">
          {shown.map((conversation) => {
            const { id, title, preview, updatedAt } = conversation;
            const isCurrent = id === currentSessionId;
            const name = { name: title };
            // With "a" current and at work, "b" can't be opened but "a" can; once nothing is at
            // work, both can. The conversation that is already opening is ruled out in either
            // case. Archived rows don't use this, as a click on them restores.
            const canOpen = id !== openingConversationId && (!active || isCurrent);
            return (
              <li key={id} title={archived ? undefined : preview || title}>
                <ListRow
                  title={title}
                  active={isCurrent}
                  leading={
                    archived && <ArchiveRestore aria-hidden="true" className="size-4 shrink-0 text-muted" />
                  }
                  meta={
                    <>
                      {isBusy(conversation) && <Spinner />}
                      <Time at={updatedAt} />
                    </>
                  }
                  label={archived ? t("desktop.digitalCompanion.restoreConversation", name) : undefined}
                  onOpen={
                    archived
                      ? () => onRestore(conversation)
                      : canOpen
                        ? () => onOpen(conversation)
                        : undefined
                  }
                  actions={
                    !archived && (
                      <IconButton
                        size="compact"
                        icon={Archive}
                        label={t("desktop.digitalCompanion.archiveConversation", name)}
                        disabled={isCurrent && active}
                        onClick={() => onArchive(conversation)}
                      />
                    )
                  }
                />
              </li>
            );
          })}
        </ul>
      )}
    </section>
  );
}
