import { dayForModels, timesForModels } from "@corvane/client-sdk/schedules/day.ts";
import { memberTimeZone } from "../account/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";

/** For models that judge or write something with dates: without it, they take this year's for future ones. */
export const todayIn = ({ now }: ControlPlane, timeZone: string): string =>
  `Today is ${dayForModels(now(), timeZone)}.`;

export const todayFor = (plane: ControlPlane, member: WorkspaceCaller): string =>
  todayIn(plane, plane.service(memberTimeZone)(member));

/** When something was said, without which its "tomorrow" would be any day. */
export const saidTimesFor = (plane: ControlPlane, member: Pick<WorkspaceCaller, "workspaceId" | "actorId">) =>
  timesForModels(plane.service(memberTimeZone)(member));
