import { isOneOf } from "../validation/values.ts";

/** The home page's sections, in the order of their tabs. */
export const TODAY_HOME_SECTIONS = [
  "today",
  "unified",
  "moments",
  "reminders",
  "memory",
  "settings",
  "partner",
] as const;
export type TodayHomeSection = (typeof TODAY_HOME_SECTIONS)[number];

/** Undefined for anything else, such as the section of a later version. */
export const parseTodayHomeSection = (value: unknown): TodayHomeSection | undefined =>
  isOneOf(value, TODAY_HOME_SECTIONS) ? value : undefined;

/** Under which a page remembers the section that the member last looked at. */
export const todayHomeSectionStorageKey = (tenantId: string, workspaceId: string, actorId: string): string =>
  `today-home-section:v1:${tenantId}:${workspaceId}:${actorId}`;
