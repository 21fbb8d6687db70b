/*
 * Lays out the front page in one of three shapes: the first steps alone, the side column alone, or
 * a grid with both columns. Which one is drawn depends on the first day, what waits, the
 * reminders, the model and the brief. The hooks run before the first return, so their order is the
 * same for each shape.
 */
import { cn } from "../../components/cn.ts";
import { SkeletonRows } from "../../components/feedback/Skeleton.tsx";
import { lazyScreen } from "../../start/lazyScreen.tsx";
import { useTodayHome } from "../context.ts";
import { FirstSteps, useIsFirstDay } from "../today/FirstSteps.tsx";
import { SideColumn } from "../today/SideColumn.tsx";
import { useExpiredLogins, useWaiting } from "../today/useWaiting.ts";
import { WaitingList } from "../today/WaitingList.tsx";
import { useReminders } from "../useReminders.ts";

const BriefSection = lazyScreen(
  async () => (await import("../brief/BriefSection.tsx")).BriefSection,
  <SkeletonRows count={3} />,
);

/** The front page: what waits for the member, the stories of the day, and beside them what is new. */
export function TodaySection() {
  const { briefSource, briefView, hasModel } = useTodayHome();
  const isFirstDay = useIsFirstDay();
  const waits = useWaiting().length + useExpiredLogins().length > 0;
  // Reminders that haven't loaded count as news, since undefined is not 0, so the page doesn't
  // settle on the first steps alone too early.
  const hasNews = useReminders().data?.items.length !== 0;
  const brief = briefSource && (
    <div className="border-t-2 border-ink pt-4 first:border-t-0 first:pt-0">
      <BriefSection source={briefSource} />
    </div>
  );
  if (isFirstDay && !hasNews && !brief)
    return (
      <div className="max-w-200 pt-3 pb-10">
        <FirstSteps />
      </div>
    );
  // The brief itself says what it lacks.
  const needsModel = isFirstDay === false && hasModel === false && !brief;
  // Tested against false and not negated, so an undefined answer falls through to the grid.
  if (isFirstDay === false && !waits && !needsModel && !brief)
    return (
      <div className="max-w-200 pt-3 pb-10">
        <SideColumn />
      </div>
    );
  // While a card is chosen, the side column on wide paper is invisible but keeps its room, so the
  // columns don't shift.
  return (
    <div
      data-slot="today-section"
      className={cn(
        "grid gap-x-8 gap-y-6 pt-3 pb-10 @min-[680px]/paper:grid-cols-[minmax(0,50rem)_13.5rem] @min-[1160px]/paper:grid-cols-[minmax(0,50rem)_20rem]",
        // Nothing is new on the first day, and no room is kept for it.
        briefView.cardId === undefined && "has-[[data-slot=today-news]:empty]:grid-cols-[minmax(0,50rem)]!",
      )}
    >
      <div className="flex min-w-0 flex-col gap-6">
        <WaitingList />
        {(isFirstDay || needsModel) && <FirstSteps />}
        {brief}
      </div>
      <div data-slot="today-side" className="relative">
        <div className={briefView.cardId === undefined ? undefined : "@min-[680px]/paper:invisible"}>
          <SideColumn />
        </div>
      </div>
    </div>
  );
}
