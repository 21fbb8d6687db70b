/*
 * Runs the brief operations through the production client against a control plane with a frozen
 * clock. The tests follow an edition from opening over checkpoints to its notice, and check that
 * withdrawn sources vanish from checkpoints and stored editions. Time moves only by wait, so lease
 * limits can be tested to the millisecond.
 */
import { createTodayBriefEdition } from "@corvane/client-sdk/todayHome/brief/edition/stored.ts";
import type { TodayBriefExecutionOpening } from "@corvane/client-sdk/todayHome/brief/editions.ts";
import { readableBriefSpec } from "@corvane/client-sdk/todayHome/brief/layout/readable.ts";
import type { TodayBriefMaterials } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import { todayBriefEvidenceText } from "@corvane/client-sdk/todayHome/brief/sources.ts";
import { expect, test } from "vitest";
import { applicationTable } from "../../externalTodos/applications.ts";
import { storeTodos } from "../../externalTodos/todos.ts";
import { latestCursor, readEvents } from "../../events/eventLog.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";

/**
 * As long as the lease of an execution, so the waits below end just before or exactly at its
 * limit.
 */
const MINUTE = 60_000;
/**
 * The moment at which the test clock starts.
 */
const AT = "2026-05-04T08:00:00.000Z";

async function setUp() {
  const { plane, client, scope, wait } = await startTestWorkspace();
  // It is morning there, on whatever computer the test runs.
  plane.sql.run`UPDATE profiles SET device_time_zone = 'UTC'`;
  const { workspaceId, accessToken: token } = scope;
  // Desktop "one" opens the morning edition unless a test changes a field.
  const opening = { kind: "morning", localDate: "2026-05-04", locale: "en-US", desktopId: "one" } as const;
  type Opened = Extract<Awaited<ReturnType<typeof client.openTodayBriefExecutionV1>>, { outcome: "opened" }>;
  const open = (change: Partial<TodayBriefExecutionOpening> = {}) =>
    client.openTodayBriefExecutionV1(workspaceId, { ...opening, ...change }, token);
  return {
    plane,
    scope,
    client,
    workspaceId,
    token,
    wait,
    open,
    // Casts without a check: if the answer is "busy" or "ended", there is no ref and the test
    // fails at its next use.
    opened: async (change?: Partial<TodayBriefExecutionOpening>) => (await open(change)) as Opened,
    update: (
      { id, leaseToken }: Opened["ref"],
      command: Parameters<typeof client.updateTodayBriefExecutionV1>[3],
    ) => client.updateTodayBriefExecutionV1(workspaceId, id, leaseToken, command, token),
  };
}

test("an edition is composed on one desktop at a time, and goes on from its last checkpoint", async () => {
  const { open, opened, update, wait } = await setUp();
  // The same stage is written several times below, which replaces its value instead of adding a
  // row.
  const checkpoint = { action: "checkpoint", stage: "draft", signature: "s", value: { cards: [1] } } as const;
  const first = await opened();
  await update(first.ref, checkpoint);

  expect(await open({ desktopId: "two" })).toMatchObject({ outcome: "busy" });
  // A restarted desktop needn't wait for its own lease.
  const again = await opened();
  // Opening again from the same desktop gives a new lease token but keeps the checkpoint. The
  // first token is dead from then on, even though the desktop is the same.
  expect(again.state.checkpoints).toEqual({ draft: { signature: "s", value: { cards: [1] } } });
  await expect(update(first.ref, checkpoint)).rejects.toMatchObject({
    status: 409,
    code: "TODAY_BRIEF_LEASE_LOST",
  });

  // The renewal at 59,999 ms moves the end of the lease to 119,999 ms. At 119,998 ms the second
  // desktop is still refused; one millisecond later the end equals the present and it may take
  // over.
  wait(MINUTE - 1);
  await update(again.ref, { action: "renew" });
  wait(MINUTE - 1);
  expect(await open({ desktopId: "two" })).toMatchObject({ outcome: "busy" });
  wait(1);
  const taken = await opened({ desktopId: "two" });
  // The new holder inherits the work of the other desktop, whose next command fails.
  expect(taken.state.checkpoints).toHaveProperty("draft");
  await expect(update(again.ref, { action: "renew" })).rejects.toMatchObject({
    code: "TODAY_BRIEF_LEASE_LOST",
  });
});

