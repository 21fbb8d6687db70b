/*
 * Answers the desktop's requests about runtimes: it resolves the workspace scope first, then reads
 * from the control plane and the local host, or passes an action to one of them. The page load
 * merges this desktop's own registration over the listed inventory and may poll until the local
 * runtime has caught up. Side information such as members, agents and usage falls back to an empty
 * value when it can't be read, so it doesn't block the page. Edits of a runtime carry the version
 * that the caller expects, and input is checked before anything is written.
 */
import { hostname } from "node:os";
import { setTimeout as delay } from "node:timers/promises";
import { runtimeProtocols } from "@corvane/client-sdk/agents/workers.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import {
  normalizeRuntimeAgents,
  normalizeRuntimeUsage,
  normalizeRuntimeView,
  normalizeRuntimeViews,
  runtimeOwnerDisplayNames,
  runtimeServingAgents,
} from "@corvane/client-sdk/runtimes/normalize.ts";
import {
  CLOUD_RUNTIME_TEXTS,
  MAX_CLOUD_SLOTS,
  MAX_RUNTIME_REMARK_LENGTH,
  RUNTIME_VISIBILITIES,
  runtimeDeletionModes,
  TARGET_VERSION_PATTERN,
  USAGE_TIME_ZONE,
  type CloudRuntimeInput,
  type RuntimeDetail,
  type RuntimeInventory,
  type RuntimeUses,
} from "@corvane/client-sdk/runtimes/records.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { isOneOf, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopManagedHostSnapshot } from "../../shared/hostProgram/managedHost.ts";
import type { DesktopHostPreferences } from "../../shared/hostProgram/preferences.ts";
import type { RuntimePageData } from "../../shared/runtimes/requests.ts";
import { sameBinding, type DesktopHostSnapshot } from "../hostProgram/snapshot.ts";
import type { DesktopWorkspaceHostSupervisor } from "../hostProgram/workspaces/workspaceHostSupervisor.ts";
import { workspaceScope, type ScopeIdentity, type WorkspaceScope } from "../identity/workspaceScope.ts";
import {
  isSettled,
  mergeCurrentById,
  projectCurrentV2Inventory,
  resolveLocalRuntimeId,
  withSettingsOf,
  type RegistrationIdentity,
} from "./inventory.ts";

/**
 * With the default 40 attempts the pauses add up to 10 seconds at most, besides the time of the
 * reads.
 */
const INVENTORY_POLL_MS = 250;
const DAY_MS = 86_400_000;
const ID_INVALID = "DESKTOP_RUNTIME_ID_INVALID";
const PROTOCOL_INVALID = "DESKTOP_RUNTIME_PROTOCOL_INVALID";

/**
 * Names the part of the host supervisor used here, so another object with these members can stand
 * in for it.
 */
export type ManagedHost = Pick<
  DesktopWorkspaceHostSupervisor,
  | "snapshot"
  | "doctor"
  | "logs"
  | "structuredLogs"
  | "openLogFile"
  | "getPreferences"
  | "setPreferences"
  | "reconcile"
  | "start"
  | "restart"
  | "shutdown"
>;

/**
 * The constructor's options can replace each of these one by one; the clock sets the usage windows
 * and the attempts bound the inventory polling.
 */
const defaults = {
  now: () => Date.now(),
  localDeviceName: () => hostname(),
  waitForInventory: (milliseconds: number) => delay(milliseconds),
  inventoryPollAttempts: 40,
};

/**
 * The assertion signature narrows types for the caller: after a passed isOneOf check, a plain
 * string can go to the client as one of the allowed values.
 */
function check(condition: boolean, code: string): asserts condition {
  if (!condition) throw new Error(code);
}

const absent = () => undefined;
const empty = () => [];

/** A platform that doesn't know the question serves cloud runtimes. */
const withoutCapabilities = (failure: unknown) => ({
  cloudRuntimes: failureField(failure, "status") === 404,
});

/**
 * Takes over named fields only, and of the binding just the workspace id, so a field added to the
 * host's snapshot doesn't reach the page by itself.
 */
const hostSnapshot = ({
  state,
  cliState,
  pid,
  message,
  runtimeId,
  binding,
}: DesktopHostSnapshot): DesktopManagedHostSnapshot =>
  present({ state, cliState, pid, message, runtimeId, workspaceId: binding?.workspaceId });

