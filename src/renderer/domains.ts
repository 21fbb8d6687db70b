// Every domain that adds pages or fills slots of the main window. Sorted, one entry a line.
export { productSettingsDomain } from "./productSettings/domain.ts";
export { shellDomain } from "./shell/domain.ts";
