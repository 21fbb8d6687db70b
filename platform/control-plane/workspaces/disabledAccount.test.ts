/*
 * Runs the same work for two members of one workspace, disables one account halfway and checks
 * what comes of each side's work. One local server holds back its answers, so both flows stand in
 * their first request when the account goes. That happens inside a model's reply, in the middle of
 * a scan, and the requests are answered afterwards. Then the clock moves on for the daily
 * triggers, and last come the notifications about what she leaves behind. The stages build on each
 * other, so their order matters.
 */
import { composeAutomationDescription } from "@corvane/client-sdk/automations/profile.ts";
import { defaultAutomationProfile } from "@corvane/client-sdk/automations/profileDefaults.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { serve } from "../../../src/host/testing/httpServer.ts";
import { startScriptedProvider } from "../../agent-runtime/testing/scriptedProvider.ts";
import { testAgent } from "../agents/testing/workers.ts";
import { runTable } from "../automations/store.ts";
import { actAs } from "../executions/queue.ts";
import { fetchNewTodos } from "../externalTodos/fetching.ts";
import { startOfficeWorkspace } from "../externalTodos/testing/office.ts";
import { disableAccount } from "../login/accounts.ts";
import { tellOfFormerMembers } from "../memberships/formerMembers.ts";
import { connectTestModel } from "../models/testing/connectTestModel.ts";
import { LOCAL_HOSTS_VARIABLE } from "../orchestrations/runs/components/web.ts";
import { selectRuns } from "../orchestrations/runs/store.ts";
import { createFlows, graphOf, settled } from "../orchestrations/runs/testing/flows.ts";
import { fragment } from "../storage/fragments.ts";
import { fireDueSchedules } from "../triggers/schedules.ts";
import { workItemRecords } from "../workItems/services.ts";

/**
 * Five fields, so 17:00 UTC. The flow's trigger below names the same time in six fields, with the
 * seconds first.
 */
const DAILY = { kind: "SCHEDULE", enabled: true, schedule: "0 17 * * *", timezone: "UTC" } as const;

