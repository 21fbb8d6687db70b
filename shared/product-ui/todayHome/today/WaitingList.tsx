/*
 * Shows the most urgent things that wait for the member, with links to the full lists and a notice
 * for each system whose login has expired. useWaiting merges and sorts the items, and this panel
 * cuts them to five and draws one row for each. The totals in the heading come from the sources
 * themselves, so they can be higher than the number of rows. The section disappears when there are
 * no rows, no expired logins and no failed load.
 */
import ChevronRight from "lucide-react/icons/chevron-right";
import { useCalmOrder } from "../../chats/useCalmOrder.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useNow } from "../../components/text/useNow.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useTodayHome } from "../context.ts";
import { PanelHeading } from "./PanelHeading.tsx";
import { useExpiredLogins, useTasks, useWaiting, type WaitingItem } from "./useWaiting.ts";

const MAX_ROWS = 5;
const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

/**
 * Picks between the age of an item and its due time, which matters only within a day.
 */
function Due({ item: { dueAt, since } }: { readonly item: WaitingItem }) {
  const t = useTranslate();
  const format = useFormat();
  const now = useNow(MINUTE_MS);
  // A missing due time becomes Infinity and so counts as far off.
  const left = (dueAt ?? Infinity) - now;
  // Something due in 30 hours shows how long it has waited; in 3 hours, its due time in the
  // warning colour; at 0 or less, that it is overdue. The check for undefined also narrows the
  // type for the Date call below.
  if (dueAt === undefined || left > DAY_MS)
    return <RelativeTime value={since} className="shrink-0 text-sm text-muted" />;
  return (
    <time
      dateTime={new Date(dueAt).toISOString()}
      title={format.dateTime(dueAt)}
      className={cn("shrink-0 text-sm tabular-nums", left <= 0 ? "text-danger-ink" : "text-warning-ink")}
    >
      {left <= 0
        ? t("todayHome.waiting.overdue")
        : t("todayHome.waiting.due", { time: format.dayTime(dueAt, now) })}
    </time>
  );
}

function Row({ item }: { readonly item: WaitingItem }) {
  const t = useTranslate();
  // The title and the button at the end both call onOpen. The button has tabIndex -1, so the
  // keyboard stops once per row and not twice for the same action.
  const { icon, title, context, action, onOpen } = item;
  return (
    <li className="flex min-h-10 items-center gap-2.5">
      {decorativeIcon(icon, "text-muted")}
      <button
        type="button"
        data-home-item=""
        className="flex min-w-0 grow items-baseline gap-2.5 rounded-sm text-left"
        onClick={onOpen}
      >
        <span className="min-w-0 truncate">{title}</span>
        <span className="min-w-0 grow basis-0 truncate text-sm text-muted @max-lg/paper:hidden">
          {context}
        </span>
      </button>
      <Due item={item} />
      <Button tabIndex={-1} className="min-w-16" onClick={onOpen}>
        {t(action)}
      </Button>
    </li>
  );
}

/** What needs the member, with one button each. */
export function WaitingList() {
  const t = useTranslate();
  const { onShowTasks, unifiedTodoSource, openSection } = useTodayHome();
  const todos = unifiedTodoSource?.waiting;
  const tasks = useTasks();
  // useWaiting has already sorted by due time, so the cut keeps the most urgent five. Rows are
  // drawn from calm.items and the list spreads calm.hold; both must come from this one call.
  const calm = useCalmOrder(useWaiting().slice(0, MAX_ROWS), Infinity);
  const count = tasks.data?.counts.pending ?? 0;
  const failed = tasks.error !== undefined;
  const expired = useExpiredLogins();
  // A failure alone keeps the section, as its heading holds the retry button.
  if (calm.items.length === 0 && expired.length === 0 && !failed) return undefined;
  return (
    <section aria-labelledby="today-waiting">
      <PanelHeading
        id="today-waiting"
        title={t("todayHome.waiting")}
        onRetry={failed ? tasks.refetch : undefined}
        isMissing={!tasks.data}
      >
        {count > 0 && (
          <TextButton
            className="flex items-center gap-0.5 text-sm font-normal text-muted"
            onClick={onShowTasks}
          >
            {t("todayHome.waiting.tasks", { count })}
            {decorativeIcon(ChevronRight)}
          </TextButton>
        )}
        {todos && todos.pendingCount > 0 && (
          <TextButton
            className="flex items-center gap-0.5 text-sm font-normal text-muted"
            onClick={() => openSection("unified")}
          >
            {t("todayHome.waiting.todos", { count: todos.pendingCount })}
            {decorativeIcon(ChevronRight)}
          </TextButton>
        )}
      </PanelHeading>
      <ul {...calm.hold}>
        {calm.items.map((item) => (
          <Row key={item.id} item={item} />
        ))}
      </ul>
      {expired.map(({ applicationId, systemName }) => (
        <Alert
          key={applicationId}
          tone="warning"
          className="mt-1 py-1.5"
          action={
            <TextButton onClick={() => openSection("unified")}>
              {t("todayHome.unifiedTodos.login")}
            </TextButton>
          }
        >
          {t("todayHome.unifiedTodos.loginNeeded", { system: systemName })}
        </Alert>
      ))}
    </section>
  );
}
