import type { PersonalPreferencesRecord } from "@corvane/client-sdk/controlPlane/personalPreferences.ts";
import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

/** The companion that the member has chosen. */
export const digitalPartner =
  serviceKey<
    (
      member: WorkspaceCaller,
    ) => Pick<
      PersonalPreferencesRecord,
      "digitalPartnerAvatar" | "digitalPartnerIdentity" | "digitalPartnerMission"
    >
  >("digital partner");

/** The named zone that a member has chosen in the profile, or else the one of this machine. */
export const memberTimeZone =
  serviceKey<(member: Pick<WorkspaceCaller, "workspaceId" | "actorId">) => string>("member time zone");
