/*
 * Draws the top of the today page: the date, weather and editions when there is a brief, the tool
 * buttons, and a headline worded from the member's counts. `useHeadline` picks the wording from
 * the tasks and from what is waiting, and an undefined result shows as a skeleton. The date and
 * the overdue check share one `now`.
 */
import Search from "lucide-react/icons/search";
import SlidersHorizontal from "lucide-react/icons/sliders-horizontal";
import SquarePen from "lucide-react/icons/square-pen";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Skeleton } from "../components/feedback/Skeleton.tsx";
import { useNow } from "../components/text/useNow.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { EditionsMenu } from "./brief/EditionsMenu.tsx";
import { Weather } from "./brief/Weather.tsx";
import { useTodayHome } from "./context.ts";
import { useTasks, useWaiting, useWaitingCount } from "./today/useWaiting.ts";

const MINUTE_MS = 60_000;

/** What the day is like, in numbers; undefined while they load. */
function useHeadline(now: number): string | undefined {
  const t = useTranslate();
  const format = useFormat();
  const { accountDisplayName } = useTodayHome();
  const { data, error } = useTasks();
  const [first] = useWaiting();
  const count = useWaitingCount();
  // A failed load of the tasks ends the waiting with a plain title; without an error the skeleton
  // stays.
  if (!data || count === undefined) return error === undefined ? undefined : t("todayHome.today");
  // No tasks at all and nothing waiting earns a welcome by name. Tasks that merely have nothing
  // waiting get the "clear" wording below.
  if (data.counts.all === 0 && count === 0)
    return t("todayHome.headline.welcome", { name: accountDisplayName });
  if (count === 0) return t("todayHome.headline.clear");
  // The first waiting item alone decides the wording, so it depends on the order that `useWaiting`
  // gives. Without a due time it is Infinity, which is neither overdue nor today, because an
  // invalid date matches no real day.
  const dueAt = first?.dueAt ?? Infinity;
  // At 10:00, an item due at 09:30 makes the headline overdue, one due at 15:00 names that time,
  // and one due tomorrow leaves the bare count.
  if (dueAt <= now) return t("todayHome.headline.overdue", { count });
  if (new Date(dueAt).toDateString() === new Date(now).toDateString())
    return t("todayHome.headline.waitingUntil", { count, time: format.time(dueAt) });
  return t("todayHome.headline.waiting", { count });
}

/** The date, a headline made of counts, and the page's tools. */
export function HomeHeader() {
  const t = useTranslate();
  const format = useFormat();
  // New task and settings are optional: the one needs a callback, the other a section on offer.
  const { briefSource, onSearch, onCreateTask, section, openSection, isOffered } = useTodayHome();
  const now = useNow(MINUTE_MS);
  const headline = useHeadline(now);
  return (
    <header data-slot="today-header">
      <div className="flex min-h-8 items-center gap-1 text-sm">
        <time dateTime={new Date(now).toISOString().slice(0, 10)} className="shrink-0 text-muted">
          {format.date(now, { month: "long", day: "numeric", weekday: "long" })}
        </time>
        <span className="min-w-0 grow truncate text-muted">
          {briefSource && <Weather source={briefSource} />}
        </span>
        {briefSource && <EditionsMenu source={briefSource} />}
        <IconButton icon={Search} label={t("nav.search")} onClick={onSearch} />
        {onCreateTask && (
          <IconButton icon={SquarePen} label={t("todayHome.newTask")} onClick={onCreateTask} />
        )}
        {isOffered("settings") && (
          <IconButton
            icon={SlidersHorizontal}
            label={t("todayHome.settings")}
            aria-pressed={section === "settings"}
            onClick={() => openSection("settings")}
          />
        )}
      </div>
      {headline === undefined ? (
        <Skeleton className="my-2 h-6 w-72 max-w-full" />
      ) : (
        <h1 className="min-h-10 text-2xl font-semibold tracking-tight">{headline}</h1>
      )}
    </header>
  );
}
