// The start step of every domain. Sorted, one entry a line; a step's `after` decides the order.
export { controlPlaneBridge } from "../controlPlaneBridge/start.ts";
export { conversationShares } from "../conversationShares/start.ts";
export { desensitization } from "../desensitization/start.ts";
export { feedback } from "../feedback/start.ts";
export { fileScheme } from "../files/fileScheme.ts";
export { hostSupervision } from "../hostProgram/start.ts";
export { inbox } from "../inbox/start.ts";
export { memberships } from "../memberships/start.ts";
export { modelGateway } from "../modelGateway/modelGateway.ts";
export { modelProviders } from "../modelProviders/start.ts";
export { navigation } from "../navigation/start.ts";
export { productSettings } from "../productSettings/start.ts";
export { skills } from "../skills/start.ts";
export { tabs } from "../tabs/start.ts";
export { workbench } from "../workbench/start.ts";
export { realtime } from "../realtime/start.ts";
export { workbenchFileServices } from "../workbench/files/start.ts";
