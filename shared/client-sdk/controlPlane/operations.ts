import { accountOperations } from "./operations/account.ts";
import { fileOperations } from "./operations/files.ts";
import { loginOperations } from "./operations/login.ts";
import { modelOperations } from "./operations/models.ts";
import { onboardingOperations } from "./operations/onboarding.ts";
import { organizationOperations } from "./operations/organizations.ts";
import { workspaceOperations } from "./operations/workspaces.ts";

/** All that the control-plane client can ask. */
export const controlPlaneOperations = {
  ...loginOperations,
  ...accountOperations,
  ...workspaceOperations,
  ...onboardingOperations,
  ...organizationOperations,
  ...fileOperations,
  ...modelOperations,
};
