import { appRequests } from "./app.ts";
import { deepLinksRequests } from "./deepLinks.ts";
import { identityRequests } from "./identity.ts";
import { membershipsRequests } from "./memberships.ts";
import { personalPreferencesRequests } from "./personalPreferences.ts";
import { recoveryRequests } from "./recovery.ts";
import { shellRequests, windowRequests } from "./shell.ts";

/** Every group that pages may call. What stands here is approved; the host refuses all else. */
export const requestGroups = {
  app: appRequests,
  deepLinks: deepLinksRequests,
  identity: identityRequests,
  memberships: membershipsRequests,
  personalPreferences: personalPreferencesRequests,
  recovery: recoveryRequests,
  shell: shellRequests,
  window: windowRequests,
};
