import { dayForModels } from "@corvane/client-sdk/schedules/day.ts";
import { memberTimeZone } from "../account/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";

/** For models that judge or write something with dates: without it, they take this year's for future ones. */
export const todayIn = ({ now }: ControlPlane, timeZone: string): string =>
  `Today is ${dayForModels(now(), timeZone)}.`;

export const todayFor = (plane: ControlPlane, member: WorkspaceCaller): string =>
  todayIn(plane, plane.service(memberTimeZone)(member));
