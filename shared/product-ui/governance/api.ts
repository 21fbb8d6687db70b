import type { governanceRequests } from "../../../src/shared/governance/requests.ts";
import type { InWorkspace } from "../../../src/shared/ipc/contract.ts";

/** The governance service as the screens use it. */
export type GovernanceApi = InWorkspace<typeof governanceRequests>;
