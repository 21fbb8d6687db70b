import type { ExternalTodoContent } from "@corvane/client-sdk/externalTodos/records.ts";
import { parseApprovalSuggestion } from "@corvane/client-sdk/workItems/approvals.ts";
import { expect, test, vi } from "vitest";
import { startModel } from "../../agent-runtime/testing/model.ts";
import { connectTestModel } from "../models/testing/connectTestModel.ts";
import { fetchNewTodos } from "./fetching.ts";
import { startOfficeWorkspace } from "./testing/office.ts";

async function start() {
  const started = await startOfficeWorkspace();
  const { api, apiOf, applicationId } = started;
  const list = (status = "ALL", query = "", excludesVendor = "false", from = api, sort = "") =>
    from.listExternalTodosV1(status, "", query, 1, 10, excludesVendor, "", sort);
  const sync = (items: readonly ExternalTodoContent[], observedAt?: string) =>
    api.syncExternalTodoBatchV1(applicationId, { items, observedAt });
  return { ...started, apiOf, list, sync };
}

/**
 * The id also sets the day: "3" is received on 2026-05-03, so a higher id is newer. Ids must be
 * single digits from 1 to 9, or the date isn't valid.
 */
const todo = (flowId: string, change: Partial<ExternalTodoContent> = {}): ExternalTodoContent => ({
  flowId,
  workflowTypeId: "31",
  title: `Request ${flowId}`,
  isRemark: 0,
  receivedAt: `2026-05-0${flowId}T08:00:00.000Z`,
  sourceVersion: 1,
  ...change,
});

test("a member's to-dos are theirs alone, and older news never undoes newer", async () => {
  const { site, api, apiOf, list, sync, addMember, wait } = await start();
  // An empty batch stores no to-dos but still answers with a time, which later calls hand back as
  // the moment at which their page was read.
  const { observedAt } = await sync([]);
  wait(1000);
  await sync([todo("1"), todo("2"), todo("3", { isRemark: 1 }), todo("4", { isRemark: 2 })], observedAt);
  const page = await list();
  // Four are sent and three counted: 1 and 2 are pending, 3 is done, and the one with isRemark 2
  // appears nowhere.
  expect(page).toMatchObject({ total: 3, pendingCount: 2, completedCount: 1 });
  expect(page.applicationCounts).toMatchObject([{ providerType: "OSTREL_KELT", pcBaseUrl: site.origin }]);
  expect(page.items.map(({ title }) => title)).toEqual(["Request 3", "Request 2", "Request 1"]);
  expect(await list("ALL", "", "false", apiOf(addMember("VIEWER")))).toMatchObject({
    total: 0,
    pendingCount: 0,
  });
  // The application stays in the counts with nothing pending, although none of its to-dos are
  // listed.
  expect(await list("ALL", "", "true")).toMatchObject({
    total: 0,
    applicationCounts: [{ pendingCount: 0 }],
  });
  // The search ignores case: the titles say "Request 2".
  expect(await list("PENDING", "REQUEST 2")).toMatchObject({ total: 1 });

  // Newest first, so this is Request 2. The copy keeps the version from before the next
  // synchronisation, and the completion below relies on its being out of date.
  const [second] = (await list("PENDING")).items;
  await sync([todo("2", { sourceVersion: 2, isRemark: 1 })]);
  // A synchronisation that had read its page before the member acted.
  await sync([todo("2")], observedAt);
  // Request 2 stays done: the late page carries both an older observation time and a lower
  // sourceVersion.
  expect((await list("PENDING")).items.map(({ title }) => title)).toEqual(["Request 1"]);

  const [first] = (await list("PENDING")).items;
  const complete = (id = "", version = 0) => api.completeExternalTodoV1(id, `"${version}"`);
  // The synchronisation has changed Request 2 since this copy was read, so its tag no longer fits.
  await expect(complete(second?.id, second?.version)).rejects.toMatchObject({ code: "VERSION_CONFLICT" });
  expect(await complete(first?.id, first?.version)).toMatchObject({ isRemark: 1 });
  wait(1000);
  // The source still reports Request 1 as pending under the sourceVersion it had before the member
  // completed it. That must not reopen it, even though this observation is later than the
  // completion.
  await sync([todo("1")]);
  expect(await list("PENDING")).toMatchObject({ total: 0, pendingCount: 0, completedCount: 3 });
  // A higher sourceVersion is real news from the system, so the same to-do is pending again.
  await sync([todo("1", { sourceVersion: 2 })]);
  expect(await list("PENDING")).toMatchObject({ total: 1 });
});

test("what is due soonest can come first, in whatever time zone its system writes", async () => {
  const { sync, list, api } = await start();
  await sync([
    todo("1", { dueAt: "2026-05-10T00:30:00+08:00" }),
    todo("2", { dueAt: "2026-05-09T17:00:00Z" }),
    todo("3"),
    todo("4"),
    todo("5", { dueAt: "2026-05-09T00:00:00.000Z" }),
  ]);
  const { items } = await list("PENDING", "", "false", api, "due");
  // In UTC, 1 is due on 9 May at 16:30, before 2 at 17:00, though its written date is a day later;
  // comparing the texts would swap them. To-dos without a due time follow, newest first: 4, then
  // 3.
  expect(items.map(({ flowId }) => flowId)).toEqual(["5", "1", "2", "4", "3"]);
});

