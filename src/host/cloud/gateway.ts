import { mkdir } from "node:fs/promises";
import path from "node:path";
import {
  CLOUD_SANDBOX_HEARTBEAT_MS,
  PREPARATION_INVALID,
  sandboxProxyPath,
  type CloudSandboxConnection,
  type CloudSandboxLease,
} from "@corvane/client-sdk/cloud/sandbox.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isUuidShaped } from "@corvane/client-sdk/validation/values.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import type { CloudTaskOperation } from "../../shared/cloud/requests.ts";
import { sha256Bytes } from "../files/digests.ts";
import { LeaseHolder, ownerScopeDenied, type CloudSandboxControlPlane } from "./leaseHolder.ts";
import { desktopProxyUrl, normalizedBaseUrl, sandboxUnavailable } from "./leaseUrls.ts";
import { CloudSandboxApi } from "./sandboxApi.ts";

const DIRECTORY_KEY_LENGTH = 32;

interface HeldDesktopLease {
  readonly holder: LeaseHolder;
  readonly timer: NodeJS.Timeout;
  lease: CloudSandboxLease;
}

function keepAlive(holder: LeaseHolder, lease: CloudSandboxLease): HeldDesktopLease {
  const renew = async () => {
    held.lease = await holder.api.heartbeat(await holder.identity(), held.lease.leaseId);
  };
  // After a failure, the next connection verifies the lease again.
  const timer = setInterval(() => void renew().catch(() => undefined), CLOUD_SANDBOX_HEARTBEAT_MS).unref();
  const held = { holder, lease, timer };
  return held;
}

/** Names the folder for the files of an owner's cloud computer. */
export const cloudDirectoryKey = ({ actorId, tenantId, workspaceId }: WorkbenchOwnerScope): string =>
  sha256Bytes(JSON.stringify({ actorId, tenantId, workspaceId })).slice(0, DIRECTORY_KEY_LENGTH);

/** The host's way to cloud sandboxes: a desktop lease for each workspace, and a task lease for each session. */
export class ShellCloudSandboxGateway {
  readonly #controlPlane: CloudSandboxControlPlane;
  readonly #workspacesRoot: string;
  readonly #api: CloudSandboxApi;
  readonly #desktopLeases = new Map<string, HeldDesktopLease>();
  /** Overlapping connections would each keep a lease alive. */
  readonly #connections = createSerialQueue();
  #closings = 0;

  constructor(
    controlPlane: CloudSandboxControlPlane,
    workspacesRoot: string,
    fetchImpl: typeof fetch = (...request) => fetch(...request),
  ) {
    this.#controlPlane = controlPlane;
    this.#workspacesRoot = workspacesRoot;
    this.#api = new CloudSandboxApi(normalizedBaseUrl(controlPlane.baseUrl), fetchImpl);
  }

  async available(workspaceId: string): Promise<boolean> {
    return this.#api.isAvailable(await this.#controlPlane.resolve(workspaceId));
  }

  async connection({ actorId, tenantId, workspaceId }: WorkbenchOwnerScope): Promise<CloudSandboxConnection> {
    const scope = { actorId, tenantId, workspaceId };
    const { lease } = await this.#connections(() => this.#holdDesktopLease(scope));
    const key = cloudDirectoryKey(scope);
    const directory = path.join(this.#workspacesRoot, key);
    await mkdir(directory, { recursive: true, mode: 0o700 });
    return {
      state: "ready",
      desktopUrl: desktopProxyUrl(this.#api.baseUrl, lease),
      desktopState: lease.desktopState,
      interactive: true,
      directory,
      directoryBookmark: `corvane-cloud-sandbox:${key}`,
    };
  }

  async prepareTaskEnvironment(workspaceId: string, preparationId: string, operation: CloudTaskOperation) {
    if (!isUuidShaped(preparationId)) throw new Error(PREPARATION_INVALID);
    const { resolve, resolvePreparationCleanup = resolve } = this.#controlPlane;
    const identity = await (operation === "release" ? resolvePreparationCleanup : resolve)(workspaceId);
    return this.#api.prepare(identity, preparationId, operation);
  }

  async mcpServer(workspaceId: string, taskReference: string) {
    const [{ openTaskHandle }, identity] = await Promise.all([
      import("./task/taskHandle.ts"),
      this.#controlPlane.resolve(workspaceId),
    ]);
    return openTaskHandle(new LeaseHolder(this.#api, this.#controlPlane, identity), taskReference);
  }

  isDesktopFrameUrl(text: string): boolean {
    const url = URL.parse(text);
    if (url?.origin !== this.#api.baseUrl.origin) return false;
    return this.#desktopLeases
      .values()
      .some(({ lease }) => url.pathname.startsWith(`${sandboxProxyPath("desktop", lease.leaseId)}/`));
  }

  async close(): Promise<void> {
    const held = [...this.#desktopLeases.values()];
    this.#closings += 1;
    this.#desktopLeases.clear();
    for (const { timer } of held) clearInterval(timer);
    await Promise.all(held.map(({ holder, lease }) => holder.release(lease.leaseId)));
  }

  async #holdDesktopLease(scope: WorkbenchOwnerScope): Promise<HeldDesktopLease> {
    const { workspaceId } = scope;
    const closings = this.#closings;
    const identity = await this.#controlPlane.resolve(workspaceId);
    if (!sameWorkbenchOwner(identity, scope)) throw ownerScopeDenied();
    const held = this.#desktopLeases.get(workspaceId);
    if (held && sameWorkbenchOwner(held.holder.acquiredAs, scope)) {
      const renewed = await this.#api.heartbeatWithRetry(identity, held.lease.leaseId).catch(() => undefined);
      if (renewed) return Object.assign(held, { lease: renewed });
    }
    clearInterval(held?.timer);
    this.#desktopLeases.delete(workspaceId);

    const holder = new LeaseHolder(this.#api, this.#controlPlane, identity);
    const { leaseId } = await this.#api.acquireReady(identity, "WORKBENCH", `desktop:${workspaceId}`);
    try {
      const lease = await this.#api.heartbeatWithRetry(identity, leaseId);
      if (closings !== this.#closings) throw sandboxUnavailable();
      const kept = keepAlive(holder, lease);
      this.#desktopLeases.set(workspaceId, kept);
      return kept;
    } catch (failure) {
      await holder.release(leaseId);
      throw failure;
    }
  }
}
