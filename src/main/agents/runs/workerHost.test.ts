/*
 * Runs the agents service against a control plane set up for the test, with three registered
 * computers, to pin down which computer a run is queued for. One shared helper registers the
 * computers and hands back functions that enqueue tasks, claim them and build variants of the
 * service. The tests drive these and compare the runtime id in the queue's record with what the
 * service returned. The second test uses the same helper to follow a computer that goes offline.
 */
import { NOT_SET } from "@corvane/client-sdk/agents/directory.ts";
import { expect, test } from "vitest";
import { agentDirectory } from "../../../../platform/control-plane/agents/services.ts";
import { claimNext } from "../../../../platform/control-plane/executions/leases.ts";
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
import { LEGACY_ROLLOUT } from "../../hostProgram/testing/fakes.ts";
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
    // The ids known beforehand are kept so that the entry added by the registration can be picked
    // out afterwards. Two registrations at once would make that choice ambiguous.
    const known = registry.list(workspaceId).map(({ logicalRuntimeId }) => logicalRuntimeId);
    const { identity } = await registerTestDesktop(plane, scope);
    const runtime = registry
      .list(workspaceId)
      .find(({ logicalRuntimeId }) => !known.includes(logicalRuntimeId)) as RuntimeRegistration;
    // The claim is made inside a transaction and is undefined when this computer has nothing to
    // take.
    const claim = () => plane.transaction(() => ({ claimed: claimNext(plane, runtime) })).claimed;
    return { id: runtime.logicalRuntimeId, identity, claim };
  }
  // Array elements are evaluated in order, so one computer is fully registered before the next
  // begins, as the comparison in addComputer needs.
  const [laptop, office, theirs] = [
    await addComputer(owner),
    await addComputer(owner),
    await addComputer(colleague),
  ];
  function enqueue({ scope }: typeof owner, workerId: string, change?: Partial<ExecutionTask>) {
    // The role comes after the spread, so tasks are enqueued as a MEMBER whatever role the scope
    // carries.
    const member = { ...scope, role: "MEMBER", locale: "en-US" } as const;
    const worker = plane.service(agentDirectory).profile(member, workerId);
    return queue.enqueue(member, {
      worker,
      prompt: "Go",
      userText: "Go",
      isReadByOthers: false,
      source: { type: "DIRECT" },
      ...change,
    });
  }
  const agents = owner.serviceWith({
    runtimeIdentity: laptop.identity as unknown as AgentsServiceOptions["runtimeIdentity"],
  });
  /** The service of a desktop in a workspace whose members may choose a computer. */
  const choosing = (member: typeof owner) =>
    member.serviceWith({
      runtimeIdentity: { executionLocationRollout: async () => LEGACY_ROLLOUT } as never,
    });
  return { ...workforce, colleague, queue, laptop, office, theirs, enqueue, agents, choosing };
}

test("an agent's computer counts only where members may choose one, and only for its owner", async () => {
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
    choosing,
  } = await startComputers();
  // The agent is bound to the office computer. The colleague is an admin, yet can't bind an agent
  // to a computer that belongs to the owner.
  const edit = agentEdit("Writer", { runtimeId: office.id });
  await expect(colleague.agents.create(id, edit)).rejects.toThrow("WORKER_RUNTIME_NOT_AVAILABLE");
  const agent = await agents.create(id, edit);
  const ignored = [
    await agents.startTest(id, agent, 1, "Hello", "Hello").then(({ attemptId }) => queue.find(attemptId)),
    enqueue(owner, agent, { runtimeId: laptop.id }),
  ];
  // Neither way in follows the agent's binding to the office: the service with the laptop's
  // identity starts on the laptop, and the queued task keeps the runtimeId it was given.
  expect(ignored.map((each) => each?.runtimeId)).toEqual([laptop.id, laptop.id]);
  // Unless both are cancelled, the laptop would still have work, and its claim below would not be
  // undefined.
  for (const each of ignored) queue.cancel(each?.id ?? "", "Stop");

  const run = await choosing(owner).startTest(id, agent, 1, "Hello", "Hello");
  expect([run.runtimeId, laptop.claim(), office.claim()?.attemptId]).toEqual([
    office.id,
    undefined,
    run.attemptId,
  ]);
  // The colleague runs the same agent, but the office computer isn't theirs. The run therefore
  // names no computer, and the queue places it on the colleague's own.
  const unbound = await choosing(colleague).startRun(id, {
    workerId: agent,
    expectedVersion: 1,
    prompt: "Hello",
    userText: "Hello",
    isReadByOthers: false,
    conversationId: undefined,
    approvalPolicy: undefined,
  });
  expect([unbound.runtimeId, queue.find(unbound.attemptId)?.runtimeId]).toEqual([undefined, theirs.id]);

  // Sending the office id back unchanged is accepted from the colleague, although creating with it
  // was refused. The copy they make drops it.
  await colleague.agents.update(id, agent, 1, { ...edit, description: "Edited" });
  const copy = await colleague.agents.duplicate(id, agent);
  expect((await colleague.detail(copy)).worker.runtimeId).toBeUndefined();
  // The total comes first and the ids follow in list order, so one comparison covers both count
  // and sorting.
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

test("an offline computer lists no models, and its run says why it waits", async () => {
  const { agents, plane, workspaceId: id, owner, office, choosing } = await startComputers();
  connectTestModel(plane, owner.scope, { baseUrl: "http://127.0.0.1:9/v1", models: ["a", "b"] });
  const discover = () => agents.startRuntimeModelDiscovery(id, office.id, "CV_AGENT");
  expect(await discover()).toMatchObject({ status: "COMPLETED", models: ["a", "b"] });

  const agent = await agents.create(id, agentEdit("Writer", { runtimeId: office.id }));
  // Revoking the identity puts the office computer out of reach. A run for it is still accepted
  // and stays queued, with the reason readable through loadTest.
  await office.identity.forceRevoke("TEST");
  expect(await discover()).toMatchObject({ ok: false });
  const { attemptId } = await choosing(owner).startTest(id, agent, 1, "Hello", "Hello");
  expect(await agents.loadTest(id, attemptId, 0)).toMatchObject({ queueReason: "TARGET_OFFLINE" });
});
