import type { ControlPlaneModule } from "../module.ts";
import { closing } from "./account/closing.ts";
import { personalPreferences } from "./account/preferences.ts";
import { profile } from "./account/profile.ts";
import { personalTokens } from "./account/tokens.ts";
import { files } from "./files/files.ts";
import { invitations } from "./invitations/invitations.ts";
import { onboarding } from "./onboarding.ts";
import { organizations } from "./organizations.ts";
import { members } from "./workspaces/members.ts";
import { workspaces } from "./workspaces/workspaces.ts";

/** What accounts have and where they work. */
export const workModules: readonly ControlPlaneModule[] = [
  workspaces,
  members,
  organizations,
  files,
  profile,
  closing,
  personalPreferences,
  personalTokens,
  invitations,
  onboarding,
];
