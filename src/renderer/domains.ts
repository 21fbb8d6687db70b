// Every domain that adds pages or fills slots of the main window. Sorted, one entry a line.
export { guideDomain } from "./guide/domain.ts";
export { membershipsDomain } from "./memberships/domain.ts";
export { modelProvidersDomain } from "./modelProviders/domain.ts";
export { productSettingsDomain } from "./productSettings/domain.ts";
export { workbenchDomain } from "./workbench/domain.ts";
