import { mergeOperations } from "@corvane/client-sdk/controlPlane/operation.ts";
import * as operationTables from "@corvane/client-sdk/controlPlane/operationTables.ts";
import { expect, test } from "vitest";
import { startTeam } from "../../../src/main/workItems/testing/team.ts";
import { readEvents } from "../events/eventLog.ts";
import { appendMessages } from "../executions/messages.ts";
import { executionQueue } from "../executions/services.ts";
import { enterState, requireExecution } from "../executions/store.ts";
import { finish } from "../executions/transitions.ts";
import { canReceive } from "../realtime/access.ts";
import { createTestSquad } from "../squads/testing/squads.ts";
import { addComment } from "./collaboration/commentStore.ts";
import { workPrompt } from "./runs/prompt.ts";
import { workItemRecords } from "./services.ts";
import { createWorkAgent } from "./testing/agents.ts";

type Team = Awaited<ReturnType<typeof startTeam>>;

/** What follows the word "secret" wherever the control plane answers somebody who asks for these records. */
async function secretsFor({ plane }: Team, member: Team["owner"], ids: readonly string[]): Promise<string[]> {
  const { tenantId, workspaceId, accessToken } = member;
  const headers = { authorization: `Bearer ${accessToken}`, "X-Corvane-Workspace": workspaceId };
  const query = "limit=50&page=1&pageSize=50&q=secret";
  const read = async (path: string) => {
    const response = await fetch(`${plane.baseUrl()}${path}?${query}`, { headers });
    return response.ok ? response.text() : "";
  };
  const events = readEvents(plane, member, "0")?.filter((event) => canReceive(plane, member.caller(), event));
  const texts = [JSON.stringify(events)];
  for (const { method, path } of Object.values(mergeOperations(operationTables))) {
    if (method !== "GET") continue;
    const own = path.replace("{tenantId}", tenantId).replace("{workspaceId}", workspaceId);
    const paths = new Set(ids.map((id) => own.replaceAll(/\{\w+\}/g, id)));
    texts.push(...(await Promise.all([...paths].map(read))));
  }
  return [...new Set(texts.join("\n").match(/(?<=\bsecret )\w+/g))].toSorted();
}

test("whoever has one task of a private project reads nothing else of it, wherever they look", async () => {
  const team = await startTeam();
  const { plane, owner, workspaceId } = team;
  await owner.runtime();
  const caller = owner.caller();
  const records = plane.service(workItemRecords);
  const queue = plane.service(executionQueue);
  const { id: projectId } = await owner.createProject("Merger", { description: "The secret plan" });
  const link = { type: "URL", label: "The secret link", reference: "https://plan.example" } as const;
  await owner.client.addProjectResourceV1(projectId, link, owner.accessToken);
  const create = (name: string) => createWorkAgent(owner.client, owner, owner.accessToken, name);
  const [lead, analyst] = [await create("Lead"), await create("Analyst")];
  const settings = { name: "Crew", leaderId: lead.id, instructions: "The secret rules" };
  const parts = { [analyst.id]: "Figures" };
  const squad = await createTestSquad(owner.client, owner, { ...settings, visibility: "PRIVATE" }, parts);

  const parent = owner.create("The secret parent", { projectId });
  const author = { type: "MEMBER", id: owner.actorId, name: "Ann" } as const;
  const blocks = [{ kind: "PARAGRAPH" as const, text: "The secret remark" }];
  addComment(plane, parent, { author, blocks, mentions: [] }, []);
  const assignees = [{ type: "SQUAD", id: squad.id }] as const;
  const task = owner.create("Value the fleet", { projectId, parentId: parent.id, assignees });
  const part = owner.create("The secret part", { projectId, parentId: task.id, assignees: [analyst] });
  const blocker = owner.create("The secret blocker", { projectId });
  await owner.items.setDependency(workspaceId, task.id, blocker.id, task.version, true);
  for (const [{ id }, content] of [
    [part, "The secret result"],
    [task, "42"],
  ] as const) {
    records.start(caller, records.get(caller, id));
    const [run] = queue.list({ workspaceId, workItemId: id });
    plane.transaction(() => {
      const execution = requireExecution(plane, run?.id ?? "");
      enterState(plane, execution, "RUNNING");
      appendMessages(plane, execution, [{ kind: "FINAL_RESPONSE", content }]);
      finish(plane, execution, "SUCCEEDED");
    });
  }
  const colleague = team.join("MEMBER");
  const shared = [...assignees, { type: "MEMBER", id: colleague.actorId }] as const;
  records.update(caller, records.get(caller, task.id), { assignees: shared });

  const runs = queue.list({ workspaceId });
  const ids = [squad, { id: projectId }, parent, task, part, blocker, ...runs].map(({ id }) => id);
  const all = ["blocker", "link", "parent", "part", "plan", "remark", "result", "rules"];
  expect(await secretsFor(team, owner, ids)).toEqual(all);
  expect(await secretsFor(team, colleague, ids)).toEqual([]);
  expect((await colleague.client.getWorkItem(task.id, colleague.accessToken)).projectName).toBe("Merger");
  const asked = { askedBy: owner.actorId };
  expect(workPrompt(plane, caller, records.get(caller, task.id), "Lead", asked).prompt).not.toContain(
    "secret",
  );
});
