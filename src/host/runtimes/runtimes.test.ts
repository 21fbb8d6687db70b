/*
 * Runs the desktop runtimes service against a test control plane, to check sharing and
 * permissions, deletion, error codes and the wait for a running host. `setUp` starts the
 * workspace, registers a desktop in it and wraps the plane's client in a service, while the
 * session, managed host and inventory wait are stubs. Tests pass `setUp` a partial host to change
 * the stub, and use `serviceOf` to act as another member.
 */
import { expect, test, vi } from "vitest";
import { executionQueue } from "../../../platform/control-plane/executions/services.ts";
import { testTask } from "../../../platform/control-plane/executions/testing/tasks.ts";
import { runtimeRegistry } from "../../../platform/control-plane/runtimeIdentity/services.ts";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import type { ScopeIdentity } from "../../main/identity/workspaceScope.ts";
import { DesktopRuntimesService, type ManagedHost } from "../../main/runtimes/service.ts";
import { registerTestDesktop, signedInTo } from "../runtimeIdentity/testing/registeredDesktop.ts";

const cloud = {
  fleetName: "Fleet",
  nodeName: "node",
  provider: "own",
  region: "east",
  providerNodeReference: "i-1",
  slots: 1024,
};

async function setUp(host: object = {}) {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  await registerTestDesktop(plane, scope);
  const waitForInventory = vi.fn<() => Promise<void>>(async () => {});
  // Each member gets a separate service over the same client; what differs is the session that the
  // stubbed identity returns.
  const serviceOf = (member: typeof scope) =>
    new DesktopRuntimesService(
      client,
      {
        status: async () => signedInTo(member),
        requireSession: async () => member,
      } as unknown as ScopeIdentity,
      { snapshot: () => ({ state: "stopped" }), ...host } as ManagedHost,
      { waitForInventory, localDeviceName: () => " test DESKTOP.local" },
    );
  // Registering the desktop gave the actor a default runtime, whose id is read straight from the
  // plane's registry and not through the service under test.
  const id =
    plane.service(runtimeRegistry).defaultOf(scope.workspaceId, scope.actorId)?.logicalRuntimeId ?? "";
  return {
    plane,
    scope,
    addMember,
    serviceOf,
    service: serviceOf(scope),
    workspaceId: scope.workspaceId,
    id,
    waitForInventory,
  };
}

// The third argument of the owner's writes is the version the caller last saw. It starts at 1 and
// the visibility change raises it, so repeating 1 gives a 409 while 2 is accepted.
test("other members see a runtime once it is shared, and can never change it", async () => {
  const { service, serviceOf, addMember, workspaceId, id } = await setUp();
  const member = serviceOf(addMember("MEMBER"));
  expect((await service.load(workspaceId)).managedHost.runtimeId).toBe(id);
  expect(await member.load(workspaceId)).toMatchObject({ runtimes: [], runnerDevices: [] });
  // An unshared runtime answers 404 and not 403, so a member can't tell that it exists.
  await expect(member.loadDetail(workspaceId, id)).rejects.toMatchObject({ status: 404 });

  await service.updateVisibility(workspaceId, id, 1, "CV_AGENT", "WORKSPACE");
  await expect(service.updateRemark(workspaceId, id, 1, "stale")).rejects.toMatchObject({ status: 409 });
  await service.requestUpdate(workspaceId, id, 2, "v2.0.0-beta.1");
  expect((await member.load(workspaceId)).runtimes).toMatchObject([
    { id, updateState: "REQUESTED", allowedActions: ["READ"] },
  ]);
  // The runtime is shared by now, so these refusals are 403: the member may read it but not write.
  // The calls are wrapped in functions so that each starts only when the loop reaches it.
  for (const write of [
    () => member.updateRemark(workspaceId, id, 3, "mine"),
    () => member.deleteRuntime(workspaceId, id, "DELETE_REFERENCES"),
    () => member.createCloudRuntime(workspaceId, cloud),
  ]) {
    await expect(write()).rejects.toMatchObject({ status: 403 });
  }
});

test("a runtime in use is deleted only together with its work", async () => {
  const { plane, scope, service, workspaceId, id } = await setUp();
  const queue = plane.service(executionQueue);
  // One queued execution is enough to count as a use, which makes the first deletion below fail
  // with a 409.
  const execution = queue.enqueue({ ...scope, locale: "en-US" }, testTask("Wait"));
  expect(await service.loadUses(workspaceId, id)).toEqual({ executions: 1, workers: [] });
  const { nodes } = await service.createCloudRuntime(workspaceId, cloud);
  await expect(service.deleteRuntime(workspaceId, id, "REFUSE_REFERENCES")).rejects.toMatchObject({
    status: 409,
  });
  // Archiving lets the deletion through and ends the queued execution as `FAILED`, so it doesn't
  // wait for a runtime that is gone.
  await service.deleteRuntime(workspaceId, id, "ARCHIVE_REFERENCES");
  expect(queue.find(execution.id)?.state).toBe("FAILED");
  expect(await service.load(workspaceId)).toMatchObject({
    runtimes: [{ name: "node", status: "OFFLINE" }],
    cloudRuntimes: false,
  });
  // The cloud node has no work, so even the refusing mode deletes it. Its fleet leaves the list
  // along with this last node.
  await service.deleteRuntime(workspaceId, nodes[0]?.id ?? "", "REFUSE_REFERENCES");
  expect(await service.load(workspaceId)).toMatchObject({ runtimes: [], fleets: [] });
});

test("bad input and a host that misses its goal fail with their codes", async () => {
  const { service, workspaceId, id } = await setUp({ start: async () => ({ state: "externally-managed" }) });
  // Each key is the expected code without its `DESKTOP_` prefix. The remark is 121 characters
  // long, and 1025 slots is one more than the 1024 that the deletion test creates successfully.
  const cases = {
    RUNTIME_ID_INVALID: () => service.loadDetail(workspaceId, "../fleets"),
    RUNTIME_VERSION_INVALID: () => service.updateRemark(workspaceId, id, -1, ""),
    RUNTIME_REMARK_INVALID: () => service.updateRemark(workspaceId, id, 1, "x".repeat(121)),
    RUNTIME_TARGET_VERSION_INVALID: () => service.requestUpdate(workspaceId, id, 1, "1.2.3-a+b"),
    RUNTIME_TEXT_INVALID: () => service.createCloudRuntime(workspaceId, { ...cloud, region: " ", slots: 0 }),
    RUNTIME_CLOUD_INVALID: () => service.createCloudRuntime(workspaceId, { ...cloud, slots: 1025 }),
    HOST_START_FAILED: () => service.startManagedHost(workspaceId),
  };
  // The calls run one after another, and `toThrow` with a string passes if the message contains
  // it.
  for (const [code, call] of Object.entries(cases)) await expect(call()).rejects.toThrow(`DESKTOP_${code}`);
});

test("a load waits a bounded time for a running host that isn't listed yet", async () => {
  const runtimeId = crypto.randomUUID();
  const { service, scope, workspaceId, waitForInventory } = await setUp({
    // `scope` is assigned only once `setUp` has returned, so this function must not be called
    // during the set-up.
    snapshot: (): object => ({ state: "running", runtimeId, binding: scope }),
  });
  expect((await service.load(workspaceId)).managedHost.runtimeId).toBe(runtimeId);
  // The stub resolves at once and the random id never appears in the list, so the load uses up all
  // 40 waits and still reports the host's own id.
  expect(waitForInventory).toHaveBeenCalledTimes(40);
});
