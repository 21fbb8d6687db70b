// Every request group that pages may call; the host denies all other channels. Sorted, one entry a line.
export { appRequests } from "../shell/appRequests.ts";
export { cloudSandboxRequests } from "../workbench/requests.ts";
export { deepLinksRequests } from "../shell/deepLinkRequests.ts";
export { desensitizationRequests } from "../desensitization/requests.ts";
export { directoriesRequests } from "../directories/requests.ts";
export { identityRequests } from "../identity/requests.ts";
export { membershipsRequests } from "../memberships/requests.ts";
export { modelProvidersRequests } from "../modelProviders/requests.ts";
export { personalPreferencesRequests } from "../productSettings/personalPreferenceRequests.ts";
export { realtimeRequests } from "../realtime/requests.ts";
export { recoveryRequests } from "../shell/recoveryRequests.ts";
export { runtimeIdentityRequests } from "../runtimeIdentity/requests.ts";
export { shellRequests } from "../shell/requests.ts";
export { tabsRequests } from "../tabs/requests.ts";
export { windowRequests } from "../shell/requests.ts";
export { workbenchRequests } from "../workbench/requests.ts";
export { workbenchUiRequests } from "../workbench/requests.ts";
