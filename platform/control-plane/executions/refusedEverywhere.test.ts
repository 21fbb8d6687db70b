import { englishOmissions } from "@corvane/client-sdk/results/omissions.ts";
import { expect, test } from "vitest";
import { createFlows, graphOf, reached, settled } from "../orchestrations/runs/testing/flows.ts";
import { ORDER, PLACES, startAnswering, type Place } from "./testing/places.ts";

const OTHERS: Readonly<Record<string, Place>> = {
  async flow({ client, scope, agent, plane, answer }) {
    const { draw, start, view } = createFlows(client, scope);
    const work = ["ai-worker", { agent_id: agent.id, task_template: ORDER }] as const;
    const { id } = await start(await draw(graphOf({ begin: ["start"], work }, [["begin", "work"]])));
    await reached(plane, id, "work", "WAITING");
    await answer();
    await settled(plane, id);
    return englishOmissions((await view(id)).run.omissions);
  },
  async automation({ api, agent, answer }) {
    const { id } = await api.createAutomationV1({
      title: "Nightly",
      description: ORDER,
      mode: "CREATE_WORK_ITEM",
      concurrencyPolicy: "SKIP",
      executorKind: "AGENT",
      executorId: agent.id,
      subscriberIds: [],
      triggers: [{ kind: "API", enabled: true }],
    });
    await api.authorizeAutomationRunsV1(id);
    await api.triggerAutomationV1(id, { input: { kind: "MANUAL", payload: "" }, idempotencyKey: "1" });
    await answer();
    const [run] = await api.listAutomationRunsV1(id, undefined);
    return [englishOmissions(run?.omissions).join()];
  },
};

test.each(Object.entries({ ...PLACES, ...OTHERS }))(
  "what was refused is named at the end: %s",
  async (_name, give) => {
    const output = { status: "failed", text: "", errorCode: "TOOL_PERMISSION_DENIED" };
    const started = await startAnswering([
      { kind: "TOOL_RESULT", tool: "delete_file", content: JSON.stringify(output) },
      { kind: "FINAL_RESPONSE", content: "The old list is gone" },
    ]);
    const read = await give(started);
    expect(read).not.toEqual([]);
    for (const text of read) expect(text).toMatch(/Delete a file|删除文件/);
  },
);