test("a stopped edition stays so until its member goes on, and attempts have a limit", async () => {
  const { open, opened, update } = await setUp();
  const { ref, state } = await opened();
  await update(ref, { action: "checkpoint", stage: "draft", signature: "s", value: 1 });
  // Cancelling keeps the checkpoints and the lease token. That is why the late command below is
  // answered with the status instead of a lost lease.
  await update(ref, { action: "finish", status: "cancelled" });
  // The host may still be at a stage: it learns that the brief has been stopped, and stores nothing.
  const late = await update(ref, { action: "checkpoint", stage: "draft", signature: "s", value: 2 });
  expect(late.status).toBe("cancelled");
  // Without a mode, an ended edition is only reported and not started again.
  expect(await open()).toEqual({ outcome: "ended", status: "cancelled" });

  const resumed = await opened({ mode: "resume" });
  // Value 1, not 2: the late checkpoint was not stored. The resumption counts as the second
  // attempt.
  expect(resumed.state).toMatchObject({ attempts: 2, checkpoints: { draft: { value: 1 } } });
  // The limit was 3 and the resumption added 3 more. From attempt 2, the loop runs for 3, 4, 5 and
  // 6 and reaches the limit of 6, so one more is refused.
  for (let attempt = 3; attempt <= 3 + state.limits.maximumAttempts; attempt += 1)
    await update(resumed.ref, { action: "next-attempt" });
  await expect(update(resumed.ref, { action: "next-attempt" })).rejects.toMatchObject({
    code: "BUDGET_EXHAUSTED",
  });
  // A restart throws the old execution away, so the count begins at 1 and no checkpoint is left.
  expect((await opened({ mode: "restart" })).state).toMatchObject({ attempts: 1, checkpoints: {} });
});

test("one desktop announces a finished edition; another one may when it could not", async () => {
  const { client, workspaceId, token, wait, opened, update } = await setUp();
  const claim = () => client.claimTodayBriefNoticeV1(workspaceId, token);
  const { ref } = await opened();
  await update(ref, { action: "finish", status: "completed" });
  // The second finish meets an execution that is no longer running and returns early, so it adds
  // no second notice.
  await update(ref, { action: "finish", status: "completed" });

  const notice = await claim();
  expect(notice).toMatchObject({ kind: "morning", localDate: "2026-05-04" });
  // While one desktop has claimed the notice, another claim gets an empty answer.
  expect(await claim()).toEqual({});
  const acknowledge = ({ id, leaseToken }: typeof notice, delivered: boolean) =>
    client.acknowledgeTodayBriefNoticeV1(
      workspaceId,
      id as string,
      { leaseToken: leaseToken as string, delivered },
      token,
    );
  // Not delivered: after a minute the notice can be claimed once more, with a new lease.
  await acknowledge(notice, false);
  wait(MINUTE);
  const second = await claim();
  // Too late: the lease is no longer its own.
  await acknowledge(notice, true);
  // Only this acknowledgement counts. A minute later, when an unanswered claim would have run out,
  // there is still nothing to announce.
  await acknowledge(second, true);
  wait(MINUTE);
  expect(await claim()).toEqual({});
});

