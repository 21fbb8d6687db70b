import type { agentsRequests } from "../../../src/shared/agents/requests.ts";
import type { InWorkspace } from "../../../src/shared/ipc/contract.ts";

/** The agents service as the screens use it. */
export type AgentsApi = InWorkspace<typeof agentsRequests>;

/** Squads offer it too. */
export type ModelDiscoveryApi = Pick<AgentsApi, "startRuntimeModelDiscovery" | "getRuntimeModelDiscovery">;
