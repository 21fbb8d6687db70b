// The tables that make up the control-plane client: one line each, sorted.
export { accountOperations } from "./operations/account.ts";
export { builtinSkillOperations } from "./operations/builtinSkills.ts";
export { desensitizationOperations } from "./operations/desensitization.ts";
export { executionOperations, executionRequestOperations } from "./operations/executions.ts";
export { fileOperations } from "./operations/files.ts";
export { firstRunGuideOperations } from "./operations/firstRunGuide.ts";
export { loginOperations } from "./operations/login.ts";
export { mediaOperations } from "./operations/media.ts";
export { modelProviderOperations } from "./operations/modelProviders.ts";
export { modelOperations } from "./operations/models.ts";
export { navigationOperations } from "./operations/navigation.ts";
export { notificationOperations } from "./operations/notifications.ts";
export { onboardingOperations } from "./operations/onboarding.ts";
export { organizationOperations } from "./operations/organizations.ts";
export { realtimeOperations } from "./operations/realtime.ts";
export { logicalRuntimeOperations } from "./operations/runtimeIdentity.ts";
export { workbenchOperations } from "./operations/workbench.ts";
export { workspaceOperations } from "./operations/workspaces.ts";
