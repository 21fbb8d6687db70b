// Every module of the control plane: one line each, sorted.
export { closing } from "./account/closing.ts";
export { personalPreferences } from "./account/preferences.ts";
export { profile } from "./account/profile.ts";
export { personalTokens } from "./account/tokens.ts";
export { desensitization } from "./desensitization/desensitization.ts";
export { eventLog } from "./events/eventLog.ts";
export { files } from "./files/files.ts";
export { guide } from "./guide/guide.ts";
export { invitations } from "./invitations/invitations.ts";
export { login } from "./login/login.ts";
export { models } from "./models/models.ts";
export { onboarding } from "./onboarding/onboarding.ts";
export { organizations } from "./organizations/organizations.ts";
export { runtimeIdentity } from "./runtimeIdentity/runtimeIdentity.ts";
export { idempotency } from "./storage/idempotency.ts";
export { members } from "./workspaces/members.ts";
export { workspaces } from "./workspaces/workspaces.ts";
