import type { ConnectedSkills } from "../../main/skills/ports.ts";
import { serviceToken } from "../lifecycle/host.ts";

/** Optional: the skills that the user's managed connectors bring along. */
export const connectedSkills = serviceToken<ConnectedSkills>("IPC_CAPABILITY_UNAVAILABLE");
