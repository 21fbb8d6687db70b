import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

/** The named zone that a member has chosen in the profile, or else the one of this machine. */
export const memberTimeZone =
  serviceKey<(member: Pick<WorkspaceCaller, "workspaceId" | "actorId">) => string>("member time zone");