test("what an edition was written from is gone once it is there, or once the member withdraws a source", async () => {
  const { plane, scope, client, workspaceId, token, opened, update } = await setUp();
  // The value names a source in prose, without any origin key. So the withdrawn consent must clear
  // it without finding a match, while the later withdrawal finds it by the id.
  const checkpoint = {
    action: "checkpoint",
    stage: "draft",
    signature: "s",
    value: "Said to Codex in conversation:own",
  } as const;
  const allow = (enabled: boolean, version: number) =>
    client.updateBriefAgentHistoryV1(workspaceId, `"${version}"`, { enabled }, token);
  await allow(true, 0);
  const { ref } = await opened();
  await update(ref, checkpoint);
  await allow(false, 1);
  // The execution is still running and opened by its own desktop, so it goes on, only without
  // checkpoints.
  const again = await opened();
  expect(again.state.checkpoints).toEqual({});
  await update(again.ref, checkpoint);
  // Taken after the checkpoint, so that the list of events holds just what the withdrawal
  // announces.
  const cursor = latestCursor(plane);
  await client.withdrawTodayBriefSourcesV1(workspaceId, { sourceIds: ["conversation:own"] }, token);
  // A page that shows its finished cards reads them again.
  expect(readEvents(plane, scope, cursor)).toMatchObject([{ payload: { area: "briefs" } }]);
  await update(again.ref, checkpoint);
  await update(again.ref, { action: "finish", status: "completed" });
  const { id, leaseToken } = again.ref;
  // The token still reads the execution after its end, which shows that finishing itself has
  // removed the checkpoints.
  const { checkpoints } = await client.getTodayBriefExecutionV1(workspaceId, id, leaseToken, token);
  expect(checkpoints).toEqual({});
});

