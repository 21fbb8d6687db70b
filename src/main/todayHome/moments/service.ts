import type { MomentsOptions } from "./core.ts";
import { momentFeed } from "./feed.ts";
import { momentNotices } from "./notifications.ts";
import { momentPictures } from "./pictures.ts";
import { momentScopes } from "./scope.ts";
import { momentWork } from "./work.ts";
import { momentWorkItemActions } from "./workItemActions.ts";

/** The moments of the home page. All of their data is with the control plane. */
export function createDesktopTodayMomentsService(options: MomentsOptions) {
  const core = { ...options, scopes: momentScopes(options.client, options.identity) };
  return {
    ...momentFeed(core),
    ...momentPictures(core),
    ...momentNotices(core),
    ...momentWork(core),
    ...momentWorkItemActions(core),
  };
}

export type DesktopTodayMomentsService = ReturnType<typeof createDesktopTodayMomentsService>;
