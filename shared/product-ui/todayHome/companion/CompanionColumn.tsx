/*
 * Shows the companion beside the page: its picture and a short saying, insights that lead to
 * messages, and the conversation itself. Most of the state comes from useTodayHome, and the parts
 * here turn it into what is shown. The column keeps the drafts and decides when the conversation
 * is mounted, while its parent owns the expanded state. A subject under discussion changes much of
 * this: it replaces the saying, hides insights and first words, and adds a way back.
 */
import type { TodayReminder } from "@corvane/client-sdk/todayHome/reminders.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import ArrowUp from "lucide-react/icons/arrow-up";
import AlarmClock from "lucide-react/icons/alarm-clock";
import ChevronDown from "lucide-react/icons/chevron-down";
import Lightbulb from "lucide-react/icons/lightbulb";
import Maximize2 from "lucide-react/icons/maximize-2";
import Minimize2 from "lucide-react/icons/minimize-2";
import PenLine from "lucide-react/icons/pen-line";
import UserRound from "lucide-react/icons/user-round";
import { useEffect, useState, type Ref } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { decorativeIcon } from "../../components/icon.tsx";
import { useNow } from "../../components/text/useNow.ts";
import { useQuery } from "../../data/useQuery.ts";
import { ACTIVE_COMPANION_STATES } from "../../digitalCompanion/CompanionConversationHistory.tsx";
import { CompanionPanel } from "../../digitalCompanion/CompanionPanel.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import type { WorkbenchControls } from "../../workbench/types.ts";
import { useTodayHome } from "../context.ts";
import { nextTimes } from "../nextTimes.ts";
import { useTasks } from "../today/useWaiting.ts";
import type { TodayInsightSource } from "../types.ts";
import { useReminders } from "../useReminders.ts";
import { DraftMenu, type HomeDraft } from "./DraftMenu.tsx";
import { FolderMenu } from "./FolderMenu.tsx";

const MAX_INSIGHTS = 5;
const MINUTE_MS = 60_000;
/**
 * One shared array, so that the list keeps its identity between renders while there is no data.
 */
const NO_REMINDERS: readonly TodayReminder[] = [];

