/*
 * Exercises the rules around orchestrations end to end: who may see, publish and configure them,
 * what webhooks and schedules start, and what becomes of secrets. Each test gets its own workspace
 * from `setUp` and acts through API clients for the owner and for added members, while some look
 * straight into the database to see what was stored. Time moves on with `wait`, after which the
 * schedule tests call `fireDueSchedules` themselves. Many writes carry the version they are based
 * on as a quoted tag, so the order of calls decides which number the next one has to send.
 */
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { newNodeConfiguration } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import {
  DEFAULT_ORCHESTRATION_POLICY,
  type OrchestrationPolicyWrite,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import type { PublishResult } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { expect, test } from "vitest";
import { fragment } from "../../storage/fragments.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { fireDueSchedules } from "../../triggers/schedules.ts";
import { runContent, selectRuns } from "../runs/store.ts";
import { orchestrationVariables } from "../services.ts";

/**
 * Has a new id on each call and starts from the registry's configuration for the component, so a
 * test can publish a graph without filling in settings.
 */
const node = (component: string) => ({
  id: crypto.randomUUID(),
  componentKey: `native.${component}`,
  position: { x: 0, y: 0 },
  config: newNodeConfiguration(`native.${component}`),
  frozen: false,
  minimized: false,
});

async function setUp() {
  const { client, plane, scope, addMember, ...rest } = await startTestWorkspace();
  /** What has been started so far, by whom and with what. */
  const started = () =>
    selectRuns(plane, fragment`record ->> 'missed' IS NULL ORDER BY position`).map(
      ({ id, orchestrationId, startedBy, source }) => {
        // The payload comes from the run's content, not from the selected record.
        const { payload } = runContent(plane, { id }).values;
        return { orchestrationId, startedBy, source, payload };
      },
    );
  // The bearer makes a client act as the member it was made for, so one test can hold several side
  // by side.
  const desktop = (member: typeof scope) => workspaceApi(client, { ...member, bearer: member.accessToken });
  const owner = desktop(scope);

  // Creates, fills and publishes a graph of two nodes, the given entry and an end. The version is
  // 1 after creation, 2 after the graph and 3 after publishing, which is why some tests go on with
  // "3". A refusal at any step rejects the whole call.
  async function publishFlow(entry: string, api = owner) {
    const { id } = (await api.createOrchestrationV1({
      name: entry,
      description: "",
    })) as OrchestrationDefinition;
    const [first, end] = [node(entry), node("end")];
    const edge = { sourceNodeId: first.id, sourcePort: "out", targetNodeId: end.id, targetPort: "in" };
    const edges = [{ id: crypto.randomUUID(), ...edge }];
    const viewport = { x: 0, y: 0, zoom: 1 };
    const commands = [{ type: "REPLACE_GRAPH" as const, nodes: [first, end], edges, viewport }];
    const commandId = crypto.randomUUID();
    const batch = { expectedVersion: 1, commandId, commands, atomicHistory: false };
    await api.applyOrchestrationGraphMutationBatch(id, batch);
    // Publishing a webhook entry also reports its trigger and secret, so the result is spread in
    // beside the id.
    return { id, ...((await api.publishOrchestrationV1(id, '"2"')) as PublishResult) };
  }
  // Starts from the defaults, not from what the workspace has, so settings changed earlier fall
  // back unless they are passed again. The version is read first, because a write with an outdated
  // one is refused.
  async function changePolicy(change: Partial<OrchestrationPolicyWrite>) {
    const { version } = await owner.loadOrchestrationWorkspacePolicy();
    // Left out of the write, the allowed models keep their stored value, as `updatePolicy` falls
    // back to the previous ones for this field.
    const { assistantAllowedModels: _models, ...settings } = DEFAULT_ORCHESTRATION_POLICY;
    return owner.updateOrchestrationWorkspacePolicy({ ...settings, ...change, version } as never);
  }
  return { ...rest, plane, started, scope, owner, desktop, addMember, publishFlow, changePolicy };
}

test("publishing opens a webhook, which obeys the workspace's sources, rate and switch", async () => {
  const { plane, owner, publishFlow, changePolicy, started, wait, scope, ...rest } = await setUp();
  const { desktop, addMember } = rest;
  const { id, webhook } = await publishFlow("webhook");
  expect(webhook).toMatchObject({ created: true, secret: expect.any(String) as string });
  const [trigger] = (await owner.loadOrchestrationTriggers({} as never)).items;
  // Without an argument it sends the secret from the first publication, which is how the old one
  // is tried after the rotation.
  const call = async (secret = webhook?.secret) => {
    const headers = { Authorization: `Bearer ${secret}`, "Content-Type": "application/json" };
    const body = JSON.stringify({ order: 7 });
    const response = await fetch(trigger?.webhookUrl ?? "", { method: "POST", headers, body });
    return response.status;
  };

  expect(await call()).toBe(202);
  expect(started()).toEqual([
    { orchestrationId: id, startedBy: scope.actorId, source: "TRIGGER_DELIVERY", payload: { order: 7 } },
  ]);
  await changePolicy({ webhookSourceCidrs: ["10.0.0.0/8"] });
  expect(await call()).toBe(403);
  await changePolicy({
    webhookSourceCidrs: ["10.0.0.0/8", "127.0.0.0/8", "::1"],
    webhookRateLimitPerMinute: 2,
  });
  // The limit is two a minute and the accepted call from the start still counts, so 1 + 1 uses it
  // up and the second call here gets 429. The call refused with 403 took no place.
  expect([await call(), await call()]).toEqual([202, 429]);
  wait(60_000);
  expect(await call()).toBe(202);
  await changePolicy({ webhooksEnabled: false });
  expect(await call()).toBe(403);

  // Back to the defaults, so that neither the switch nor the limit of two gets in the way of
  // testing the secret.
  await changePolicy({});
  const version = `"${trigger?.version}"`;
  const { secret } = await owner.rotateOrchestrationWebhookSecret(trigger?.id ?? "", version);
  // Rotation ends the old secret at once: the first call still sends it and gets 401.
  expect([await call(), await call(secret)]).toEqual([401, 202]);
  const deliveries = await owner.loadOrchestrationTriggerDeliveryNumberedPage(trigger?.id ?? "", {} as never);
  // Accepted calls alone are listed: one at the start, one within the limit, one a minute later
  // and one with the new secret. Those answered with 401, 403 or 429 left no delivery.
  expect(deliveries.total).toBe(4);
  expect(JSON.stringify([deliveries, plane.sql.all`SELECT data FROM audit_records`])).not.toContain(secret);

  // Others see when calls came, and find nothing of what these have brought.
  const member = addMember("MEMBER");
  const colleague = desktop(member);
  const callsFor = (query?: string) =>
    colleague.loadOrchestrationTriggerDeliveryNumberedPage(trigger?.id ?? "", { query } as never);
  const seen = await callsFor();
  // The search must not match on hidden content, or a colleague could learn what a call held by
  // trying words. "order" is in each body, yet it yields 0, just like a word that is in none.
  expect([seen.total, (await callsFor("order")).total, (await callsFor("nothing")).total]).toEqual([4, 0, 0]);
  expect([JSON.stringify(deliveries), JSON.stringify(seen)].map((text) => text.includes("order"))).toEqual([
    true,
    false,
  ]);
  const actionsOf = async (api: typeof owner) =>
    (await api.loadOrchestrationTriggers({} as never)).items.map(({ allowedActions }) => allowedActions);
  expect([await actionsOf(owner), await actionsOf(colleague)]).toEqual([[["CHANGE", "READ_CALLS"]], [[]]]);

  // Nor does whoever takes the webhook over, until it is called again.
  await changePolicy({ webhookConfigurationScope: "SPECIFIED", webhookMemberIds: [member.actorId] });
  const [shown] = (await colleague.loadOrchestrationTriggers({} as never)).items;
  if (!shown) throw new Error("No trigger");
  wait(60_000);
  const { configuration, timezone, misfirePolicy, maxCatchUp } = shown;
  const change = { enabled: true, configuration, timezone, misfirePolicy, maxCatchUp };
  const taken = await colleague.updateOrchestrationTrigger(shown.id, `"${shown.version}"`, change);
  // The search stands first and so runs before the new call, which shows that taking over opens
  // none of the four earlier deliveries. The secret survives the change of hands.
  expect([(await callsFor("order")).total, await call(secret)]).toEqual([0, 202]);
  // The newest comes first, so `latest` is the call just made. Its body is shown, the one before
  // it has no preview, and the search now finds 1 of 5.
  const [latest, earlier] = (await callsFor()).items;
  expect([latest?.preview, earlier?.preview, (await callsFor("order")).total]).toEqual([
    '{"order":7}',
    undefined,
    1,
  ]);
  const replay = (delivery = latest) => {
    const command = { requestId: crypto.randomUUID(), reason: "Again" };
    return colleague.replayOrchestrationTriggerDelivery(
      shown.id,
      delivery?.id ?? "",
      `"${taken.version}"`,
      command,
    );
  };
  // Replaying follows the same line as reading: the member may repeat the call that came in their
  // time and gets 403 for the one before it.
  await replay();
  await expect(replay(earlier)).rejects.toMatchObject({ status: 403 });

  // Publishing again keeps the trigger that is there. `toEqual` fails on an extra property with a
  // value, so this also shows that no secret is handed out a second time.
  const again = (await owner.publishOrchestrationV1(id, '"3"')) as PublishResult;
  expect(again).toEqual({ webhook: { triggerId: trigger?.id, created: false } });
});

test("a schedule starts its orchestration by whoever set it up, and says why it couldn't", async () => {
  const { plane, scope, signIn, desktop, addMember, publishFlow, started, wait, owner } = await setUp();
  const member = addMember("MEMBER");
  const { id } = await publishFlow("start");
  const isOwner = ({ actorId }: { readonly actorId: string }) => actorId === scope.actorId;
  // The expression has six fields and begins with the seconds, so this means 09:00:00 each day.
  // With a maximum of 2, at most two overdue times are made up for.
  const draft = {
    definitionId: id,
    type: "CRON" as const,
    enabled: true,
    configuration: { expression: "0 0 9 * * *" },
    timezone: "UTC",
    misfirePolicy: "CATCH_UP" as const,
    maxCatchUp: 2,
  };
  const { trigger } = await desktop(member).createOrchestrationTrigger(draft);
  expect(trigger.nextDueAt).toBe("2026-05-04T09:00:00.000Z");
  // 31 February never comes, so a schedule without any due time is refused when it is saved.
  await expect(
    owner.createOrchestrationTrigger({ ...draft, configuration: { expression: "0 0 9 31 2 *" } }),
  ).rejects.toMatchObject({ code: "TRIGGER_SCHEDULE_INVALID" });

  // Three mornings pass while the server is down.
  wait(3 * 24 * 60 * 60_000);
  // Due are 4, 5 and 6 May at 09:00. With room for two, the latest two start and 4 May is recorded
  // as missed, which `started` leaves out and the run page shows below.
  fireDueSchedules(plane);
  expect(started().map(({ startedBy, payload }) => [startedBy, payload])).toEqual([
    [member.actorId, { scheduledAt: "2026-05-05T09:00:00.000Z" }],
    [member.actorId, { scheduledAt: "2026-05-06T09:00:00.000Z" }],
  ]);

  const { items: listed } = await desktop({
    ...scope,
    accessToken: signIn("owner@example.com").accessToken,
  }).loadOrchestrationWorkspaceRunPage({ pageSize: 10 });
  // The record of missed times has a first, a last and a count. Just one time was dropped here, so
  // both ends are the same.
  const missed = { first: trigger.nextDueAt, last: trigger.nextDueAt, count: 1 };
  expect(listed.at(-1)).toMatchObject({ status: "CANCELLED", startedBy: member.actorId, missed });

  // Signs in anew on each call, so that no request depends on a token from before the clock was
  // moved.
  const later = () => desktop({ ...scope, accessToken: signIn("owner@example.com").accessToken });
  const people = await later().listWorkspaceMembersV1();
  const grant = { grantId: scope.actorId, grantVersion: Number(people.find(isOwner)?.version) };
  const bind = (tag: string, snapshotId: string) =>
    later().bindOrchestrationTriggerRunAs(trigger.id, tag, { ...grant, snapshotId });
  const [published] = (await later().loadPublishedOrchestrationVersionPage(id, {} as never)).items;
  // The result of a binding has the version that the next write must send, so the second one takes
  // its tag from here.
  const bound = await bind(`"${trigger.version}"`, published?.snapshotId ?? "");
  expect(bound).toMatchObject({ runAsActorId: scope.actorId, snapshotId: published?.snapshotId });
  const freed = await bind(`"${bound.version}"`, "");
  expect(freed).not.toHaveProperty("snapshotId");
  const { version } = (await later().getOrchestrationV1(id)) as OrchestrationDefinition;
  await later().disableOrchestration(id, `"${version}"`);
  wait(24 * 60 * 60_000);
  fireDueSchedules(plane);
  const [shown] = (await later().loadOrchestrationTriggers({ definitionId: id } as never)).items;
  // A schedule that finds its orchestration disabled notes the failure code and has no next time.
  // Its version stays as it was, so this doesn't invalidate a tag that somebody holds.
  expect(shown).toMatchObject({ lastFailureCode: "ORCHESTRATION_DISABLED", version: freed.version });
  expect(shown).not.toHaveProperty("nextDueAt");
  // Another day shows that it stays stopped: no further notice comes, and there are still two runs
  // at the end.
  wait(24 * 60 * 60_000);
  fireDueSchedules(plane);
  // In order, the notices say that the flow “start” missed its planned time, that somebody took
  // over the member's trigger, and that the orchestration is disabled. The last goes to the owner,
  // in whose name the trigger runs by then. `toMatchObject` also compares the length of an array,
  // so a fourth notice would fail.
  const told = plane.sql.all`SELECT actor_id AS actorId, title, body FROM notifications ORDER BY occurred_at`;
  expect(told).toMatchObject([
    { actorId: member.actorId, title: "流程“start”错过了计划时间" },
    {
      actorId: member.actorId,
      title: expect.stringContaining("接管了你为流程“start”设置的触发器") as string,
    },
    { actorId: scope.actorId, body: "编排已停用。" },
  ]);
  await expect(
    desktop({
      ...scope,
      accessToken: signIn("owner@example.com").accessToken,
    }).createOrchestrationTrigger(draft),
  ).rejects.toMatchObject({ code: "ORCHESTRATION_DISABLED" });
  expect(started()).toHaveLength(2);
});

test("nobody's schedule stops or changes hands behind their back", async () => {
  const { plane, scope, desktop, signIn, addMember, publishFlow, owner, wait } = await setUp();
  const member = addMember("MEMBER");
  const { id } = await publishFlow("start");
  const draft = {
    definitionId: id,
    type: "CRON" as const,
    enabled: true,
    configuration: { expression: "0 0 9 * * *" },
    timezone: "UTC",
    misfirePolicy: "CATCH_UP" as const,
    maxCatchUp: 1,
  };
  // Cuts each title down to the words that tell the notices apart: turned off the flow or your
  // trigger, took over, deleted the flow or your trigger. The rowid settles the order of notices
  // with the same time, as several changes happen before the clock moves.
  const told = () =>
    plane.sql.all`SELECT title FROM notifications WHERE actor_id = ${member.actorId}
      ORDER BY occurred_at, rowid`.map(
      ({ title }) => /停用了流程|停用了你|接管了|删除了流程|删除了你/.exec(String(title))?.[0],
    );
  // What remains has `enabled: true`, so sending `change` as it is turns a trigger on, and takes
  // it over if it was somebody else's.
  const { definitionId: _id, type: _type, ...change } = draft;
  const { trigger } = await desktop(member).createOrchestrationTrigger(draft);
  const off = await owner.updateOrchestrationTrigger(trigger.id, `"${trigger.version}"`, {
    ...change,
    enabled: false,
  });
  // Turning off somebody else's trigger doesn't take it over.
  expect(off.runAsActorId).toBe(member.actorId);
  const back = await desktop(member).updateOrchestrationTrigger(trigger.id, `"${off.version}"`, change);
  // The member turned the trigger on again themselves, and that brings them no notice.
  expect(told()).toEqual(["停用了你"]);
  const taken = await owner.updateOrchestrationTrigger(trigger.id, `"${back.version}"`, change);
  expect(taken.runAsActorId).toBe(scope.actorId);
  // The member takes the trigger back, so that it is theirs when the flow is disabled and deleted
  // further down.
  await desktop(member).updateOrchestrationTrigger(trigger.id, `"${taken.version}"`, change);
  const second = await desktop(member).createOrchestrationTrigger(draft);
  await owner.deleteOrchestrationTrigger(second.trigger.id, `"${second.trigger.version}"`);
  const { version } = (await owner.getOrchestrationV1(id)) as OrchestrationDefinition;
  await owner.disableOrchestration(id, `"${version}"`);
  wait(24 * 60 * 60_000);
  // This adds no notice to the list below, as the member has already been told that the flow was
  // disabled.
  fireDueSchedules(plane);
  const { accessToken } = signIn("owner@example.com");
  // Disabling raised the version by one, hence the tag.
  await desktop({ ...scope, accessToken }).deleteOrchestration(id, `"${version + 1}"`);
  expect(told()).toEqual(["停用了你", "接管了", "删除了你", "停用了流程", "删除了流程"]);
});

test("what a schedule would have started during a freeze is listed with the reason", async () => {
  const { plane, scope, desktop, signIn, publishFlow, started, wait, owner } = await setUp();
  const { id } = await publishFlow("start");
  await owner.createOrchestrationTrigger({
    definitionId: id,
    type: "CRON",
    enabled: true,
    configuration: { expression: "0 0 9 * * *" },
    timezone: "UTC",
    misfirePolicy: "CATCH_UP",
    maxCatchUp: 1,
  });
  await owner.freezeGovernanceIncidentV1({ evidence: "Strange e-mails" });
  // The first 09:00 lies within these two hours, so exactly one start falls into the freeze.
  wait(2 * 60 * 60_000);
  fireDueSchedules(plane);
  expect(started()).toEqual([]);
  const { accessToken } = signIn("owner@example.com");
  const { items } = await desktop({ ...scope, accessToken }).loadOrchestrationWorkspaceRunPage({
    pageSize: 10,
  });
  expect(items).toMatchObject([{ status: "CANCELLED", errorMessage: "GOVERNANCE_WORKSPACE_FROZEN" }]);
});

test("administrators decide who works with orchestrations, and see who decided what", async () => {
  const { owner, desktop, addMember, publishFlow, changePolicy, scope } = await setUp();
  const member = addMember("MEMBER");
  const colleague = desktop(member);
  const { id } = await publishFlow("start");

  // With SPECIFIED and nobody named, the member loses reading as well as writing.
  await changePolicy({ accessScope: "SPECIFIED", accessMemberIds: [], publishManagersOnly: true });
  expect(await colleague.loadOrchestrationWorkspaceAccess()).toEqual({ canAccess: false });
  await expect(colleague.createOrchestrationV1({ name: "x", description: "" })).rejects.toMatchObject({
    code: "ORCHESTRATION_ACCESS_DENIED",
  });
  for (const read of [
    colleague.getOrchestrationV1(id),
    colleague.loadOrchestrationDetail(id),
    colleague.loadOrchestrationList("en-US"),
    colleague.loadOrchestrationDefinitionPage({ page: 1, pageSize: 10 }),
  ])
    await expect(read).rejects.toMatchObject({ status: 403 });
  await changePolicy({
    accessScope: "SPECIFIED",
    accessMemberIds: [member.actorId],
    publishManagersOnly: true,
  });
  // The member is on the list now, so creating and editing go through, and the refusal comes from
  // the last step of `publishFlow`, as its code shows.
  await expect(publishFlow("start", colleague)).rejects.toMatchObject({
    code: "ORCHESTRATION_PUBLISH_DENIED",
  });

  // Usage is a second gate, set for each orchestration: the workspace lets the member in, yet
  // PRIVATE with nobody named keeps them from the entry's input. Version 0 means that nothing has
  // been saved yet.
  const usage = { scope: "PRIVATE" as const, memberIds: [], expectedVersion: 0 };
  await expect(colleague.updateOrchestrationUsageAccess(id, usage)).rejects.toMatchObject({ status: 403 });
  await owner.updateOrchestrationUsageAccess(id, usage);
  await expect(colleague.getOrchestrationEntryInputV1(id)).rejects.toMatchObject({
    code: "ORCHESTRATION_USAGE_DENIED",
  });

  // A random id belongs to no member. Had this write gone through, `publishManagersOnly` would
  // have fallen back to false and shown up as another RELEASE entry below.
  await expect(changePolicy({ accessMemberIds: [crypto.randomUUID()] })).rejects.toMatchObject({
    code: "ORCHESTRATION_ACCESS_MEMBER_INVALID",
  });
  const stale = { ...(await owner.loadOrchestrationWorkspacePolicy()), version: 0 };
  await expect(owner.updateOrchestrationWorkspacePolicy(stale as never)).rejects.toMatchObject({
    code: "ORCHESTRATION_POLICY_VERSION_CONFLICT",
  });
  // The right is decided before the version: the same outdated write is a conflict for the owner
  // and a 403 for a member.
  await expect(colleague.updateOrchestrationWorkspacePolicy(stale as never)).rejects.toMatchObject({
    status: 403,
  });

  // The filter picks whole entries, not single changes. The first write touched RELEASE through
  // `publishManagersOnly`, so its ACCESS change comes along, while the second changed
  // `accessMemberIds` alone and is left out.
  const request = { page: 1, pageSize: 10, category: "RELEASE", changeType: "CHANGED" } as const;
  expect((await owner.loadOrchestrationWorkspacePolicyAuditPage(request)).items).toMatchObject([
    {
      actorId: scope.actorId,
      changes: [
        { field: "accessScope", before: "WORKSPACE", after: "SPECIFIED" },
        { field: "publishManagersOnly", before: false, after: true },
      ],
    },
  ]);
});

test("only as many published versions stay as the policy keeps, besides the one in use", async () => {
  const { owner, publishFlow, changePolicy } = await setUp();
  const { id } = await publishFlow("start");
  const [first] = (await owner.loadPublishedOrchestrationVersionPage(id, { page: 1, pageSize: 10 })).items;
  await changePolicy({ publishedVersionRetention: 2, autoActivatePublishedVersion: false });
  // Each publication raises the version by one, so the tags 3 to 6 give the published numbers 2 to
  // 5. None of them becomes active, as the policy has turned that off.
  for (let version = 3; version < 7; version += 1) await owner.publishOrchestrationV1(id, `"${version}"`);
  const { items } = await owner.loadPublishedOrchestrationVersionPage(id, { page: 1, pageSize: 10 });
  // A retention of 2 keeps 5 and 4, while 3 and 2 go. Number 1 stays in addition because it is
  // still active.
  expect(items.map(({ number, active }) => [number, active])).toEqual([
    [5, false],
    [4, false],
    [1, true],
  ]);
  expect(items.at(-1)?.snapshotId).toBe(first?.snapshotId);
});

test("secrets are sealed, never come back, and stay where a page leaves them out", async () => {
  const { plane, owner, desktop, addMember, publishFlow, scope } = await setUp();
  const { id } = await publishFlow("start");
  const variable = { name: "API_KEY", kind: "SECRET_REFERENCE" as const, description: "" };
  await owner.saveOrchestrationVariable(id, { ...variable, storedValue: "s3cret-value" });
  // Reads the value through the service that the governance module provides, as the API doesn't
  // return a secret.
  const read = () => plane.services(orchestrationVariables)[0]?.(scope, id, "API_KEY");
  expect(read()).toMatchObject({ value: "s3cret-value", isSecret: true });

  const load = async () => (await owner.loadOrchestrationDetail(id)).variables[0];
  const stored = await load();
  expect(stored).not.toHaveProperty("value");
  const change = { ...variable, id: stored?.id, version: stored?.version, description: "For the shop" };
  // The asterisks tell the server to keep the secret, so this save changes the description alone.
  await owner.saveOrchestrationVariable(id, { ...change, storedValue: "***" });
  expect(read()?.value).toBe("s3cret-value");
  // By this alone, a page can tell that somebody else has entered another one.
  expect((await load())?.secretRevision).toBe(stored?.secretRevision ?? expect.unreachable());
  // A secret can't become a plain value by being kept, or its text would be shown to readers. It
  // has to be entered anew.
  await expect(
    owner.saveOrchestrationVariable(id, { ...change, version: 2, kind: "VALUE", storedValue: "***" }),
  ).rejects.toMatchObject({ code: "ORCHESTRATION_VARIABLE_VALUE_REQUIRED" });
  await expect(
    owner.saveOrchestrationVariable(id, { ...variable, storedValue: "other" }),
  ).rejects.toMatchObject({ code: "ORCHESTRATION_VARIABLE_NAME_TAKEN" });

  // Even the same text, entered again, gives a new revision. The version is still 2, since the
  // refused saves in between raised nothing.
  await owner.saveOrchestrationVariable(id, { ...change, version: 2, storedValue: "s3cret-value" });
  expect((await load())?.secretRevision).not.toBe(stored?.secretRevision);
  // The events are searched too, because a value that is sealed in its table could still show in
  // the event of its save.
  const rows = plane.sql.all`SELECT data FROM orchestration_variables UNION ALL SELECT envelope FROM events`;
  expect(JSON.stringify(rows)).not.toContain("s3cret-value");
  const colleague = desktop(addMember("MEMBER"));
  expect((await colleague.loadOrchestrationVariablePage({ page: 1, pageSize: 10 })).total).toBe(1);
  await expect(
    colleague.saveOrchestrationVariable(id, { ...variable, name: "B", storedValue: "x" }),
  ).rejects.toMatchObject({ status: 403 });
});

test("a bundle brings plain variables along, and says which secrets are missing", async () => {
  const { owner, desktop, addWorkspace, publishFlow } = await setUp();
  const { id } = await publishFlow("start");
  const save = (name: string, kind: "VALUE" | "SECRET_REFERENCE") =>
    owner.saveOrchestrationVariable(id, { name, kind, storedValue: `${name} value`, description: "" });
  await save("HOST", "VALUE");
  await save("API_KEY", "SECRET_REFERENCE");
  await save("UNUSED", "VALUE");
  const url = "https://{{workspace.HOST}}/orders";
  // The templates name two of the three variables, which decides what the bundle takes along.
  const headers = { Authorization: "{{workspace.API_KEY}}" };
  const request = { ...node("http-request"), config: { ...node("http-request").config, url, headers } };
  // Saving variables doesn't touch the definition, so it still has version 3 from its publication.
  await owner.applyOrchestrationGraphV1(id, '"3"', { command: { type: "ADD_NODE", node: request } });

  const bundle = {
    ...((await owner.transferOrchestrations({ operation: "EXPORT", ids: [id] })) as object),
  };
  // UNUSED is absent because no node refers to it, and the secret is there by name alone.
  expect(bundle).toMatchObject({ variables: [{ name: "API_KEY" }, { name: "HOST", value: "HOST value" }] });
  expect(JSON.stringify(bundle)).not.toContain("API_KEY value");
  const other = desktop(await addWorkspace("other"));
  const preview = await other.transferOrchestrations({ operation: "PREVIEW", bundle });
  expect(preview).toMatchObject({ missingVariables: ["API_KEY"] });
  await other.transferOrchestrations({ operation: "IMPORT", bundle });
  const { items } = await other.loadOrchestrationVariablePage({ page: 1, pageSize: 10 });
  // The import creates HOST with its value and no empty entry for the secret, which the preview
  // has reported as missing.
  expect(items).toMatchObject([{ name: "HOST", value: "HOST value" }]);
});
