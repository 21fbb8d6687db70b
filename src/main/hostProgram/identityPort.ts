import type { DesktopRuntimeIdentitySupervisor } from "../runtimeIdentity/supervisor/supervisor.ts";

/** What host supervision asks of a context's runtime identity. */
export type HostIdentityPort = Omit<DesktopRuntimeIdentitySupervisor, "forceRevoke">;
