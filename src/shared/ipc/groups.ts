import { appRequests } from "../shell/appRequests.ts";
import { deepLinksRequests } from "../shell/deepLinkRequests.ts";
import { identityRequests } from "../identity/requests.ts";
import { membershipsRequests } from "../memberships/requests.ts";
import { personalPreferencesRequests } from "../productSettings/personalPreferenceRequests.ts";
import { recoveryRequests } from "../shell/recoveryRequests.ts";
import { shellRequests, windowRequests } from "../shell/requests.ts";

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
