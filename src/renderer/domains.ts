// Every domain that adds pages or fills slots of the main window. Sorted, one entry a line.
export { agentsDomain } from "./agents/domain.ts";
export { attachmentsDomain } from "./attachments/domain.ts";
export { feedbackDomain } from "./feedback/domain.ts";
export { guideDomain } from "./guide/domain.ts";
export { inboxDomain } from "./inbox/domain.ts";
export { membershipsDomain } from "./memberships/domain.ts";
export { modelProvidersDomain } from "./modelProviders/domain.ts";
export { navigationDomain } from "./navigation/domain.ts";
export { productSettingsDomain } from "./productSettings/domain.ts";
export { projectsDomain } from "./projects/domain.ts";
export { runsDomain } from "./runs/domain.ts";
export { quickCreateDomain } from "./quickCreate/domain.ts";
export { runtimesDomain } from "./runtimes/domain.ts";
export { skillsDomain } from "./skills/domain.ts";
export { squadsDomain } from "./squads/domain.ts";
export { workListsDomain } from "./workItems/lists/domain.ts";
export { workbenchDomain } from "./workbench/domain.ts";
