/*
 * Gathers what waits for the member from three places, namely work items, agents' requests and
 * to-dos of other systems, and gives them one shape that a single list can draw. Work items and
 * requests both come out of the useTasks query, while the to-dos are read from the home context
 * without a query here. useWaiting joins and sorts the three; useWaitingCount adds up the totals
 * reported by the sources, not the joined rows.
 */
import type { ExternalTodoAuthorization } from "@corvane/client-sdk/externalTodos/records.ts";
import { notificationLine } from "@corvane/client-sdk/inbox/notificationText.ts";
import type { WorkInboxItem } from "@corvane/client-sdk/inbox/workInbox.ts";
import type { MessageKey } from "@corvane/localization";
import AtSign from "lucide-react/icons/at-sign";
import CalendarClock from "lucide-react/icons/calendar-clock";
import CircleCheck from "lucide-react/icons/circle-check";
import CircleQuestionMark from "lucide-react/icons/circle-question-mark";
import TriangleAlert from "lucide-react/icons/triangle-alert";
import Stamp from "lucide-react/icons/stamp";
import type { Icon } from "../../components/icon.tsx";
import { useLocalDay } from "../../components/text/useNow.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useActivityText } from "../../myWork/activityText.ts";
import { REQUEST_ICONS } from "../../myWork/AgentRequests.tsx";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { useTodayHome } from "../context.ts";
import { TASKS_KEY } from "../keys.ts";
import { todoSubject } from "../todos/unifiedTodos.ts";

/** Something that needs the member, whatever it comes from. */
export interface WaitingItem {
  /**
   * Serves as the React key in a list that mixes three sources, so ids must differ across them as
   * well.
   */
  readonly id: string;
  readonly icon: Icon;
  readonly title: string;
  readonly context: string;
  /** In epoch milliseconds. */
  readonly dueAt?: number | undefined;
  /**
   * Shown as the age of the item while no due time is near.
   */
  readonly since: string;
  readonly action: MessageKey;
  readonly onOpen: () => void;
}

const ATTENTION = {
  approval: { icon: Stamp, action: "todayHome.waiting.approve" },
  clarification: { icon: CircleQuestionMark, action: "todayHome.waiting.answer" },
  mentioned: { icon: AtSign, action: "todayHome.waiting.reply" },
} as const;

const OUTCOMES = {
  RESULT: { icon: CircleCheck, action: "todayHome.waiting.confirm" },
  UNFINISHED: { icon: TriangleAlert, action: "todayHome.waiting.confirm" },
} as const;
/** The member's own work, on the day on which it is due. */
const DUE = { icon: CalendarClock, action: "common.open" } as const;

/**
 * A response that is needed outranks the due date, and among the reasons the order of the lookup
 * array decides, not that of the item: ["clarification", "approval"] gives approval.
 */
function attentionOf({ reasons, needsResponse, outcome }: WorkInboxItem) {
  if (!needsResponse) return DUE;
  const reason = (["approval", "clarification"] as const).find((each) => reasons.includes(each));
  // Without either reason the outcome decides, so "RESULT" gives the check mark. With no outcome
  // the item is treated as a mention, whatever its reasons say.
  return reason ? ATTENTION[reason] : outcome ? OUTCOMES[outcome] : ATTENTION.mentioned;
}

/** What waits for the member, and what is due by the day that it is: after midnight there may be more. */
export function useTasks() {
  const { workSource } = useTodayHome();
  const today = useLocalDay();
  // The key and the load use the same day, so an answer is stored under the day that it was asked
  // for. Every caller in this folder goes through this hook and thus uses the same key.
  return useQuery({
    key: [...TASKS_KEY, today],
    keepPrevious: "offline",
    enabled: useDocumentTabVisible(),
    invalidateOn: [workSource.onWorkChanged],
    load: () => workSource.loadTasks(today),
  });
}

function useWaitingTasks(): readonly WaitingItem[] {
  const { describeActivity } = useActivityText();
  const { onOpenTask } = useTodayHome();
  const { data } = useTasks();
  const items = data?.items ?? [];
  // A missing due date stays undefined, since Date.parse would turn it into NaN and upset the
  // sorting.
  return items.map((item) => ({
    ...attentionOf(item),
    id: item.id,
    title: item.title,
    context: describeActivity(item.latestActivity),
    dueAt: item.dueDate === undefined ? undefined : Date.parse(item.dueDate),
    since: item.latestActivity.occurredAt,
    onOpen: () => onOpenTask(item.id),
  }));
}

const REQUEST_ACTIONS = {
  PERMISSION: "todayHome.waiting.approve",
  ANSWER: "todayHome.waiting.answer",
  FAILURE: "common.open",
} as const;

/** Agents that wait outside tasks. */
function useWaitingRequests(): readonly WaitingItem[] {
  const { onOpenNotification } = useTodayHome();
  const { data } = useTasks();
  // A request that doesn't say what it asks is handled as a question. No dueAt is set, which
  // places requests after everything that has a due time.
  return (data?.waiting ?? []).map((request) => ({
    id: request.id,
    icon: REQUEST_ICONS[request.asks ?? "ANSWER"],
    title: notificationLine(request.title, request),
    context: notificationLine(request.body, request),
    since: request.occurredAt,
    action: REQUEST_ACTIONS[request.asks ?? "ANSWER"],
    onOpen: () => onOpenNotification(request),
  }));
}

function useWaitingTodos(): readonly WaitingItem[] {
  const { unifiedTodoSource, openSection, discuss } = useTodayHome();
  const items = unifiedTodoSource?.waiting.items ?? [];
  return items.map((todo) => ({
    ...ATTENTION.approval,
    id: todo.id,
    title: todo.title,
    context: [todo.systemName, todo.workflowTypeName].filter(Boolean).join(" · "),
    dueAt: todo.dueAt === undefined ? undefined : Date.parse(todo.dueAt),
    since: todo.receivedAt,
    // Needs two calls, where the other kinds need one: the section is opened, then the to-do is
    // made the subject.
    onOpen() {
      openSection("unified");
      discuss(todoSubject(todo));
    },
  }));
}

/** Work items and the to-dos of other systems, by due time. Of what isn't due, agents that wait come first. */
export function useWaiting(): readonly WaitingItem[] {
  const requests = useWaitingRequests();
  const tasks = useWaitingTasks();
  // Two items without a due time give Infinity - Infinity, which is NaN, and `|| 0` makes them
  // equal. The sort is stable, so they keep the order of the spread: requests, tasks, to-dos. An
  // item due tomorrow still comes before an undated request.
  return [...requests, ...tasks, ...useWaitingTodos()].sort(
    (one, other) => (one.dueAt ?? Infinity) - (other.dueAt ?? Infinity) || 0,
  );
}

/** How much waits in all; undefined until the work items are known. */
export function useWaitingCount(): number | undefined {
  const { unifiedTodoSource } = useTodayHome();
  const { data } = useTasks();
  // With 4 pending tasks, 1 waiting request and 2 to-dos the result is 7. A missing to-do source
  // adds 0 and doesn't make the count unknown.
  return data && data.counts.pending + data.waiting.length + (unifiedTodoSource?.waiting.pendingCount ?? 0);
}

/** Systems whose to-dos stand still until the member signs in again. */
export function useExpiredLogins(): readonly ExternalTodoAuthorization[] {
  const { unifiedTodoSource } = useTodayHome();
  // Without a source the optional chain ends before the filter, and callers still get an array
  // whose length they can read.
  return unifiedTodoSource?.waiting.authorizations.filter(({ status }) => status === "EXPIRED") ?? [];
}
