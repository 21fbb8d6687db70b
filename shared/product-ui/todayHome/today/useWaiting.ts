import type { WorkInboxItem } from "@corvane/client-sdk/inbox/workInbox.ts";
import type { MessageKey } from "@corvane/localization";
import AtSign from "lucide-react/icons/at-sign";
import CircleCheck from "lucide-react/icons/circle-check";
import CircleQuestionMark from "lucide-react/icons/circle-question-mark";
import Stamp from "lucide-react/icons/stamp";
import type { Icon } from "../../components/icon.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { describeActivity } from "../../myWork/activityText.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { useTodayHome } from "../context.ts";
import { TASKS_KEY } from "../keys.ts";

/** Something that needs the member, whatever it comes from. */
export interface WaitingItem {
  readonly id: string;
  readonly icon: Icon;
  readonly title: string;
  readonly context: string;
  /** In epoch milliseconds. */
  readonly dueAt?: number | undefined;
  readonly since: string;
  readonly action: MessageKey;
  readonly onOpen: () => void;
}

const ATTENTION = {
  approval: { icon: Stamp, action: "todayHome.waiting.approve" },
  clarification: { icon: CircleQuestionMark, action: "todayHome.waiting.answer" },
  mentioned: { icon: AtSign, action: "todayHome.waiting.reply" },
} as const;

const REVIEW = { icon: CircleCheck, action: "todayHome.waiting.confirm" } as const;

function attentionOf({ reasons }: WorkInboxItem) {
  const reason = (["approval", "clarification", "mentioned"] as const).find((each) => reasons.includes(each));
  return reason ? ATTENTION[reason] : REVIEW;
}

export function useTasks() {
  const { workSource } = useTodayHome();
  return useQuery({
    key: TASKS_KEY,
    enabled: useDocumentTabVisible(),
    invalidateOn: [workSource.onWorkChanged],
    load: workSource.loadTasks,
  });
}

/** The work items among what waits, by due time. */
export function useWaitingTasks(): readonly WaitingItem[] {
  const t = useTranslate();
  const { onOpenTask } = useTodayHome();
  const { data } = useTasks();
  const items = data?.items ?? [];
  return items
    .map((item) => ({
      ...attentionOf(item),
      id: item.id,
      title: item.title,
      context: describeActivity(item.latestActivity, t),
      dueAt: item.dueDate === undefined ? undefined : Date.parse(item.dueDate),
      since: item.latestActivity.occurredAt,
      onOpen: () => onOpenTask(item.id),
    }))
    .sort((one, other) => (one.dueAt ?? Infinity) - (other.dueAt ?? Infinity) || 0);
}
