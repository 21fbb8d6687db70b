/*
 * Plays one long scenario in a test workspace. An owner has a flow started every hour, by a cron
 * trigger and by an automation, while another member publishes newer versions of that flow and of
 * the orchestration it calls. Each published graph gives a text that names its own version, so the
 * output of a run, such as "flow 2, called 1", shows which versions were used. The steps share one
 * workspace and a clock that the test moves by hand, so each expectation depends on all that was
 * published and confirmed before it.
 */
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test } from "vitest";
import { runTable } from "../automations/store.ts";
import { fragment } from "../storage/fragments.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { fireDueSchedules } from "../triggers/schedules.ts";
import { pruneVersionsOf } from "./governance/versionRetention.ts";
import { selectRuns } from "./runs/store.ts";
import { createFlows, graphOf, nodeId, settled } from "./runs/testing/flows.ts";
import { orchestrationTable } from "./store.ts";

const HOUR_MS = 60 * 60_000;

test("what starts by itself keeps to the versions that its owner has confirmed, called ones included", async () => {
  const { plane, client, scope, addMember, signIn, wait } = await startTestWorkspace();
  const bob = { ...addMember("MEMBER"), email: "member-2@example.com" };
  const ann = { ...scope, email: "owner@example.com" };
  // Signs in anew on each call, so no token has to last over the hours that the test skips.
  const apiOf = (member: typeof bob) =>
    workspaceApi(client, { ...member, bearer: signIn(member.email).accessToken });
  const flows = createFlows(client, ann);
  const publish = async (member: typeof bob, id: string, graph?: ReturnType<typeof graphOf>) => {
    const api = apiOf(member);
    // The batch names the version it builds on, so this has to be read right before it. Without a
    // graph, what has been drawn already is published as it is.
    const { version } = (await api.getOrchestrationV1(id)) as OrchestrationDefinition;
    if (graph)
      await api.applyOrchestrationGraphMutationBatch(id, {
        expectedVersion: version,
        commandId: crypto.randomUUID(),
        commands: [{ type: "REPLACE_GRAPH", ...graph }],
        atomicHistory: true,
      });
    // Read again, because replacing the graph may have moved the version on. Publishing takes it
    // in quotes, in the form of an ETag.
    const now = (await api.getOrchestrationV1(id)) as OrchestrationDefinition;
    await api.publishOrchestrationV1(id, `"${now.version}"`);
  };
  const says = (template: string) =>
    graphOf({ begin: ["start"], say: ["output", { template }] }, [["begin", "say"]]);
  // Drawn first, because the graph of the calling flow holds its id.
  const called = await flows.draw(says("called 1"));
  await publish(ann, called);
  // The text of the called orchestration is put behind the flow's own, so one string tells both
  // versions.
  const calls = (text: string) =>
    graphOf(
      {
        begin: ["start"],
        call: ["orchestration", { orchestration_id: called }],
        say: ["output", { template: `${text}, {{upstream.${nodeId("call")}.outputs.out.text}}` }],
      },
      [
        ["begin", "call"],
        ["call", "say"],
      ],
    );
  const flow = await flows.draw(calls("flow 1"));
  await publish(ann, flow);
  // This schedule has six fields and the automation's has five. Both come due once an hour, which
  // nextHour relies on.
  await apiOf(ann).createOrchestrationTrigger({
    definitionId: flow,
    type: "CRON",
    enabled: true,
    configuration: { expression: "0 0 * * * *" },
    timezone: "UTC",
    misfirePolicy: "SKIP",
    maxCatchUp: 1,
  });
  const automation = await apiOf(ann).createAutomationV1({
    title: "Hourly",
    description: "Go",
    mode: "CREATE_WORK_ITEM",
    concurrencyPolicy: "SKIP",
    executorKind: "ORCHESTRATION",
    executorId: flow,
    subscriberIds: [],
    triggers: [{ kind: "SCHEDULE", enabled: true, schedule: "0 * * * *", timezone: "UTC" }],
  });
  await apiOf(ann).authorizeAutomationRunsV1(automation.id);
  /** What the trigger and the automation have given in the next hour. */
  const nextHour = async () => {
    wait(HOUR_MS);
    // Counted before anything fires, so that the slice below leaves just the new runs. Runs with a
    // parent are left out.
    const before = selectRuns(plane, fragment`parent_id IS NULL`).length;
    // The work is done in the condition: it fires again until nothing is reported as due.
    while (fireDueSchedules(plane));
    const runs = selectRuns(plane, fragment`parent_id IS NULL ORDER BY position`).slice(before);
    // Sorted, because it doesn't matter which of the two starts comes first.
    expect(runs.map(({ source }) => source).toSorted()).toEqual(["TRIGGER_DELIVERY", "WORK_ITEM"]);
    return Promise.all(
      runs.map(async ({ id }) => {
        // The outputs are read only after the run has settled.
        await settled(plane, id);
        const run = (await apiOf(ann).getOrchestrationRunV1(id)) as { outputs?: { text?: string } };
        return run.outputs?.text;
      }),
    );
  };
  // The prefix is that of the key which tell() in confirmations.ts gives its notifications; rowid
  // puts them in the order they were written.
  const told = () =>
    plane.sql.all`SELECT target_id AS id, actor_id AS actorId FROM notifications
      WHERE occasion LIKE 'orchestration-version:%' ORDER BY rowid`.map((row) => ({ ...row }));

  // Bob publishes both, while the confirmations are Ann's, so announceVersion puts her among those
  // who wait.
  await publish(bob, called, says("called 2"));
  await publish(bob, flow, calls("flow 2"));
  expect(told()).toEqual([
    { id: called, actorId: ann.actorId },
    { id: flow, actorId: ann.actorId },
  ]);
  const record = orchestrationTable.get(plane, scope, flow);
  // Keeping a single published version would leave no room for version 1 of the flow, but Ann's
  // confirmation still points to it, and the next hour has to run it.
  pruneVersionsOf(plane, scope, record, { publishedVersionRetention: 1 });
  expect(await nextHour()).toEqual(["flow 1, called 1", "flow 1, called 1"]);

  const waiting = await apiOf(ann).loadActivePublishedOrchestrationVersion(flow);
  expect(waiting).toMatchObject({ number: 2, publishedBy: bob.actorId, keepsTo: 1 });
  // Confirming the flow also visits what it calls, but confirmPresent leaves a confirmation that
  // already names a version alone. So the called one stays at 1 although its version 2 is active.
  await apiOf(ann).confirmOrchestrationVersionV1(flow, waiting?.snapshotId ?? "");
  expect(await apiOf(ann).loadActivePublishedOrchestrationVersion(flow)).not.toHaveProperty("keepsTo");
  expect(await nextHour()).toEqual(["flow 2, called 1", "flow 2, called 1"]);
  // What Ann publishes herself counts as confirmed at once. She goes from version 1 to 3 without
  // having confirmed 2.
  await publish(ann, called, says("called 3"));
  expect(await nextHour()).toEqual(["flow 2, called 3", "flow 2, called 3"]);
  // Three hours gave one automation run each; what the trigger started isn't listed here.
  expect(runTable.list(plane, scope, {}).map(({ status, result }) => [status, result])).toEqual([
    ["COMPLETED", "flow 1, called 1"],
    ["COMPLETED", "flow 2, called 1"],
    ["COMPLETED", "flow 2, called 3"],
  ]);

  // Whom nothing runs for any more needn't look at new versions.
  const { version } = await apiOf(ann).getAutomationV1(automation.id);
  // Both the automation and the trigger have to go, because pruneConfirmations keeps whatever
  // anything still starts in her name.
  await apiOf(ann).deleteAutomationV1(automation.id, `"${version}"`);
  const [trigger] = (await apiOf(ann).loadOrchestrationTriggers({} as never)).items;
  await apiOf(ann).deleteOrchestrationTrigger(trigger?.id ?? "", `"${trigger?.version}"`);
  const before = told().length;
  await publish(bob, called, says("called 4"));
  expect(told()).toHaveLength(before);
});
