/*
 * Checks what a caller gets when workers and squads are resolved into delegates for a turn. Tests
 * start their own workforce, let the owner create the workers, and then resolve them as the owner
 * or as somebody who has joined with a lesser role. Differences between those results are the
 * point: instructions, variables and private workers depend on who asks, while reports and squad
 * members are reached through their team. The first test builds on its own earlier steps, so their
 * order matters.
 */
import { expect, test } from "vitest";
import {
  ORCHESTRATIONS_PARAMETER,
  orchestrationsParameter,
} from "@corvane/client-sdk/agents/orchestrations.ts";
import { maskedSecretReference } from "@corvane/client-sdk/agents/workers.ts";
import { explicitlyNamedDigitalEmployees } from "@corvane/client-sdk/workbench/mentions.ts";
import { connectTestModel } from "../../../../platform/control-plane/models/testing/connectTestModel.ts";
import { createTestSquad } from "../../../../platform/control-plane/squads/testing/squads.ts";
import { agentEdit, employeeEdit, startWorkforce } from "../testing/workforce.ts";

const DENIED = "DESKTOP_AGENT_DELEGATION_SCOPE_DENIED";

test("a member gets no private worker and no instructions, but reaches reports and members through their team", async () => {
  const { owner, join, workspaceId, client } = await startWorkforce();
  const create = (edit: ReturnType<typeof agentEdit>) => owner.agents.create(workspaceId, edit);
  // Mia may delegate to her direct reports, and Ravi is private and stands below her. The member
  // can therefore reach him through Mia but not by his id alone.
  const manager = await create(employeeEdit("Mia", { delegationPolicy: "DIRECT_REPORTS" }));
  const report = await create(employeeEdit("Ravi", { visibility: "PRIVATE", supervisorWorkerId: manager }));
  const { agents } = await join("MEMBER");

  // Without an invocation the id is read with the member's own rights, and a missing record and a
  // missing USE permission end in this same error.
  await expect(agents.resolve(workspaceId, [report])).rejects.toThrow(DENIED);
  const [own] = await owner.agents.resolve(workspaceId, [manager]);
  // The owner may update Mia and so sees her instructions. That also leaves prefersFormalRun
  // unset, as it is meant for callers who may use a worker without seeing inside it.
  expect([own?.instructions, own?.prefersFormalRun]).toEqual(["Answer briefly.", undefined]);
  // Without a prompt a name must match exactly, so "mia" and "Nobody" resolve to nobody and one
  // delegate is left from three names.
  const [shared] = await agents.resolveNamedDigitalEmployees(workspaceId, ["Mia", "mia", "Nobody"]);
  expect(shared).toMatchObject({
    id: manager,
    instructions: "",
    prefersFormalRun: true,
    delegationLimits: { maxDepth: 3 },
  });
  const named = async (prompt: string) => {
    const names = explicitlyNamedDigitalEmployees(prompt);
    return (await agents.resolveNamedDigitalEmployees(workspaceId, names, prompt)).map(({ name }) => name);
  };
  // Each of the three Ada names begins the next one, which lets the checks below tell a longest
  // match from a mere beginning. Mia exists already.
  for (const name of ["Ada", "Ada Park", "Ada Parker", "周明"]) await create(employeeEdit(name));
  // Ada and Ada Park both stand in this prompt, but Ada only begins the longer name and is
  // dropped. Ada Parker doesn't stand in it.
  expect(await named("@Ada Park sales in May?")).toEqual(["Ada Park"]);
  // A name may run straight into Chinese text, and its case doesn't matter here. The delegates
  // keep the order of the prompt.
  expect(await named("@周明帮我查，@mia查六月，@ada too")).toEqual(["周明", "Mia", "Ada"]);
  // The beginning of a longer word, a surname alone and the end of a mail address each name
  // nobody.
  expect(await named("@Miami, @Park and ann@ada.example")).toEqual([]);
  // Id and version of the root are what opens the way to its reports, so the same pair must come
  // back on each of them.
  const invocation = { rootWorkerId: manager, rootVersion: shared?.configurationVersion ?? 0 };
  expect(shared?.directReports).toMatchObject([
    { id: report, instructions: "", employeeInvocation: invocation },
  ]);
  // The same member and the same id as in the refusal above: with the invocation, Ravi is read as
  // a report of Mia and is allowed.
  expect(await agents.resolve(workspaceId, [report], invocation)).toMatchObject([{ name: "Ravi" }]);

  const leaderId = await create(agentEdit("Lee"));
  const squad = await createTestSquad(
    client,
    owner.scope,
    { name: "Launch", leaderId },
    { [report]: "Figures" },
  );
  const resolved = await agents.resolveSquads(workspaceId, [squad.id]);
  expect(resolved).toMatchObject([
    {
      executionTargetId: leaderId,
      roleTitle: "小队负责人",
      directReports: [{ id: report, responsibilities: "Figures" }],
    },
  ]);
  // Two blocks about the squad are fixed. A third would mean that the leader's instructions had
  // reached a member who may not see them.
  expect(resolved[0]?.instructions?.split("\n\n")).toHaveLength(2);
  await agents.recordConversationUse(workspaceId, resolved);
  expect(
    (await client.getSquadV1(owner.scope.tenantId, workspaceId, squad.id, owner.scope.accessToken)).useCount,
  ).toBe(1);
  const hidden = await createTestSquad(client, owner.scope, {
    name: "Secret",
    leaderId,
    visibility: "PRIVATE",
  });
  await expect(agents.resolveSquads(workspaceId, [hidden.id])).rejects.toThrow(DENIED);

  // Only the dispatch mode changes. Mia still has her report, so a missing team in the last check
  // can come only from the frozen mode.
  const limits = { ...own?.delegationLimits, dispatchMode: "FROZEN" };
  const path = [owner.scope.tenantId, workspaceId, manager] as const;
  await client.configureDelegationCapabilityV1(...path, "", limits as never, owner.scope.accessToken);
  expect((await agents.resolve(workspaceId, [manager]))[0]?.directReports).toBeUndefined();
});

