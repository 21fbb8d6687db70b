import type { DesktopRuntimeIdentitySupervisor } from "../runtimeIdentity/supervisor/supervisor.ts";

/** What host supervision requires of a context's runtime identity. */
export type HostIdentityPort = Omit<DesktopRuntimeIdentitySupervisor, "forceRevoke">;