test("what a disabled account has left running stops, and colleagues' work goes on", async () => {
  const { plane, client, api, apiOf, scope, addMember, applicationId, shareLogin, wait } =
    await startOfficeWorkspace();
  const bob = addMember("MEMBER");
  const { id: executorId } = await api.createAgentV1(testAgent("Ada"));
  const calls: string[] = [];
  // Two gates: the first opens once both flows have sent a request, the second lets the server
  // answer. Between the two, neither flow can get to its second step.
  const firstCalls = Promise.withResolvers<void>();
  const release = Promise.withResolvers<void>();
  const outside = await serve(async ({ url = "" }, response) => {
    // push returns the new length, so the second request opens the gate. As a flow waits for its
    // first answer before it calls again, two requests mean one from each flow.
    if (calls.push(url) === 2) firstCalls.resolve();
    await release.promise;
    response.end("{}");
  });
  // Set before a flow starts, since the steps call a server on this machine. URL.host includes the
  // port.
  vi.stubEnv(LOCAL_HOSTS_VARIABLE, new URL(outside).host);
  onTestFinished(() => void vi.unstubAllEnvs());
  /** An automation and a flow that are due each day, and another flow that is under way. */
  const setUp = async (member: typeof scope, name: string, asks: Parameters<typeof graphOf>[0] = {}) => {
    // Calls through this client are made as the member, so the automation and the flows are the
    // member's own, while the agent that executes is shared.
    const desktop = apiOf(member);
    const { id: automationId } = await desktop.createAutomationV1({
      title: name,
      description: composeAutomationDescription("Sum up", {
        ...defaultAutomationProfile(),
        showInWorkspace: true,
        localDirectoryPath: "/work",
      }),
      mode: "RUN_ONLY",
      concurrencyPolicy: "SKIP",
      executorKind: "AGENT",
      executorId,
      subscriberIds: [],
      triggers: [DAILY],
    });
    await desktop.authorizeAutomationRunsV1(automationId);
    const flows = createFlows(client, member);
    const scheduled = await flows.draw(graphOf({ begin: ["start"], end: ["end"] }, [["begin", "end"]]));
    await desktop.publishOrchestrationV1(scheduled, '"2"');
    await desktop.createOrchestrationTrigger({
      definitionId: scheduled,
      type: "CRON",
      enabled: true,
      configuration: { expression: "0 0 17 * * *" },
      timezone: "UTC",
      misfirePolicy: "SKIP",
      maxCatchUp: 1,
    });
    // The member's name is in the path, so the list of calls tells whose flow got how far.
    const step = (path: string) => ["http-request", { url: `${outside}/${name}/${path}` }] as const;
    // The two requests follow one another, but extra steps hang on "begin" beside them. Her
    // question is therefore put to Bob while her first request still waits.
    const { id: runId } = await flows.start(
      await flows.draw(
        graphOf({ begin: ["start"], one: step("1"), two: step("2"), ...asks }, [
          ["begin", "one"],
          ["one", "two"],
          ...Object.keys(asks).map((name) => ["begin", name] as const),
        ]),
      ),
    );
    // The two counts are functions because they are read after the clock has moved, long after
    // this returns.
    return {
      runId,
      automationRuns: () =>
        runTable.list(plane, scope, { where: { automationId } }, 5).map(({ status }) => status),
      // Counts by the published flow's id. The run started above comes from another definition and
      // isn't among them.
      scheduledRuns: () => selectRuns(plane, fragment`orchestration_id = ${scheduled}`).length,
    };
  };
  const question = { member_id: bob.actorId, instructions: "Is it done?" };
  const hers = await setUp(scope, "ann", { ask: ["member", question] });
  const his = await setUp(bob, "bob");
  // Without this, the account could be disabled before her flow has sent anything, and the test
  // would say nothing about work under way.
  await firstCalls.promise;

  // Her account is disabled while a model judges a request for her.
  const model = await startScriptedProvider(() => {
    // By now the scan has handed her request to the model. The answer is still a PASS, so a
    // missing approval can't be put down to the judgement.
    disableAccount(plane, scope.actorId);
    return JSON.stringify({ results: [{ id: "fair", result: "PASS", reason: "" }], influence: "" });
  });
  onTestFinished(model[Symbol.dispose]);
  connectTestModel(plane, scope, { baseUrl: model.baseUrl, models: ["m"] });
  await shareLogin("1001");
  await fetchNewTodos(plane);
  const administration = {
    enabled: true,
    agentId: executorId,
    allowedActions: ["SUBMIT" as const],
    entries: [],
  };
  await api.updateAutoApprovalAdminV1(applicationId, '"0"', administration);
  // "fair" is the id of the requirement below and of the model's result. PASS meets this rule,
  // which says APPROVE.
  const rule = { field: "check:fair", operator: "=", value: "PASS" } as const;
  await api.updateAutoApprovalV1(applicationId, '"0"', {
    enabled: true,
    scanIntervalMinutes: 30,
    entries: [
      {
        id: "all",
        name: "",
        workflows: ["32", "33"].map((id) => ({ id, name: "" })),
        workflowEnabled: true,
        requirements: [{ id: "fair", mode: "SEMANTIC", scope: "DOCUMENT", text: "It is fair.", fields: [] }],
        decisionRules: [{ when: { combinator: "and", rules: [rule] }, action: "APPROVE" }],
        otherwise: "NONE",
        opinion: "",
        nodes: [],
      },
    ],
  });
  // One request was looked at and its rule was met, yet nothing was approved: the account was
  // disabled between judgement and action.
  expect(await api.scanAutoApprovalV1(applicationId)).toMatchObject({ total: 1, approved: 0 });

  // Both first requests are answered only now, so what follows shows how each flow goes on from
  // the same point.
  release.resolve();
  expect([await settled(plane, hers.runId), await settled(plane, his.runId)]).toEqual([
    "FAILED",
    "COMPLETED",
  ]);
  // The single work item is the question that her flow put to Bob. It doesn't stay open for him
  // once her run has ended.
  expect(plane.sql.all`SELECT record ->> 'status' AS status FROM work_items`).toEqual([
    { status: "CANCELLED" },
  ]);
  // Sorted, because the two flows reach the server in no fixed order. "/ann/2" is missing: the
  // answer to her first request led to no second one.
  expect(calls.toSorted()).toEqual(["/ann/1", "/bob/1", "/bob/2"]);

  wait(9 * 60 * 60_000);
  // Repeated until nothing is due, as one call need not deal with every schedule.
  while (fireDueSchedules(plane));
  // The two kinds of trigger differ for her: the automation leaves a failed run to be seen, the
  // flow leaves none. His runs prove that 17:00 has passed.
  expect([hers.automationRuns(), his.automationRuns()]).toEqual([["FAILED"], ["RUNNING"]]);
  expect([hers.scheduledRuns(), his.scheduledRuns()]).toEqual([0, 1]);

  // Her own tasks wait for nobody any more, but somebody relies on them.
  const requester = { actorId: bob.actorId, workspaceId: scope.workspaceId, locale: "en-US" } as const;
  // Assigned to the disabled account at Bob's request, so that Bob is the one who waits for it. It
  // is created after the check above, which expects a single work item.
  const assignees = [{ type: "MEMBER" as const, id: scope.actorId }];
  plane.service(workItemRecords).create(actAs(plane, requester), { title: "Order paper", assignees });
  const administrator = addMember("ADMIN");
  // Checked twice, while one notification is expected: the second check must not tell the same
  // thing again.
  for (let check = 0; check < 2; check += 1) tellOfFormerMembers(plane);
  expect(
    plane.sql.all`SELECT body FROM notifications WHERE actor_id = ${administrator.actorId}`.map(
      ({ body }) => body,
    ),
  ).toEqual(["流程触发器：Flow。 自动化：1 个私有自动化。 未完成的任务：Order paper。"]);
  // So does whoever waits for some of it, of that alone.
  expect(
    plane.sql.all`SELECT body, target_type AS type FROM notifications
      WHERE actor_id = ${bob.actorId} AND source = 'WORKSPACE'`,
  ).toEqual([{ body: "未完成的任务：Order paper。", type: "WORK_ITEM" }]);
});
