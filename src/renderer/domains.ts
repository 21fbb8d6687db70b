// Every domain that adds pages or fills slots of the main window. Sorted, one entry a line.
export { shellDomain } from "./shell/domain.ts";