test("whatever deletes or withdraws a source takes it out of the stored editions", async () => {
  const { plane, client, scope, workspaceId, token } = await setUp();
  const { tenantId } = scope;
  // The application owns the to-do stored below; deleting it later must take the to-do out of the
  // edition.
  const { id: applicationId, version } = applicationTable.create(plane, scope, "Created", {
    systemCode: "ERP",
    systemName: "ERP",
    mappingRule: "PHONE",
    providerType: "GENERIC_PUSH",
    enabled: true,
  } as never);
  const todo = {
    flowId: "f",
    workflowTypeId: "1",
    title: "Bill",
    isRemark: 0,
    receivedAt: AT,
    sourceVersion: 1,
  };
  storeTodos(plane, scope, applicationId, [todo], AT);
  const { items } = await client.listExternalTodosV1(
    tenantId,
    workspaceId,
    "ALL",
    "",
    "",
    1,
    1,
    "true",
    "",
    "",
    token,
  );
  // The id is given by the control plane, so it has to be read back before the edition can cite
  // it.
  const todoId = items[0]?.id ?? "";
  const memory = {
    id: "m1",
    kind: "preference",
    status: "active",
    scope: "workspace",
    summary: "Tea",
    content: "Tea",
  };
  const rest = {
    memoryKey: "preference:m1",
    confidence: 1,
    reasonCode: "EXPLICIT_REQUEST",
    source: "user-edited",
    pinned: false,
  };
  // The expiry lies well after the test clock, so the memory still counts as active.
  const times = { learnedAt: AT, updatedAt: AT, lastConfirmedAt: AT, expiresAt: "2027-06-04T08:00:00.000Z" };
  const said = { recallCount: 0, sourceSessionId: "s", sourceSequence: 1, workspaceId };
  const memories = JSON.stringify([{ ...memory, ...rest, ...times, ...said }]);
  await client.updateTodayCompanionMemoriesV1(workspaceId, '"0"', { memories }, token);
  const folders = (kinds: readonly "documents"[]) =>
    client.updateTodayFolderConsentV1(workspaceId, { state: "configured", kinds }, token);
  const allow = (enabled: boolean, version: number) =>
    client.updateBriefAgentHistoryV1(workspaceId, `"${version}"`, { enabled }, token);
  await folders(["documents"]);
  await allow(true, 0);

  // One item for each way of withdrawing, each with a title of its own to look for. Only the
  // second conversation has an origin, so only it depends on the consent for other agents.
  const input: TodayBriefMaterials = {
    tasks: [],
    conversations: [
      { id: "own", title: "Talk", excerpt: "Talk" },
      { id: "other", title: "Code", excerpt: "Code", origin: "Program" },
    ],
    memories: [{ id: "m1", summary: "Tea" }],
    externalTodoItems: [{ id: todoId, title: "Bill" }],
    files: [{ name: "Plan", relativePath: "Plan", modifiedAt: AT, folder: "documents" }],
  };
  // Each piece of evidence gets a card and a fact with the same id. As no card rests on two
  // sources, a withdrawal takes out exactly one title.
  const cited = todayBriefEvidenceText(input).map(([sourceId, text], index) => ({
    sourceId,
    quote: text.split("\n")[0] ?? "",
    id: `card-${index}`,
  }));
  const content = cited.map(({ id, quote }) => ({ id, title: quote, points: [], factKeys: [id] }));
  const edition = createTodayBriefEdition(
    { version: 1, content, spec: readableBriefSpec(content) },
    {
      kind: "morning",
      localDate: "2026-05-04",
      locale: "en-US",
      generatedAt: AT,
      input,
      facts: {
        facts: cited.map(({ id, ...evidence }) => ({
          key: id,
          kind: "business",
          text: evidence.quote,
          evidence: [evidence],
        })),
      },
    },
  );
  await client.saveTodayBriefBatchV1(workspaceId, { locale: "en-US", batch: JSON.stringify(edition) }, token);
  const left = async () => {
    // An empty list falls back to "{}", which contains none of the titles, so a deleted edition
    // and an emptied one look alike here.
    const [batch = "{}"] = await client.listTodayBriefBatchesV1(workspaceId, "en-US", token);
    return ["Talk", "Code", "Tea", "Bill", "Plan"].filter((title) => batch.includes(title));
  };
  expect(await left()).toEqual(["Talk", "Code", "Tea", "Bill", "Plan"]);
  await client.withdrawTodayBriefSourcesV1(workspaceId, { sourceIds: ["conversation:own"] }, token);
  expect(await left()).toEqual(["Code", "Tea", "Bill", "Plan"]);
  // The own conversation is already gone; this must take the one with an origin and leave the
  // memory, which has none.
  await allow(false, 1);
  expect(await left()).toEqual(["Tea", "Bill", "Plan"]);
  const forget = { operation: "edit", version: 1, edits: [], forgetIds: ["m1"] };
  await client.requestCompanionMemoryV1(workspaceId, forget as never, token);
  expect(await left()).toEqual(["Bill", "Plan"]);
  // The version tag comes from the creation of the application above.
  await client.deleteUnifiedTodoApplicationV1(tenantId, workspaceId, applicationId, `"${version}"`, token);
  expect(await left()).toEqual(["Plan"]);
  await folders([]);
  expect(await left()).toEqual([]);
});

test("conversations of other agents are stored only under the consent that they were read under", async () => {
  const { client, workspaceId, token } = await setUp();
  const sync = (version: number) =>
    client.syncBriefAgentHistoryV1(workspaceId, { version, conversations: '["one"]' }, token);
  const allow = (enabled: boolean, version: number) =>
    client.updateBriefAgentHistoryV1(workspaceId, `"${version}"`, { enabled }, token);

  // Nothing was ever consented to, so the answer is the default state and the conversations are
  // dropped.
  expect(await sync(0)).toEqual({ enabled: false, version: 0, conversations: "[]" });
  await allow(true, 0);
  expect(await sync(1)).toEqual({ enabled: true, version: 1, conversations: '["one"]' });
  await allow(false, 1);
  // Off makes version 2 and on again makes 3. The list is empty although "one" was stored under
  // version 1.
  expect(await allow(true, 2)).toEqual({ enabled: true, version: 3, conversations: "[]" });
  // A desktop that still holds version 1 changes nothing, even though the consent is on again.
  expect(await sync(1)).toMatchObject({ version: 3, conversations: "[]" });
});
