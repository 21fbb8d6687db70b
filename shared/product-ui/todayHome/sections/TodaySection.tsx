import { useTodayHome } from "../context.ts";
import { FirstSteps, useIsFirstDay } from "../today/FirstSteps.tsx";
import { SideColumn } from "../today/SideColumn.tsx";
import { useExpiredLogins, useWaiting } from "../today/useWaiting.ts";
import { WaitingList } from "../today/WaitingList.tsx";
import { useReminders } from "../useReminders.ts";

/** The front page: what waits for the member, the stories of the day, and beside them what is new. */
export function TodaySection() {
  const { briefSource, hasModel } = useTodayHome();
  const isFirstDay = useIsFirstDay();
  const waits = useWaiting().length + useExpiredLogins().length > 0;
  const hasNews = useReminders().data?.items.length !== 0;
  if (isFirstDay && !hasNews)
    return (
      <div className="max-w-200 pt-3 pb-10">
        <FirstSteps />
      </div>
    );
  const needsModel = isFirstDay === false && hasModel === false;
  if (isFirstDay === false && !waits && !needsModel && !briefSource)
    return (
      <div className="max-w-200 pt-3 pb-10">
        <SideColumn />
      </div>
    );
  return (
    <div className="grid gap-x-8 gap-y-6 pt-3 pb-10 @min-[680px]/paper:grid-cols-[minmax(0,50rem)_13.5rem] @min-[1160px]/paper:grid-cols-[minmax(0,50rem)_20rem]">
      <div className="flex min-w-0 flex-col gap-6">
        <WaitingList />
        {(isFirstDay || needsModel) && <FirstSteps />}
        {briefSource && (
          <div className="border-t-2 border-ink pt-5">
            <briefSource.Cards />
          </div>
        )}
      </div>
      <SideColumn />
    </div>
  );
}