test("a shared login is sealed for its member, and only who has seen the last one replaces it", async () => {
  const { plane, site, api, apiOf, applicationId, addMember } = await start();
  const address = { origin: site.origin, apiOrigin: site.origin };
  const workflow = { ...address, cookieHeader: "TIRVEXID=secret", userId: "1", userName: "" };
  const session = JSON.stringify({ version: 2, workflow });
  // The generation has to be handed back when sharing. It tells the server which login the desktop
  // saw last.
  const { generation, application } = await api.getKeltDesktopContextV1(applicationId);
  expect(application).toMatchObject({ id: applicationId, pcBaseUrl: site.origin });
  await api.shareKeltSessionV1(applicationId, { generation, session });
  // The first share has moved the generation on, so repeating the call with the old one is refused
  // instead of overwriting the login.
  await expect(api.shareKeltSessionV1(applicationId, { generation, session })).rejects.toMatchObject({
    code: "OSTREL_KELT_WEB_SESSION_CHANGED",
  });
  // Looks at the raw rows, past the operations that open the session for its member: the cookie's
  // value must not be readable there.
  expect(JSON.stringify(plane.sql.all`SELECT * FROM kelt_sessions`)).not.toContain("secret");
  // Even an administrator gets the context without the session of another member.
  expect(await apiOf(addMember("ADMIN")).getKeltWebSessionV1(applicationId)).not.toHaveProperty("session");

  const stored = await api.getKeltWebSessionV1(applicationId);
  expect(stored.session).toBe(session);
  // Revoking also needs the current generation, the one read after the share.
  await api.revokeKeltSessionV1(applicationId, { generation: stored.generation });
  expect(await api.getKeltWebSessionV1(applicationId)).not.toHaveProperty("session");
});

test("a suggestion is written by the workspace's model, and without one nothing has failed", async () => {
  const { plane, scope, api, sync, list } = await start();
  await sync([todo("1")]);
  // The item is read anew for each request, while sourceVersion stays at 1, the version that was
  // synchronised above.
  const suggest = async (workflowContext: string) => {
    const [item] = (await list()).items;
    const request = { sourceVersion: 1, workflowContext, locale: "en-US" };
    return api.generateExternalTodoApprovalSuggestionV1(item?.id ?? "", request);
  };
  // With no model connected the request is refused, and the to-do stays at NONE rather than
  // showing a failed suggestion.
  await expect(suggest("{}")).rejects.toMatchObject({ code: "MODEL_REQUIRED" });
  expect((await list()).items).toMatchObject([{ aiSuggestionStatus: "NONE" }]);

  const answer = {
    decision: "APPROVE",
    keyFacts: ["3 days"],
    reasons: ["Within the rules"],
    missingInfo: [],
  };
  // Two answers for three successful requests: the pair sent at once shares the first, and the
  // request with the receipt takes the second.
  const model = await startModel([JSON.stringify(answer), JSON.stringify(answer)]);
  connectTestModel(plane, scope, {
    baseUrl: model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
    models: ["m"],
  });
  await expect(suggest(" ")).rejects.toMatchObject({ code: "UNIFIED_TODO_SUGGESTION_CONTEXT_MISSING" });
  // Two desktops that ask at once pay for one.
  const both = await Promise.all([suggest('"approve me"'), suggest('"approve me"')]);
  // One caller is told that the suggestion is being written while the other waits for it. Sorting
  // makes it irrelevant which is which.
  expect(both.map((each) => each.aiSuggestionStatus).toSorted()).toEqual(["GENERATING", "READY"]);
  expect(parseApprovalSuggestion((await list()).items[0]?.aiApprovalSuggestion)).toEqual(answer);
  // The context reaches the model encoded as a JSON string, with its own quotes escaped.
  expect(model.requests[0]?.messages[0]?.content).toContain(String.raw`"\"approve me\""`);
  // The model may keep quiet about what it hasn't seen.
  const { aiApprovalSuggestion: withReceipt } = await suggest('{"Receipt":{"attached":["taxi.png"]}}');
  // The model's answer lists nothing missing, so this entry about the attachments was added to it
  // afterwards.
  expect(parseApprovalSuggestion(withReceipt)?.missingInfo).toMatchObject([
    expect.stringContaining("attachments"),
  ]);

  // The suggestion was written for sourceVersion 1; once the to-do has changed at its source, it
  // is marked as out of date.
  await sync([todo("1", { sourceVersion: 2 })]);
  expect((await list()).items).toMatchObject([{ aiSuggestionStatus: "STALE" }]);
});

test("new to-dos arrive while the desktop is off, for as long as the login is good", async () => {
  const { plane, list, shareLogin, member } = await start();
  const desktop = await shareLogin("1002");
  // Nothing is synchronised through the API in this test: the two to-dos below come from this
  // fetch alone.
  await fetchNewTodos(plane);
  expect(await list()).toMatchObject({ pendingCount: 2, completedCount: 0 });
  await desktop.revoke(member);
  // Silences the expected message and records it, so that the exact arguments can be checked.
  const log = vi.spyOn(console, "error").mockReturnValue();
  await fetchNewTodos(plane);
  // One member, one message, and in it only the code of the failure.
  expect(log.mock.calls).toEqual([[expect.any(String), "OSTREL_KELT_AUTH_EXPIRED"]]);
  // The expired login has been deleted as well, not just reported.
  expect(plane.sql.all`SELECT * FROM kelt_sessions`).toEqual([]);
});