test("a delegate carries its budget and its model's price", async () => {
  const { owner, join, workspaceId, plane } = await startWorkforce();
  const prices = { inputPerMillion: 3, outputPerMillion: 9, cacheReadPerMillion: 0, cacheWritePerMillion: 0 };
  const settings = { modelPricing: JSON.stringify({ paid: { mode: "PRICED", ...prices } }) };
  connectTestModel(plane, owner.scope, { baseUrl: "http://127.0.0.1:9/v1", models: ["paid"], settings });
  const id = await owner.agents.create(workspaceId, agentEdit("Writer"));
  // Of these limits the delegate's run budget takes the latency, so 5000 milliseconds come back as
  // maxDurationMs.
  const budget = { monthlyCostBudget: 0, perRunCostBudget: 2, currency: "USD", latencyBudgetMillis: 5000 };
  await owner.agents.updateBudget(workspaceId, id, 1, budget);
  expect(await (await join("MEMBER")).agents.resolve(workspaceId, [id])).toMatchObject([
    { prices, runBudget: { maxDurationMs: 5000 } },
  ]);
});

test("an employee knows its orchestrations, also where a member may not see its instructions", async () => {
  const { owner, join, workspaceId } = await startWorkforce();
  const orchestration = { id: "0b5a7d1c-9d0e-4a11-8b22-0123456789ab", name: "Monthly report" };
  // Orchestrations are kept in the same JSON text as ordinary parameters such as region, yet the
  // two are treated differently below.
  const parameters = JSON.stringify({
    [ORCHESTRATIONS_PARAMETER]: orchestrationsParameter([orchestration]),
    region: "north",
  });
  const id = await owner.agents.create(workspaceId, employeeEdit("Mia", { parameters }));
  const [own] = await owner.agents.resolve(workspaceId, [id]);
  const [shared] = await (await join("MEMBER")).agents.resolve(workspaceId, [id]);
  expect(shared?.instructions).toContain(`- Monthly report (orchestrationId ${orchestration.id})`);
  // The order is fixed: the employee's own instructions, then its parameters, then its
  // orchestrations, with a blank line between them.
  expect(own?.instructions).toMatch(/^Answer briefly\.\n\n.*\n- region: north\n\nThese orchestrations/);
  // Parameters are hidden together with the instructions, whereas the orchestrations are added
  // afterwards and stay visible to the member.
  expect(shared?.instructions).not.toContain("north");
});

test("an agent's variables are read only from the computer of whoever has set each", async () => {
  const { owner, join, workspaceId } = await startWorkforce();
  const [admin, member] = [await join("ADMIN"), await join("MEMBER")];
  const [region, token] = ["env-ref://REGION", "env-ref://TOKEN"];
  const first = agentEdit("Ada", { environmentReferences: `REGION=${region}` });
  const id = await owner.agents.create(workspaceId, first);
  const read = async ({ agents }: typeof owner) =>
    (await agents.resolve(workspaceId, [id]))[0]?.settings?.commandVariables;
  const { version } = (await owner.detail(id)).worker;
  // The mask stands for a reference that the admin can't read and doesn't replace. REGION thus
  // stays the owner's, and TOKEN becomes the admin's.
  const both = { ...first, environmentReferences: `REGION=${maskedSecretReference}\nTOKEN=${token}` };
  await admin.agents.update(workspaceId, id, version, both);
  // Everybody sees the names of both variables, but a reference only where they have set it
  // themselves. The member has set none.
  expect(await Promise.all([owner, admin, member].map(read))).toEqual([
    { REGION: region, TOKEN: "" },
    { REGION: "", TOKEN: token },
    { REGION: "", TOKEN: "" },
  ]);
});
