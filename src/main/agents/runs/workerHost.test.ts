import { NOT_SET } from "@corvane/client-sdk/agents/directory.ts";
import { expect, test } from "vitest";
import { agentDirectory } from "../../../../platform/control-plane/agents/services.ts";
import { claimNext } from "../../../../platform/control-plane/executions/leases.ts";
import {
  SANDBOX_RUNTIME,
  SANDBOX_RUNTIME_ID,
} from "../../../../platform/control-plane/executions/sandboxRuntime.ts";
import {
  executionQueue,
  type ExecutionTask,
} from "../../../../platform/control-plane/executions/services.ts";
import { connectTestModel } from "../../../../platform/control-plane/models/testing/connectTestModel.ts";
import {
  runtimeRegistry,
  type RuntimeRegistration,
} from "../../../../platform/control-plane/runtimeIdentity/services.ts";
import { registerTestDesktop } from "../../../host/runtimeIdentity/testing/registeredDesktop.ts";
import type { AgentsServiceOptions } from "../context.ts";
import { agentEdit, startWorkforce } from "../testing/workforce.ts";

/** The owner has a laptop and an office computer, and a colleague has one of their own. */
async function startComputers() {
  const workforce = await startWorkforce();
  const { plane, owner, workspaceId } = workforce;
  const colleague = await workforce.join("ADMIN");
  const registry = plane.service(runtimeRegistry);
  const queue = plane.service(executionQueue);
  async function addComputer({ scope }: typeof owner) {
    const known = registry.list(workspaceId).map(({ logicalRuntimeId }) => logicalRuntimeId);
    const { identity } = await registerTestDesktop(plane, scope);
    const runtime = registry
      .list(workspaceId)
      .find(({ logicalRuntimeId }) => !known.includes(logicalRuntimeId)) as RuntimeRegistration;
    const claim = () => plane.transaction(() => ({ claimed: claimNext(plane, runtime) })).claimed;
    return { id: runtime.logicalRuntimeId, identity, claim };
  }
  const [laptop, office, theirs] = [
    await addComputer(owner),
    await addComputer(owner),
    await addComputer(colleague),
  ];
  function enqueue({ scope }: typeof owner, workerId: string, change?: Partial<ExecutionTask>) {
    const member = { ...scope, role: "MEMBER", locale: "en-US" } as const;
    const worker = plane.service(agentDirectory).profile(member, workerId);
    return queue.enqueue(member, { worker, prompt: "Go", source: { type: "DIRECT" }, ...change });
  }
  const agents = owner.serviceWith({
    runtimeIdentity: laptop.identity as unknown as AgentsServiceOptions["runtimeIdentity"],
  });
  return { ...workforce, colleague, queue, laptop, office, theirs, enqueue, agents };
}

test("an agent's computer takes its owner's work and nobody else's", async () => {
  const {
    agents,
    workspaceId: id,
    owner,
    colleague,
    laptop,
    office,
    theirs,
    enqueue,
    queue,
  } = await startComputers();
  const edit = agentEdit("Writer", { runtimeId: office.id });
  await expect(colleague.agents.create(id, edit)).rejects.toThrow("WORKER_RUNTIME_NOT_AVAILABLE");
  const agent = await agents.create(id, edit);
  const run = await agents.startTest(id, agent, 1, "Hello");
  expect([run.runtimeId, laptop.claim(), office.claim()?.attemptId]).toEqual([
    office.id,
    undefined,
    run.attemptId,
  ]);
  expect(enqueue(colleague, agent).runtimeId).toBe(theirs.id);
  expect(enqueue(owner, agent, { runtimeId: SANDBOX_RUNTIME_ID }).runtimeId).toBe(SANDBOX_RUNTIME_ID);

  await colleague.agents.update(id, agent, 1, { ...edit, description: "Edited" });
  const copy = await colleague.agents.duplicate(id, agent);
  expect((await colleague.detail(copy)).worker.runtimeId).toBeUndefined();
  const filtered = async (query: object) => {
    const { items, total } = await owner.agents.loadDirectoryPage(id, { page: 1, pageSize: 20, ...query });
    return [total, ...items.map((item) => item.id)];
  };
  expect(await filtered({ runtimeId: office.id })).toEqual([1, agent]);
  expect(await filtered({ runtimeId: NOT_SET })).toEqual([1, copy]);
  expect(await filtered({ model: NOT_SET, reversed: true })).toEqual([2, copy, agent]);
  expect(await filtered({ model: "other" })).toEqual([0]);

  // A sequence goes on, or ends, across computers.
  const follower = enqueue(owner, copy, { runtimeId: laptop.id, after: run.attemptId });
  queue.cancel(run.attemptId, "Stop");
  expect(queue.find(follower.id)?.state).toBe("CANCELLED");
});

test("a run says that its computer is offline, and a retry leaves it once the agent does", async () => {
  const { agents, plane, workspaceId: id, owner, laptop, office, enqueue, queue } = await startComputers();
  connectTestModel(plane, owner.scope, { baseUrl: "http://127.0.0.1:9/v1", models: ["a", "b"] });
  const discover = () => agents.startRuntimeModelDiscovery(id, office.id, "CV_AGENT");
  expect(await discover()).toMatchObject({ status: "COMPLETED", models: ["a", "b"] });

  const agent = await agents.create(id, agentEdit("Writer", { runtimeId: office.id }));
  await office.identity.forceRevoke("TEST");
  expect(await discover()).toMatchObject({ ok: false });
  const run = enqueue(owner, agent, { runtimeId: laptop.id });
  expect(await agents.loadTest(id, run.id, 0)).toMatchObject({
    queueReason: "TARGET_OFFLINE",
    messages: [{ content: expect.stringContaining("offline") }],
  });
  queue.cancel(run.id, "Stop");
  await agents.update(id, agent, 1, agentEdit("Writer"));
  expect(queue.retry({ ...owner.scope, locale: "en-US" }, run.id, laptop.id).runtimeId).toBe(laptop.id);
});

test("variables need the approval of anybody but the member who chose them, and a computer", async () => {
  const {
    agents,
    plane,
    workspaceId: id,
    owner,
    colleague,
    laptop,
    theirs,
    enqueue,
    queue,
  } = await startComputers();
  const edit = agentEdit("Writer", { environmentReferences: "KEY=env-ref://MINE", concurrencyLimit: 9 });
  const agent = await agents.create(id, edit);
  const claimFor = (member: typeof owner, computer: typeof laptop) => {
    enqueue(member, agent, { runtimeId: computer.id });
    return computer.claim()?.environment;
  };
  await colleague.agents.update(id, agent, 1, { ...edit, description: "Edited" });
  expect(claimFor(owner, laptop)).toEqual({ references: { KEY: "env-ref://MINE" }, needsApproval: false });
  expect(claimFor(colleague, theirs)?.needsApproval).toBe(true);
  await colleague.agents.update(id, agent, 2, { ...edit, environmentReferences: "KEY=env-ref://OTHER" });
  expect(claimFor(owner, laptop)?.needsApproval).toBe(true);

  const inSandbox = enqueue(owner, agent, { runtimeId: SANDBOX_RUNTIME_ID });
  plane.transaction(() => void claimNext(plane, SANDBOX_RUNTIME));
  expect(queue.find(inSandbox.id)?.failureSafeMessage).toContain("environment variables");
});
