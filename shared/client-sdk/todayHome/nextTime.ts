export interface TodaySchedule {
  readonly timeZone: string;
  /** Such as "08:00"; null while it is off. */
  readonly morningAt: string | null;
  readonly eveningAt: string | null;
}

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

/** What clocks in the time zone show at an instant, to the minute, as the instant at which they show it in UTC. */
export function wallClock(timeZone: string): (instant: number) => number {
  const format = new Intl.DateTimeFormat("en-US", {
    timeZone,
    hourCycle: "h23",
    year: "numeric",
    month: "numeric",
    day: "numeric",
    hour: "numeric",
    minute: "numeric",
  });
  return (instant) => {
    const parts = new Map(format.formatToParts(instant).map(({ type, value }) => [type, Number(value)]));
    const [year = 0, month = 1, day, hour, minute] = (
      ["year", "month", "day", "hour", "minute"] as const
    ).map((part) => parts.get(part));
    return Date.UTC(year, month - 1, day, hour, minute);
  };
}

/** When the next of the two times comes; undefined while both are off. */
export function nextMorningEveningTime(
  { timeZone, morningAt, eveningAt }: TodaySchedule,
  now: number,
): number | undefined {
  const wallAt = wallClock(timeZone);
  const wallNow = wallAt(now);
  const offset = Math.floor(now / MINUTE_MS) * MINUTE_MS - wallNow;

  /** A time that clocks skip on that day gives the later of the two instants around the gap. */
  function instantOf(wall: number): number {
    const tried = new Set<number>();
    let instant = wall + offset;
    while (!tried.has(instant)) {
      tried.add(instant);
      const difference = wall - wallAt(instant);
      if (difference === 0) return instant;
      instant += difference;
    }
    return Math.max(...tried);
  }

  const midnight = Math.floor(wallNow / DAY_MS) * DAY_MS;
  const instants = [morningAt, eveningAt].flatMap((time) => {
    const [, hour, minute] = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(time ?? "") ?? [];
    if (hour === undefined) return [];
    const wall = midnight + (Number(hour) * 60 + Number(minute)) * MINUTE_MS;
    const today = instantOf(wall);
    return [today > now ? today : instantOf(wall + DAY_MS)];
  });
  return instants.length > 0 ? Math.min(...instants) : undefined;
}
