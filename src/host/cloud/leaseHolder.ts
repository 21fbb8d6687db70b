import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { CloudIdentity } from "../../main/cloud/sessions/context.ts";
import { withoutWorkbenchAccess } from "../../main/identity/ownerAccess.ts";
import type { CloudSandboxApi } from "./sandboxApi.ts";

type Resolve = (workspaceId: string) => Promise<CloudIdentity>;

export interface CloudSandboxControlPlane {
  readonly baseUrl: string;
  readonly resolve: Resolve;
  /** Also for a workspace that is no longer the current one. */
  readonly resolvePreparationCleanup?: Resolve;
}

export const ownerScopeDenied = () => new Error("WORKBENCH_OWNER_SCOPE_DENIED");

/** The member who took a lease. The lease outlives the sign-in token with which they took it. */
export class LeaseHolder {
  readonly api: CloudSandboxApi;
  readonly acquiredAs: CloudIdentity;
  readonly #resolve: Resolve;

  constructor(api: CloudSandboxApi, controlPlane: CloudSandboxControlPlane, acquiredAs: CloudIdentity) {
    this.api = api;
    this.acquiredAs = acquiredAs;
    this.#resolve = controlPlane.resolvePreparationCleanup ?? controlPlane.resolve;
  }

  /** With today's token; fails once somebody else has signed in. */
  async identity(): Promise<CloudIdentity> {
    const identity = await withoutWorkbenchAccess(() => this.#resolve(this.acquiredAs.workspaceId));
    if (!sameWorkbenchOwner(identity, this.acquiredAs)) throw ownerScopeDenied();
    return identity;
  }

  /** Never fails: a lease that isn't released expires. */
  async release(leaseId: string): Promise<void> {
    const identity = await this.identity().catch(() => this.acquiredAs);
    await this.api.release(identity, leaseId).catch(() => undefined);
  }
}