/**
 * The host call may resolve in a state other than the wanted one, so the state decides between
 * success and the given error code.
 */
function requireState(snapshot: DesktopHostSnapshot, goal: DesktopHostSnapshot["state"], code: string) {
  check(snapshot.state === goal, code);
  return hostSnapshot(snapshot);
}

/** The workspace's runtimes and the local host program. Reading never acts on the host. */
export class DesktopRuntimesService {
  readonly #client: ControlPlaneClient;
  readonly #host: ManagedHost;
  readonly #options: typeof defaults;
  readonly #scope: (workspaceId: string) => Promise<WorkspaceScope>;

  constructor(
    client: ControlPlaneClient,
    identity: ScopeIdentity,
    managedHost: ManagedHost,
    options?: Partial<typeof defaults>,
  ) {
    this.#client = client;
    this.#host = managedHost;
    this.#options = { ...defaults, ...options };
    // The resolver is called anew by every public method, before it touches the client or the
    // host, so scope and bearer are not kept between requests.
    this.#scope = workspaceScope(identity, {
      invalid: ID_INVALID,
      denied: "DESKTOP_RUNTIME_WORKSPACE_SCOPE_DENIED",
    });
  }

  async load(workspaceId: string): Promise<RuntimePageData> {
    const scope = await this.#scope(workspaceId);
    const { tenantId, actorId, bearer, role } = scope;
    const client = this.#client;
    const host = this.#host.snapshot();
    // One description of this computer serves both the polling and the final lookup, so they can't
    // disagree about name or id.
    const local = { actorId, deviceName: this.#options.localDeviceName(), runtimeId: host.runtimeId };
    // Only the inventory may fail the page. The lists fall back to empty, and a capabilities
    // failure means no cloud runtimes unless its status is 404.
    const [first, { cloudRuntimes }, fleets, agents, members] = await Promise.all([
      this.#readInventory(scope),
      client.getRuntimeCapabilitiesV1(tenantId, workspaceId, bearer).catch(withoutCapabilities),
      client.listRuntimeFleetsV1(tenantId, workspaceId, bearer).catch(empty),
      client.listAgentsV1(tenantId, workspaceId, "false", bearer).catch(empty),
      client.listWorkspaceMembersV1(workspaceId, bearer).catch(empty),
    ]);

    // Waiting makes sense only if the host runs for this very workspace. It is also skipped when
    // the device list was unreadable, since tools could then not be judged.
    const mayBeLate = first.complete && host.state === "running" && sameBinding(host.binding, scope);
    const inventory = mayBeLate
      ? await this.#waitForLocalInventory(scope, local, first.inventory)
      : first.inventory;

    const window = this.#usageWindow(7);
    // One request goes out per runtime, after the polling so that a late local runtime is
    // included. A failed one adds nothing, and flat() joins the rest.
    const usage = await Promise.all(
      inventory.runtimes.map(({ id }) => this.#readUsage(scope, id, window).catch(empty)),
    );
    // Resolved against the final inventory: without a host id, the match by name may succeed only
    // after the wait.
    const runtimeId = resolveLocalRuntimeId(inventory, local);
    return {
      ...inventory,
      cloudRuntimes,
      runtimeOwnerNames: runtimeOwnerDisplayNames(inventory.runtimes, members),
      fleets,
      runtimeUsage: usage.flat(),
      runtimeAgents: normalizeRuntimeAgents(agents),
      currentRole: role,
      managedHost: { ...hostSnapshot(host), deviceName: local.deviceName, ...present({ runtimeId }) },
    };
  }

  async loadDetail(workspaceId: string, runtimeId: string, toolProtocol?: string): Promise<RuntimeDetail> {
    const { scope, path, bearer } = await this.#runtimeScope(workspaceId, runtimeId);
    // Leaving the protocol out is allowed; an unknown one is refused before any detail is
    // requested.
    check(toolProtocol === undefined || isOneOf(toolProtocol, runtimeProtocols), PROTOCOL_INVALID);
    const client = this.#client;
    const window = this.#usageWindow(90);
    const identity = this.#managedV2Identity();
    // The promise is kept because it is used twice: below with its failure swallowed, and later,
    // if there is no current registration, awaited with the failure intact.
    const listed = client.getRuntimeV1(...path, bearer).then(normalizeRuntimeView);
    // The registration is projected only when the requested runtime is this desktop's own. Failed
    // usage goes through the normalizer with undefined, so the result has the same form as a
    // successful read.
    const [current, settings, device, usage, members, agents, executions] = await Promise.all([
      identity?.logicalRuntimeId === runtimeId
        ? projectCurrentV2Inventory(client, scope, identity)
        : undefined,
      listed.catch(absent),
      client.getRunnerDeviceV1(...path, bearer).catch(absent),
      this.#readUsage(scope, runtimeId, window).catch(() =>
        normalizeRuntimeUsage(undefined, runtimeId, ...window),
      ),
      client.listWorkspaceMembersV1(workspaceId, bearer).catch(empty),
      client.listAgentsV1(scope.tenantId, workspaceId, "false", bearer).catch(empty),
      client.listExecutionsV1(scope.tenantId, bearer).catch(empty),
    ]);
    // This runs after all reads and before the result is built, so a rejection withholds the whole
    // detail.
    await scope.verify();
    // For this desktop's own runtime the listed record only supplies settings and may be absent.
    // For another runtime it is the sole source, so its failure rejects the call.
    const runtime = current ? withSettingsOf(settings, current.runtime) : await listed;
    const runnerDevice = current?.device ?? device;
    // An omitted or undetected protocol selects the first tool; with no tools the selection is
    // undefined.
    const tools = runnerDevice?.detectedTools ?? [];
    return {
      runtime,
      ...present({
        runnerDevice,
        selectedTool: tools.find(({ protocol }) => protocol === toolProtocol) ?? tools[0],
      }),
      ownerName: runtimeOwnerDisplayNames([runtime], members)[runtime.ownerActorId] ?? "",
      servingAgents: runtimeServingAgents(normalizeRuntimeAgents(agents), executions, workspaceId, runtimeId),
      usage,
    };
  }

  /** The user has just done something on this computer. */
  async noteUse(workspaceId: string): Promise<void> {
    const { tenantId, bearer } = await this.#scope(workspaceId);
    const runtimeId = this.#managedV2Identity()?.logicalRuntimeId;
    // It may not be registered yet.
    if (runtimeId !== undefined)
      await this.#client.noteOwnLogicalRuntimeUseV2(tenantId, workspaceId, runtimeId, bearer);
  }

  /**
   * This and the similar host readers below need only the scope check to succeed; its result is
   * dropped, and a rejection keeps the host from being asked.
   */
  loadManagedHostLogs(workspaceId: string) {
    return this.#scope(workspaceId).then(() => this.#host.logs());
  }

  loadManagedHostStructuredLogs(workspaceId: string) {
    return this.#scope(workspaceId).then(() => this.#host.structuredLogs());
  }

  loadManagedHostDoctor(workspaceId: string) {
    return this.#scope(workspaceId).then(() => this.#host.doctor());
  }

  openManagedHostLogFile(workspaceId: string) {
    return this.#scope(workspaceId).then(() => this.#host.openLogFile());
  }

  loadManagedHostPreferences(workspaceId: string) {
    return this.#scope(workspaceId).then(() => this.#host.getPreferences());
  }

  async updateManagedHostPreferences(workspaceId: string, preferences: DesktopHostPreferences) {
    const { state } = await this.#scope(workspaceId);
    // The preferences are stored before the reconcile, which can then work with them. If the
    // reconcile rejects, the call rejects although the storing has finished.
    const saved = await this.#host.setPreferences(preferences);
    await this.#host.reconcile(state);
    return saved;
  }

  async restartManagedHost(workspaceId: string) {
    const { state } = await this.#scope(workspaceId);
    // The host is reconciled with the same auth state that the restart then gets, and a failed
    // reconcile prevents the restart.
    await this.#host.reconcile(state);
    return requireState(await this.#host.restart(state), "running", "DESKTOP_HOST_RESTART_FAILED");
  }

  async startManagedHost(workspaceId: string) {
    const { state } = await this.#scope(workspaceId);
    return requireState(await this.#host.start(state), "running", "DESKTOP_HOST_START_FAILED");
  }

  async stopManagedHost(workspaceId: string) {
    await this.#scope(workspaceId);
    return requireState(await this.#host.shutdown(), "stopped", "DESKTOP_HOST_STOP_FAILED");
  }

  async updateRemark(workspaceId: string, runtimeId: string, expectedVersion: number, remark: string) {
    const { target, bearer } = await this.#writeScope(workspaceId, runtimeId, expectedVersion);
    // Length is measured on the trimmed text, which is also what is sent. A remark of spaces alone
    // passes and goes out as an empty string.
    check(remark.trim().length <= MAX_RUNTIME_REMARK_LENGTH, "DESKTOP_RUNTIME_REMARK_INVALID");
    return normalizeRuntimeView(
      await this.#client.updateRuntimeV1(...target, { remark: remark.trim() }, bearer),
    );
  }

  async updateVisibility(
    workspaceId: string,
    runtimeId: string,
    expectedVersion: number,
    protocolFamily: string,
    visibility: string,
  ) {
    const { target, bearer } = await this.#writeScope(workspaceId, runtimeId, expectedVersion);
    // Both checks come after the scope and version checks, so with several bad arguments those
    // errors are reported first.
    check(isOneOf(protocolFamily, runtimeProtocols), PROTOCOL_INVALID);
    check(isOneOf(visibility, RUNTIME_VISIBILITIES), "DESKTOP_RUNTIME_VISIBILITY_INVALID");
    return normalizeRuntimeView(
      await this.#client.updateRuntimeV1(...target, { protocolFamily, visibility }, bearer),
    );
  }

  async requestUpdate(
    workspaceId: string,
    runtimeId: string,
    expectedVersion: number,
    targetVersion: string,
  ) {
    const { target, bearer } = await this.#writeScope(workspaceId, runtimeId, expectedVersion);
    check(TARGET_VERSION_PATTERN.test(targetVersion), "DESKTOP_RUNTIME_TARGET_VERSION_INVALID");
    return normalizeRuntimeView(
      await this.#client.requestRuntimeUpdateV1(...target, { targetVersion }, bearer),
    );
  }

  /** Only for those who may delete the runtime. */
  async loadUses(workspaceId: string, runtimeId: string): Promise<RuntimeUses> {
    const { path, bearer } = await this.#runtimeScope(workspaceId, runtimeId);
    // Only the plan is requested here, nothing is deleted. Missing fields read as no executions
    // and no workers.
    const { executions = 0, workers = [] } = await this.#client.planRuntimeDeletionV1(...path, bearer);
    return { executions, workers };
  }

  async deleteRuntime(workspaceId: string, runtimeId: string, mode: string): Promise<void> {
    const { path, bearer } = await this.#runtimeScope(workspaceId, runtimeId);
    check(isOneOf(mode, runtimeDeletionModes), "DESKTOP_RUNTIME_DELETION_MODE_INVALID");
    // Deleting needs the confirmation from a plan, so a new plan is fetched for each deletion,
    // whatever loadUses returned earlier.
    const { confirmation } = await this.#client.planRuntimeDeletionV1(...path, bearer);
    await this.#client.deleteRuntimeV1(...path, { mode, confirmation }, bearer);
  }

  async createCloudRuntime(workspaceId: string, input: CloudRuntimeInput) {
    const { tenantId, bearer } = await this.#scope(workspaceId);
    // Text of spaces alone is refused, but length is counted on the untrimmed text, which is also
    // what is sent.
    for (const [key, maximum] of CLOUD_RUNTIME_TEXTS) {
      check(input[key].trim() !== "" && input[key].length <= maximum, "DESKTOP_RUNTIME_TEXT_INVALID");
    }
    const { fleetName, nodeName, provider, region, providerNodeReference, slots } = input;
    // This refuses fractions, NaN and values outside 1 to MAX_CLOUD_SLOTS. It stands before the
    // first request, so bad input creates no fleet.
    check(
      Number.isSafeInteger(slots) && slots >= 1 && slots <= MAX_CLOUD_SLOTS,
      "DESKTOP_RUNTIME_CLOUD_INVALID",
    );
    // The fleet has to exist first, because the node is added under its id.
    const fleet = await this.#client.createRuntimeFleetV1(
      tenantId,
      workspaceId,
      { name: fleetName, provider, region },
      bearer,
    );
    const fields = { name: nodeName, providerNodeReference, slots };
    const node = await this.#client.addRuntimeFleetNodeV1(tenantId, workspaceId, fleet.id, fields, bearer);
    // The fleet was returned before the node existed, so the node is appended to a copy here
    // instead of reading the fleet again.
    return { ...fleet, nodes: [...fleet.nodes, node] };
  }

  /**
   * Gathers the ids in the order in which the client's methods take them. The tuple type lets
   * callers spread path into those arguments.
   */
  async #runtimeScope(workspaceId: string, runtimeId: string) {
    const scope = await this.#scope(workspaceId);
    check(isUuid(runtimeId), ID_INVALID);
    return { scope, bearer: scope.bearer, path: [scope.tenantId, workspaceId, runtimeId] as const };
  }

  async #writeScope(workspaceId: string, runtimeId: string, expectedVersion: number) {
    const { path, bearer } = await this.#runtimeScope(workspaceId, runtimeId);
    // Adds the expected version as the fourth argument, after tenant, workspace and runtime, so
    // target can be spread into the versioned client calls.
    return {
      bearer,
      target: [...path, strongVersion(expectedVersion, "DESKTOP_RUNTIME_VERSION_INVALID")] as const,
    };
  }

  /**
   * Both ids are needed, as the projection looks up the runtime by one and the registration by the
   * other. A doctor call that throws counts as no registration, so reads go on without it.
   */
  #managedV2Identity(): RegistrationIdentity | undefined {
    try {
      const { logicalRuntimeId, registrationId } = this.#host.doctor().identity;
      return logicalRuntimeId && registrationId ? { logicalRuntimeId, registrationId } : undefined;
    } catch {
      return undefined;
    }
  }

  /** Not `complete` when the devices could not be read. */
  async #readInventory(scope: WorkspaceScope): Promise<{ inventory: RuntimeInventory; complete: boolean }> {
    const { tenantId, workspaceId, bearer } = scope;
    const identity = this.#managedV2Identity();
    // The three reads differ in weight: a failed runtime list rejects, a failed device list marks
    // the result incomplete, and a failed projection merely leaves the lists as they are.
    const [runtimes, devices, current] = await Promise.all([
      this.#client.listRuntimesV1(tenantId, workspaceId, bearer).then(normalizeRuntimeViews),
      this.#client.listRunnerDevicesV1(tenantId, workspaceId, bearer).catch(absent),
      identity && projectCurrentV2Inventory(this.#client, scope, identity).catch(absent),
    ]);
    return {
      inventory: mergeCurrentById({ runtimes, runnerDevices: devices ?? [] }, current),
      complete: devices !== undefined,
    };
  }

  /** A host that has just started is online before its first heartbeat says so. */
  async #waitForLocalInventory(
    scope: WorkspaceScope,
    local: Parameters<typeof isSettled>[1],
    known: RuntimeInventory,
  ): Promise<RuntimeInventory> {
    let inventory = known;
    // The test comes before the pause, so an inventory that is already settled costs no wait. When
    // the attempts run out, the last good inventory is returned unsettled.
    for (let left = this.#options.inventoryPollAttempts; left > 0 && !isSettled(inventory, local); left--) {
      await this.#options.waitForInventory(INVENTORY_POLL_MS);
      const next = await this.#readInventory(scope).catch(absent);
      // A failed or incomplete read uses up an attempt but keeps the previous inventory, so
      // devices already known don't vanish from the page.
      if (next?.complete) inventory = next.inventory;
    }
    return inventory;
  }

  #usageWindow(days: number): [from: string, to: string] {
    // The clock is read once so that both ends are exactly the given days apart: 7 days are
    // 604,800,000 ms.
    const now = this.#options.now();
    return [new Date(now - days * DAY_MS).toISOString(), new Date(now).toISOString()];
  }

  async #readUsage(
    { tenantId, workspaceId, bearer }: WorkspaceScope,
    runtimeId: string,
    window: [string, string],
  ) {
    const usage = await this.#client.getRuntimeUsageV1(
      tenantId,
      workspaceId,
      runtimeId,
      ...window,
      USAGE_TIME_ZONE,
      bearer,
    );
    return normalizeRuntimeUsage(usage, runtimeId, ...window);
  }
}
