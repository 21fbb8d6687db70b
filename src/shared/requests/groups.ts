import { appRequests } from "./app.ts";
import { deepLinksRequests } from "./deepLinks.ts";
import { recoveryRequests } from "./recovery.ts";
import { shellRequests, windowRequests } from "./shell.ts";

/** Every group that pages may call. What stands here is approved; the host refuses all else. */
export const requestGroups = {
  app: appRequests,
  deepLinks: deepLinksRequests,
  recovery: recoveryRequests,
  shell: shellRequests,
  window: windowRequests,
};
