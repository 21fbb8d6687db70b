import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

/** Whether the caller's workspace has redaction switched on. */
export const workspaceRedaction = serviceKey<(caller: WorkspaceCaller) => boolean>("workspace redaction");

/** The version of the workspace's redaction settings, by which a sent file says what it was prepared for. */
export const redactionVersion = serviceKey<(caller: WorkspaceCaller) => number>("redaction version");
