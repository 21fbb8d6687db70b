import type { TodayBriefEditionKind } from "../briefBatches.ts";
import { nextMorningEveningTime, wallClock } from "../nextTime.ts";
import type { TodayBriefSchedule } from "../settings.ts";

type Schedule = Pick<TodayBriefSchedule, "morningAt" | "eveningAt" | "timeZone">;

export interface TodayBriefEditionId {
  readonly kind: TodayBriefEditionKind;
  /** "welcome", or the kind, a colon and the local date. */
  readonly id: string;
  readonly localDate: string;
}

const zoneOf = ({ timeZone }: Schedule) => timeZone ?? new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** The edition whose time has come last today; the welcome as long as none has. */
export function currentTodayBriefEdition(schedule: Schedule, now = Date.now()): TodayBriefEditionId {
  const wall = new Date(wallClock(zoneOf(schedule))(now)).toISOString();
  const localDate = wall.slice(0, 10);
  const time = wall.slice(11, 16);
  const [kind = "welcome"] = (["morning", "evening"] as const)
    .map((name) => ({ name, at: schedule[`${name}At`] ?? "" }))
    .filter(({ at }) => at !== "" && at <= time)
    .sort((one, other) => other.at.localeCompare(one.at))
    .map(({ name }) => name);
  return { kind, id: kind === "welcome" ? kind : `${kind}:${localDate}`, localDate };
}

/** When each edition comes next, the sooner first. */
export const nextTodayBriefEditions = (
  schedule: Schedule,
  now = Date.now(),
): { readonly kind: "morning" | "evening"; readonly at: number }[] =>
  (["morning", "evening"] as const)
    .flatMap((kind) => {
      const times = { morningAt: null, eveningAt: null, [`${kind}At`]: schedule[`${kind}At`] ?? null };
      const at = nextMorningEveningTime({ timeZone: zoneOf(schedule), ...times }, now);
      return at === undefined ? [] : [{ kind, at }];
    })
    .sort((one, other) => one.at - other.at);
