import { todaySignalEvent, type TodaySignal } from "@corvane/client-sdk/todayHome/signals.ts";

/**
 * Reloads a query of the home page when its data may have changed, here or on another desktop:
 *
 *     useQuery({ key: ["today", "reminders"], load, invalidateOn: [onTodayChange("reminders")] });
 */
export const onTodayChange =
  (signal: TodaySignal) =>
  (invalidate: () => void): (() => void) => {
    const name = todaySignalEvent(signal);
    addEventListener(name, invalidate);
    return () => removeEventListener(name, invalidate);
  };
