import type { ConnectedSkills, OfficeFrames } from "../../main/skills/ports.ts";
import { serviceToken } from "../lifecycle/host.ts";

/** Optional: the skills that the user's managed connectors bring along. */
export const connectedSkills = serviceToken<ConnectedSkills>("IPC_CAPABILITY_UNAVAILABLE");

/** Optional: without it, a skill's office documents have no preview. */
export const skillOfficeFrames = serviceToken<OfficeFrames>("IPC_CAPABILITY_UNAVAILABLE");
