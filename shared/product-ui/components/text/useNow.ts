import { useEffect, useState } from "react";

/** The current time, renewed at an interval while `active`. */
export function useNow(intervalMs: number, active = true): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!active) return;
    const timer = setInterval(() => setNow(Date.now()), intervalMs);
    return () => clearInterval(timer);
  }, [intervalMs, active]);
  return now;
}

const MINUTE_MS = 60_000;

/** The day where the user is, such as "2027-03-01". */
export const useLocalDay = (): string =>
  new Intl.DateTimeFormat("en-CA", { dateStyle: "short" }).format(useNow(MINUTE_MS));