/** One line that unfolds. Each point leads to its message. */
function Insights({ source }: { readonly source: TodayInsightSource }) {
  const t = useTranslate();
  const { revealMessage, conversationState } = useTodayHome();
  const [open, setOpen] = useState(false);
  // A conversation without a state is looked up as an empty text.
  const isResting = !ACTIVE_COMPANION_STATES.includes(conversationState ?? "");
  // Loading is enabled only while the companion rests, and the key changes as it starts and stops.
  // keepPrevious asks for the earlier batches to stay in the meantime; without data the whole line
  // would vanish.
  const batches = useQuery({
    key: ["today", "insights", source.sessionId, isResting],
    enabled: isResting,
    keepPrevious: true,
    load: source.load,
  }).data;
  // The cap applies across all batches together. Three batches of two insights make six points, of
  // which five are shown and counted.
  const points = batches?.flatMap(({ insights }) => insights).slice(0, MAX_INSIGHTS) ?? [];
  const [first] = points;
  // Covers both no data yet and no insights. It has to come after the hooks, which must run on
  // each render.
  if (!first) return undefined;
  return (
    <div className="shrink-0 border-b border-line px-4 py-1.5 text-sm">
      <button
        type="button"
        aria-expanded={open}
        className="flex min-h-7 w-full items-center gap-2 rounded-sm text-left"
        onClick={() => setOpen(!open)}
      >
        {decorativeIcon(Lightbulb, "text-warning-ink")}
        <span className="shrink-0 font-medium">{t("todayHome.insights", { count: points.length })}</span>
        <span className="min-w-0 grow truncate text-muted">{!open && first.text}</span>
        {decorativeIcon(ChevronDown, cn("text-muted transition-transform", open && "rotate-180"))}
      </button>
      {open && (
        <ul className="pb-1">
          {points.map(({ sequence, text }) => (
            <li key={`${sequence}:${text}`}>
              <button
                type="button"
                className="w-full rounded-sm py-1 pl-6 text-left text-muted hover:text-ink"
                onClick={() => revealMessage(sequence)}
              >
                <span className="line-clamp-2">{text}</span>
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/**
 * The key picks the sentence to translate. Only the draft needs a model, and the others lack the
 * field altogether, which is why it is looked up with "in" below.
 */
const TRIES = [
  { key: "reminder", icon: AlarmClock },
  { key: "memory", icon: UserRound },
  { key: "draft", icon: PenLine, needsModel: true },
] as const;

/** Before anything has been said: who is there, and three sentences to send. */
function FirstWords({ name }: { readonly name: string }) {
  const t = useTranslate();
  const { accountDisplayName, hasModel, say, onConfigureModels, subject } = useTodayHome();
  // The first words greet a member in the general conversation; one about a subject starts without
  // them.
  if (subject) return undefined;
  return (
    <div className="animate-fade">
      <p className="leading-6">{t("todayHome.companion.greeting", { user: accountDisplayName, name })}</p>
      <ul className="mt-4 grid gap-2">
        {TRIES.map(({ key, icon, ...rest }) => {
          const text = t(`todayHome.companion.try.${key}`);
          // Only an explicit false counts as lacking a model, so the button isn't blocked while
          // hasModel is undefined. When a model is lacking, a click opens its configuration
          // instead of sending the sentence, and without such a handler the button is disabled.
          const lacksModel = "needsModel" in rest && hasModel === false;
          return (
            <li key={key}>
              <button
                type="button"
                disabled={lacksModel && !onConfigureModels}
                className="flex min-h-10 w-full items-center gap-2.5 rounded-lg border border-edge/50 px-3 py-1.5 text-left hover:bg-fill"
                onClick={() => (lacksModel ? onConfigureModels?.() : say(text, text))}
              >
                {decorativeIcon(icon, "text-accent-ink")}
                <span className="min-w-0 grow">{text}</span>
                {lacksModel ? (
                  <span className="shrink-0 text-sm text-muted">
                    {t("todayHome.companion.try.needsModel")}
                  </span>
                ) : (
                  decorativeIcon(ArrowUp, "text-muted")
                )}
              </button>
            </li>
          );
        })}
      </ul>
    </div>
  );
}

/** What the companion says beside its picture. */
function useSays(): string {
  const t = useTranslate();
  const format = useFormat();
  // A conversation that hasn't begun is treated as completed, so it can still announce a reminder.
  const { conversationState = "completed", subject } = useTodayHome();
  const now = useNow(MINUTE_MS);
  const reminders = useReminders().data?.items ?? NO_REMINDERS;
  const [next] = nextTimes(reminders, now);
  // The order of these checks is the order of importance: the subject, then a running or waiting
  // conversation, then today's next reminder, and last the idle line.
  if (subject) return subject.title;
  if (ACTIVE_COMPANION_STATES.includes(conversationState)) return t("todayHome.companion.says.running");
  if (conversationState === "waiting_input") return t("todayHome.companion.says.waiting");
  // Compares calendar days in local time, not hours. At 23:50 a reminder for 00:10 is not
  // mentioned, though it is only twenty minutes away.
  if (next && new Date(next.at).toDateString() === new Date(now).toDateString())
    return t("todayHome.companion.says.next", { time: format.time(next.at), title: next.title });
  return t("todayHome.companion.says.idle");
}

const MAX_WAIT_MS = 1000;

/** The conversation's code is large: it waits until the page shows its data, but not for a source that hangs. */
function useIsPageShown(): boolean {
  const { isPending } = useTasks();
  const [isShown, setShown] = useState(false);
  // The wait starts anew when isPending changes. If the tasks arrive after 300 ms, the long timer
  // is cancelled and the conversation follows about 32 ms later; if they never arrive, it comes
  // after 1000 ms.
  useEffect(() => {
    // A task of its own after the next frame, so that the rows are painted first.
    const timer = setTimeout(() => setShown(true), isPending ? MAX_WAIT_MS : 32);
    // Without this the long timer would still run after the tasks have arrived, or after the
    // column is gone.
    return () => clearTimeout(timer);
  }, [isPending]);
  // Never goes back to false, so tasks that load again later don't take the conversation away.
  return isShown;
}

interface CompanionColumnProps {
  readonly controls: Ref<WorkbenchControls>;
  /**
   * Handed on as a function, so the conversation can read the context when it needs it rather than
   * as it was at render.
   */
  readonly readContext: () => object;
  /** Its member has asked for the conversation, and wants to write. */
  readonly takesFocus: boolean;
  /** The conversation has the whole page. */
  readonly expanded: boolean;
  /**
   * The column only asks for the change; the new value has to come back through expanded.
   */
  readonly onExpandedChange: (expanded: boolean) => void;
}

/** The companion with its conversation, beside every section. */
export function CompanionColumn({
  controls,
  readContext,
  takesFocus,
  expanded,
  onExpandedChange,
}: CompanionColumnProps) {
  const t = useTranslate();
  const home = useTodayHome();
  const { Conversation, insightSource, subject, discuss, partnerAvatar, partnerSettings, openSection } = home;
  const name = home.partnerName ?? t("todayHome.partner");
  const says = useSays();
  // Kept here rather than in the menu, because the menu sits inside the conversation and would
  // lose them when that is mounted anew for another subject.
  const [drafts, setDrafts] = useState<readonly HomeDraft[]>([]);
  const isPageShown = useIsPageShown();
  const visible = useDocumentTabVisible();
  // True until the general conversation has a state. The large picture needs this and a column
  // that isn't expanded.
  const isEmpty = !subject && home.conversationState === undefined;
  // The subject's id is the key of the conversation, so a change of subject mounts a fresh one
  // instead of carrying over its inner state. Expanding shows it at once, without the wait for the
  // page. In a tab out of sight it is merely hidden, so it stays mounted and keeps its state.
  return (
    <aside
      aria-label={t("todayHome.companion", { name })}
      data-slot="today-companion"
      className={cn("flex h-full flex-col", expanded ? "min-w-0 grow" : "w-90 shrink-0 border-l border-line")}
    >
      <CompanionPanel
        className="grow"
        avatar={partnerAvatar}
        name={
          partnerSettings ? (
            <button
              type="button"
              className="max-w-full truncate rounded-sm hover:text-accent-ink"
              title={t("todayHome.partner")}
              onClick={() => {
                // An expanded conversation has the whole page, so it is folded back to make room
                // for the section opened next.
                onExpandedChange(false);
                openSection("partner");
              }}
            >
              {name}
            </button>
          ) : (
            name
          )
        }
        says={says}
        isLarge={isEmpty && !expanded}
        landscape={home.partnerBackgroundVariant}
        buttons={
          <>
            {subject && (
              <IconButton
                icon={ArrowLeft}
                label={t("todayHome.companion.back")}
                onClick={() => discuss(undefined)}
              />
            )}
            <IconButton
              icon={expanded ? Minimize2 : Maximize2}
              label={t(`todayHome.companion.${expanded ? "collapse" : "expand"}`)}
              onClick={() => onExpandedChange(!expanded)}
            />
          </>
        }
      >
        {insightSource && !subject && <Insights source={insightSource} />}
        {/* A long conversation is laid out after the page is back on screen, in a task of its own. */}
        <div hidden={!visible} className="min-h-0 grow">
          {(isPageShown || expanded) && (
            <Conversation
              key={subject?.id ?? ""}
              subject={subject}
              readContext={readContext}
              controls={controls}
              composerAutoFocus={expanded || takesFocus}
              composerTools={
                <>
                  <FolderMenu />
                  <DraftMenu drafts={drafts} onDraftsChange={setDrafts} />
                </>
              }
              composerPlaceholder={t("todayHome.companion.placeholder", { name })}
              conversationEmpty={<FirstWords name={name} />}
            />
          )}
        </div>
      </CompanionPanel>
    </aside>
  );
}
