/*
 * Adds to the member's messages links to what they were about, and the text of a page action if
 * there was one. The transcript gets a render function through a context and calls it with a
 * message; the references in that message become buttons. A click goes through the page's context,
 * which opens the card, to-do or moment.
 */
import type {
  TodayHomeMessageReference,
  TodayMessageContext,
} from "@corvane/client-sdk/todayHome/messageReferences.ts";
import ImageIcon from "lucide-react/icons/image";
import ListChecks from "lucide-react/icons/list-checks";
import Newspaper from "lucide-react/icons/newspaper";
import type { ReactNode } from "react";
import { decorativeIcon } from "../../components/icon.tsx";
import { Markdown } from "../../components/text/Markdown.tsx";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { MessageNoteContext, type NotedMessage } from "../../transcript/messages.tsx";
import { shownBrief } from "../brief/useBrief.ts";
import { useTodayHome } from "../context.ts";
import { todayHomePageActionMessage } from "../pageActions.ts";

/**
 * Has to cover each kind of reference, like the table of click handlers in Subject. The name is
 * shown when a reference has an empty label.
 */
const KINDS = {
  card: { icon: Newspaper, name: "todayHome.about.card" },
  todo: { icon: ListChecks, name: "todayHome.about.todo" },
  moment: { icon: ImageIcon, name: "todayHome.about.moment" },
} as const;

/** Leads back to what a message was about. */
function Subject({ reference: { kind, id, label } }: { readonly reference: TodayHomeMessageReference }) {
  const t = useTranslate();
  const locale = useLocale();
  const { briefSource, openBrief, openSection, openMoment, openTodo } = useTodayHome();
  const { icon, name } = KINDS[kind];

  // A card may have left the edition that shows by default, so this looks there first and then
  // through all editions. The first one that holds the card is opened. If none does, editionId
  // stays undefined.
  function openCard(): void {
    const state = briefSource?.archive.state();
    // Without a brief source, or before its archive has a state, the click does nothing.
    if (!state) return;
    const hasCard = (edition: (typeof state.editions & {})[number] | undefined) =>
      edition?.harness?.analysis.cards.some((card) => card.id === id);
    // The empty view asks for the edition that shows when the member has opened no other.
    const isCurrent = hasCard(shownBrief(state, {}, locale, Date.now()).edition);
    openSection("today");
    openBrief({ cardId: id, editionId: isCurrent ? undefined : state.editions?.find(hasCard)?.id });
  }
  const open = { card: openCard, todo: () => openTodo(id), moment: () => openMoment(id) }[kind];
  return (
    <button
      type="button"
      className="flex max-w-full items-center gap-1.5 rounded-sm text-sm text-muted hover:text-ink"
      onClick={open}
    >
      {decorativeIcon(icon)}
      <span className="truncate">{label || t(name)}</span>
    </button>
  );
}

function Note({ message }: { readonly message: NotedMessage & TodayMessageContext }) {
  const t = useTranslate();
  const { subject } = useTodayHome();
  const { todayReference, todayReferences, todayPageAction } = message;
  // The list wins over the single reference even when it is empty, because only a missing list
  // falls through.
  const references = todayReferences ?? (todayReference ? [todayReference] : []);
  // The conversation about a to-do says so above all of its messages.
  const shown = subject ? [] : references;
  return (
    <>
      {shown.map((reference) => (
        <Subject key={`${reference.kind}:${reference.id}`} reference={reference} />
      ))}
      {todayPageAction && (
        <Markdown
          kind="answer"
          text={todayHomePageActionMessage(todayPageAction, t)}
          className="text-sm text-muted"
        />
      )}
    </>
  );
}

/**
 * Defined once outside the component, so the context value stays the same across renders.
 */
const renderNote = (message: NotedMessage) => <Note message={message} />;

/** Shows with each of the member's messages which card, to-do or moment it was about. */
export const MessageSubjects = ({ children }: { readonly children: ReactNode }) => (
  <MessageNoteContext value={renderNote}>{children}</MessageNoteContext>
);
