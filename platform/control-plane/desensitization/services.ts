import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

/** Whether the caller's workspace has redaction switched on. */
export const workspaceRedaction = serviceKey<(caller: WorkspaceCaller) => boolean>("workspace redaction");
