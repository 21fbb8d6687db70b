// The request rows of every domain. Sorted, one entry a line.
export { agentsRows } from "./agents/requests.ts";
export { conversationShareRows } from "./conversationShares/requests.ts";
export { skillsRows } from "./skills/requests.ts";
export { cloudSandboxRows } from "./workbench/cloudRequests.ts";
export { desensitizationRows } from "./desensitization/requests.ts";
export { directoriesRows } from "./directories/requests.ts";
export { firstRunGuideRows } from "./productSettings/requests.ts";
export { identityRows } from "./identity/requests.ts";
export { inboxRows } from "./inbox/requests.ts";
export { membershipsRows } from "./memberships/requests.ts";
export { modelProvidersRows } from "./modelProviders/requests.ts";
export { productSettingsRows } from "./productSettings/requests.ts";
export { realtimeRows } from "./realtime/requests.ts";
export { runtimeIdentityRows } from "./runtimeIdentity/requests.ts";
export { shellRows } from "./shell/requests.ts";
export { tabsRows } from "./tabs/requests.ts";
export { workbenchRows } from "./workbench/requests.ts";
