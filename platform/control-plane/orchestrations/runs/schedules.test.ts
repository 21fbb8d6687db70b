/*
 * Checks how runs started by a minute schedule queue up, get cancelled and notify their owner.
 * Each test builds a fresh workspace through setUp, moves a fake clock one minute at a time and
 * plays the agent's part by changing its executions directly. The engine reacts after the commit,
 * so the tests poll until the expected agents or statuses appear before they take the next step.
 */
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test, vi } from "vitest";
import { registerTestDesktop } from "../../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { appendMessages } from "../../executions/messages.ts";
import { executionQueue } from "../../executions/services.ts";
import { enterState, requireExecution } from "../../executions/store.ts";
import { finish } from "../../executions/transitions.ts";
import { fragment } from "../../storage/fragments.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { fireDueSchedules } from "../../triggers/schedules.ts";
import { createWorkAgent } from "../../workItems/testing/agents.ts";
import { selectRuns } from "./store.ts";
import { createFlows, graphOf } from "./testing/flows.ts";

/** A flow whose agent works on its owner's computer, due each minute. */
async function setUp() {
  const { plane, client, scope, wait } = await startTestWorkspace();
  await registerTestDesktop(plane, scope);
  const agent = await createWorkAgent(client, scope, scope.accessToken, "Ada");
  const { draw, own } = createFlows(client, scope);
  const work = ["ai-worker", { agent_id: agent.id, task_template: "Add the next number" }] as const;
  const flow = await draw(graphOf({ begin: ["start"], work }, [["begin", "work"]]));
  await client.publishOrchestrationV1(...own, flow, '"2"', scope.accessToken);
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  // The expression has six fields, seconds first, so it is due at second 0 of each minute. The
  // object is kept whole because updates send all of it again.
  const change = {
    enabled: true,
    configuration: { expression: "0 * * * * *" },
    timezone: "UTC",
    misfirePolicy: "SKIP" as const,
    maxCatchUp: 1,
  };
  const { trigger } = await api.createOrchestrationTrigger({ ...change, type: "CRON", definitionId: flow });
  const queue = plane.service(executionQueue);
  const agents = () => queue.list({ workspaceId: scope.workspaceId, unfinished: true });
  return {
    api,
    trigger,
    change,
    // Ordered by position, the oldest run comes first, so index 0 is the run of the first minute.
    statuses: () => selectRuns(plane, fragment`1 ORDER BY position`).map(({ status }) => status),
    reasons: () => selectRuns(plane, fragment`1 ORDER BY position`).map(({ errorMessage }) => errorMessage),
    // Time doesn't pass by itself here: the clock moves on and due schedules are fired by hand,
    // once a call.
    minute: () => {
      wait(60_000);
      fireDueSchedules(plane);
    },
    untilAgents: (count: number) => vi.waitFor(() => expect(agents()).toHaveLength(count)),
    // Puts the queued executions into RUNNING, which is what makes an agent count as being at
    // work.
    begin: () =>
      plane.transaction(() => {
        for (const { id } of agents()) enterState(plane, requireExecution(plane, id), "RUNNING");
      }),
    end: (refusedTool?: string) =>
      plane.transaction(() => {
        // The refusal is appended before the execution finishes, as the run's end is what looks
        // for it. The execution still succeeds, so the run completes although a tool was refused.
        for (const { id } of agents()) {
          const execution = requireExecution(plane, id);
          const refusal = JSON.stringify({ status: "failed", text: "", errorCode: "TOOL_UNATTENDED" });
          if (refusedTool)
            appendMessages(plane, execution, [{ kind: "TOOL_RESULT", tool: refusedTool, content: refusal }]);
          finish(plane, execution, "SUCCEEDED");
        }
      }),
    told: () => Number(plane.sql.get`SELECT count(*) AS told FROM notifications`?.["told"]),
  };
}

test("a schedule's runs work one after the other, and no more than one waits", async () => {
  const { minute, statuses, reasons, untilAgents, end } = await setUp();
  minute();
  await untilAgents(1);
  minute();
  minute();
  // The first run holds the agent, the second waits behind it, and the third finds that place
  // taken and is cancelled.
  expect(statuses().slice(1)).toEqual(["QUEUED", "CANCELLED"]);
  expect(reasons().at(-1)).toBe("ORCHESTRATION_RUN_OVERLAP");
  end();
  // Once the first run ends the second moves on by itself, so its status at this moment depends on
  // timing and is left open.
  await vi.waitFor(() => expect(statuses()).toEqual(["COMPLETED", expect.any(String), "CANCELLED"]));
  await untilAgents(1);
});

test("what a schedule has started doesn't begin any more once that is off, unless its agents are at work", async () => {
  const { api, trigger, change, minute, statuses, untilAgents, begin } = await setUp();
  minute();
  await untilAgents(1);
  const off = await api.updateOrchestrationTrigger(trigger.id, `"${trigger.version}"`, {
    ...change,
    enabled: false,
  });
  // The agent was queued but had not begun, so the run had not acted and could be ended.
  expect(statuses()).toEqual(["CANCELLED"]);
  const on = await api.updateOrchestrationTrigger(trigger.id, `"${off.version}"`, change);
  minute();
  await untilAgents(1);
  begin();
  minute();
  await api.deleteOrchestrationTrigger(trigger.id, `"${on.version}"`);
  // In order: the run ended by switching off, the one whose agent had begun and which goes on, and
  // the one that was still queued behind it when the trigger was deleted.
  expect(statuses()).toEqual(["CANCELLED", "WAITING", "CANCELLED"]);
});

test("its owner hears what a schedule's runs lack, unless the one before lacked the same", async () => {
  const { minute, statuses, untilAgents, end, told } = await setUp();
  const counts = [];
  for (const tool of ["run_command", "run_command", "write_file", "run_command"]) {
    minute();
    await untilAgents(1);
    end(tool);
    await vi.waitFor(() => expect(new Set(statuses())).toEqual(new Set(["COMPLETED"])));
    counts.push(told());
  }
  // The second run lacks the same tool as the first and adds nothing. The fourth is told again,
  // because it is compared with the write_file run just before it, not with the first.
  expect(counts).toEqual([1, 1, 2, 3]);
});
