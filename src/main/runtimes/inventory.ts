/*
 * Combines the control plane's lists of runtimes and devices with what this desktop's own
 * registration says, and works out which entry is the local computer. The registration is
 * projected into the same runtime and device shapes as the lists, then merged over them by id,
 * while settings made by people are kept from the list. Finding the local runtime relies on the
 * host's id or, failing that, on owner and device name, and the test for a settled inventory
 * builds on that result.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { RunnerDevice } from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";
import type { RuntimeInventory, RuntimeView } from "@corvane/client-sdk/runtimes/records.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkspaceScope } from "../identity/workspaceScope.ts";

export interface RegistrationIdentity {
  readonly logicalRuntimeId: string;
  readonly registrationId: string;
}

export interface CurrentRuntime {
  readonly runtime: RuntimeView;
  readonly device: RunnerDevice;
}

/** This desktop's registration as a runtime and its device; it is fresher than the lists. */
export async function projectCurrentV2Inventory(
  client: ControlPlaneClient,
  { tenantId, workspaceId, actorId, bearer }: WorkspaceScope,
  { logicalRuntimeId: id, registrationId }: RegistrationIdentity,
): Promise<CurrentRuntime | undefined> {
  // Both reads run at once, and a failure of either rejects the call; the caller decides whether
  // it can do without the projection.
  const [own, snapshot] = await Promise.all([
    client.listOwnLogicalRuntimesV2(tenantId, workspaceId, bearer),
    client.getRuntimeRegistrationSnapshotV2(tenantId, workspaceId, registrationId, bearer),
  ]);
  const logical = own.find(({ logicalRuntimeId }) => logicalRuntimeId === id);
  // The two answers must agree on both ids, otherwise the snapshot could describe another runtime
  // and nothing is projected.
  if (!logical || snapshot.registrationId !== registrationId || snapshot.logicalRuntimeId !== id)
    return undefined;
  // Every readiness other than READY shows as OFFLINE with 0 available slots, even if the snapshot
  // still reports free ones.
  const online = snapshot.readiness === "READY";
  // An empty version text also falls back to the logical runtime's version, which ?? would not do.
  const runnerVersion = snapshot.runnerVersion || logical.runnerVersion;
  const common = {
    id,
    tenantId,
    workspaceId,
    ownerActorId: actorId,
    remark: "",
    status: online ? "ONLINE" : "OFFLINE",
    totalSlots: snapshot.totalSlots,
    availableSlots: online ? snapshot.availableSlots : 0,
  } as const;
  // The two version fields differ: the runtime's is the numeric resource version, the device's is
  // the runner version text, with the number in versionNumber.
  return {
    runtime: {
      ...common,
      name: logical.displayName,
      visibility: logical.managementMode === "WORKSPACE_MANAGED" ? "WORKSPACE" : "PRIVATE",
      runnerVersion,
      updateState: "CURRENT",
      activeExecutions: snapshot.activeLeaseCount,
      version: snapshot.resourceVersion,
      updatedAt: snapshot.lastHeartbeatAt ?? logical.lastHeartbeatAt ?? snapshot.registeredAt,
      allowedActions: ["READ", "USE"],
    },
    device: {
      ...common,
      deviceName: logical.displayName,
      version: runnerVersion,
      versionNumber: snapshot.resourceVersion,
      timezone: new Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC",
      detectedTools: snapshot.tools.map(({ protocolFamily, version = "", health, models }) => ({
        protocol: protocolFamily,
        executablePath: "",
        version,
        health,
        models: [...models],
      })),
      credentialGeneration: snapshot.credentialGeneration,
      registeredAt: snapshot.registeredAt,
      ...present({ lastHeartbeatAt: snapshot.lastHeartbeatAt }),
    },
  };
}

/** A registration knows nothing of what people have set, nor of the version that their next change needs. */
export function withSettingsOf(listed: RuntimeView | undefined, runtime: RuntimeView): RuntimeView {
  if (!listed) return runtime;
  // With a listed version of 4 and a registration at 9, the result carries 4, while status, slots
  // and executions stay those of the registration.
  const { remark, visibility, updateState, version, allowedActions } = listed;
  return { ...runtime, remark, visibility, updateState, version, allowedActions };
}

export function mergeCurrentById(
  inventory: RuntimeInventory,
  current: CurrentRuntime | undefined,
): RuntimeInventory {
  if (!current) return inventory;
  // Filtering by this removes the listed entry that the current one replaces, so the current
  // runtime appears once and comes first.
  const isOther = ({ id }: { readonly id: string }) => id !== current.runtime.id;
  const listed = inventory.runtimes.find((runtime) => !isOther(runtime));
  return {
    runtimes: [withSettingsOf(listed, current.runtime), ...inventory.runtimes.filter(isOther)],
    runnerDevices: [current.device, ...inventory.runnerDevices.filter(isOther)],
  };
}

/**
 * " Mac-Mini.LOCAL " becomes "mac-mini": lower case comes before the suffix test, and the fixed
 * locale keeps the result independent of the system language.
 */
const normalizedDeviceName = (name: string) =>
  name
    .trim()
    .toLocaleLowerCase("en-US")
    .replace(/\.local$/, "");

export interface LocalComputer {
  readonly actorId: string;
  readonly deviceName: string;
  readonly runtimeId: string | undefined;
}

/** The host's own id wins, so that an older record of the same name is never taken for this computer. */
export function resolveLocalRuntimeId(
  { runtimes, runnerDevices }: RuntimeInventory,
  local: LocalComputer,
): string | undefined {
  // A blank id counts as none. A real one is returned even if the inventory doesn't list it yet.
  if (local.runtimeId?.trim()) return local.runtimeId;
  const candidates = runtimes.flatMap(({ id, name, status, ownerActorId }) => {
    const device = runnerDevices.find((each) => each.id === id);
    const sameName =
      normalizedDeviceName(device?.deviceName ?? name) === normalizedDeviceName(local.deviceName);
    if (ownerActorId !== local.actorId || !sameName) return [];
    const hasTools = Boolean(device?.detectedTools.length);
    // The rank compares as text: online first, then tools, then the latest heartbeat. An online
    // device without tools, "10…", beats an offline one with tools, "01…".
    return { id, rank: `${Number(status === "ONLINE")}${Number(hasTools)}${device?.lastHeartbeatAt ?? ""}` };
  });
  // Sorts the highest rank first; equal ranks keep their list order, and no candidate gives
  // undefined.
  return candidates.toSorted((one, other) => Number(one.rank < other.rank) - Number(one.rank > other.rank))[0]
    ?.id;
}

/**
 * Both the runtime and its device must be ONLINE under the local id, and the device must list at
 * least one tool. An unresolved local id is never settled.
 */
export function isSettled(inventory: RuntimeInventory, local: LocalComputer): boolean {
  const localId = resolveLocalRuntimeId(inventory, local);
  const isOnline = ({ id, status }: { readonly id: string; readonly status: string }) =>
    id === localId && status === "ONLINE";
  return (
    inventory.runtimes.some(isOnline) && Boolean(inventory.runnerDevices.find(isOnline)?.detectedTools.length)
  );
}
