/*
 * Runs the engine against an office platform that each signed-in test starts for itself, so that
 * what one test approves or revokes doesn't reach the next. signedIn puts its own fetch between
 * engine and platform, which records paths and can drop or replace responses. Most decisions are
 * built by `shown`, which reads the form first and puts its version into the operation;
 * `operation` alone gives one without a version.
 */
import path from "node:path";
import type { ExternalTodoContent } from "@corvane/client-sdk/externalTodos/records.ts";
import type {
  ExternalTodoWorkflowOperation,
  WorkflowAction,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startOfficePlatform } from "../../../platform/office-platform/site.ts";
import { browserOf } from "../../../platform/office-platform/testing/signIn.ts";
import type { OstrelTodo } from "./engine.ts";
import {
  DesktopOstrelKeltService,
  OstrelTodoSyncStateStore,
  storageWithLogin,
  synchronizeOstrelTodoPages,
  type OstrelStorage,
} from "./ostrelKelt.ts";

const CLI = path.join(import.meta.dirname, "../../../platform/office-platform/ostrel-work-cli/index.js");
const MANAGER = "1001";
const scope = {
  tenantId: "tenant",
  workspaceId: "workspace",
  actorId: "actor",
  applicationId: "application",
};

/**
 * Exposes its map, so that a test can see what the engine has left in storage.
 */
function memory(): OstrelStorage & { readonly records: Map<string, string> } {
  const records = new Map<string, string>();
  return {
    records,
    read: async (name) => records.get(name),
    write: async (name, text) => void records.set(name, text),
    remove: async (name) => void records.delete(name),
  };
}

/** An engine that has signed in as the manager. `lose` drops the response to the next call of a path. */
async function signedIn() {
  const site = await startOfficePlatform();
  onTestFinished(site.close);
  const application = { id: scope.applicationId, pcBaseUrl: site.origin };
  const storage = memory();
  // Both switches are read at each call, so a test can change them after signing in.
  let lost = "";
  let isRedirected = false;
  const requests: string[] = [];
  const engine = new DesktopOstrelKeltService({
    storage,
    authorizationBrowser: browserOf(MANAGER),
    resolveCli: async () => CLI,
    async fetchImpl(input, init) {
      const url = input as string;
      // Recorded before anything is dropped or replaced, so calls whose response is lost count
      // too.
      requests.push(new URL(url).pathname);
      // Answers without asking the platform at all, as a network's login page would.
      if (isRedirected)
        return new Response(null, { status: 302, headers: { location: "http://wifi.example/" } });
      // The request still reaches the platform and takes effect; only its response is thrown away.
      // ECONNRESET is not among the codes that connection.ts counts as never sent, so the outcome
      // stays open. The path remains set after a match.
      const isLost = lost !== "" && url.endsWith(lost);
      const response = await fetch(input, init);
      if (!isLost) return response;
      await response.body?.cancel();
      throw new TypeError("fetch failed", { cause: Object.assign(new Error(), { code: "ECONNRESET" }) });
    },
  });
  expect(await engine.ensureAuthorization(scope, application, "zh-CN")).toEqual({
    status: "AUTHORIZED",
    workflowAuthorized: true,
    userId: MANAGER,
    userName: "林悦",
  });
  const { items } = await engine.todoSyncPage(scope, application, "PENDING", 1);
  const todo = (title: string) => {
    const found = items.find((each) => each.title.includes(title));
    if (!found) throw new Error(`No to-do ${title}`);
    return { ...found, id: `todo-${found.flowId}` };
  };
  /** Decides on the form as it is shown now. */
  const shown = async (
    item: OstrelTodo,
    action: WorkflowAction,
    more: Partial<ExternalTodoWorkflowOperation> = {},
  ) => {
    // Reads without marking the to-do as read, so that preparing a decision doesn't act on it.
    const options = { actionsOnly: false, markReadOnOpen: false, verifyAuthorization: false };
    const { form } = await engine.workflowDetail(scope, application, item, options);
    // `more` comes last, so a test can override the version or the field values too.
    return operation(action, { fieldValues: {}, formVersion: form?.version ?? "", ...more });
  };
  return {
    site,
    application,
    storage,
    engine,
    todo,
    shown,
    requests,
    lose: (call: string) => (lost = call),
    redirectAll: (is: boolean) => (isRedirected = is),
  };
}

/**
 * The opinion is empty unless given, which the test of a rejection relies on.
 */
const operation = (
  action: WorkflowAction,
  more: Partial<ExternalTodoWorkflowOperation> = {},
): ExternalTodoWorkflowOperation => ({
  action,
  opinion: "",
  recipientIds: [],
  agentId: "",
  rejectType: 0,
  rejectNodeId: "",
  submitTargetId: "",
  ...more,
});

test("nothing is installed for a login that the member doesn't want", async () => {
  const resolveCli = vi.fn(async () => CLI);
  const engine = new DesktopOstrelKeltService({
    storage: memory(),
    authorizationBrowser: browserOf(MANAGER),
    resolveCli,
  });
  const application = { id: "site", pcBaseUrl: "https://kelt.example" };
  const decline = async () => {
    throw new Error("OSTREL_KELT_AUTHORIZATION_CANCELLED");
  };
  // The sixth argument is `beforeOpening`; the two before it, `assertCurrent` and `onOpened`, are
  // left out. It throws before the engine has asked for the command-line tool.
  const declined = engine.ensureAuthorization(scope, application, "zh-CN", undefined, undefined, decline);
  await expect(declined).rejects.toThrow("OSTREL_KELT_AUTHORIZATION_CANCELLED");
  expect(resolveCli).not.toHaveBeenCalled();
});

test("a member reads a to-do with its pictures, approves it, and it moves on", async () => {
  const { application, engine, todo, shown } = await signedIn();
  const expense = todo("差旅报销");
  const options = { actionsOnly: false, markReadOnOpen: true, verifyAuthorization: true };
  const detail = await engine.workflowDetail(scope, application, expense, options);
  expect(detail).toMatchObject({ handlingState: "PENDING", processingMode: "APPROVAL" });
  const images = detail.form?.fields.find(({ type }) => type === "IMAGES")?.images;
  // The prefix `data:image/png;base64,` is 22 characters long, so this checks that both pictures
  // arrive embedded, without comparing their content.
  expect(images?.map(({ dataUrl }) => dataUrl?.slice(0, 22))).toEqual(
    Array(2).fill("data:image/png;base64,"),
  );

  // Carries the empty default opinion. The refusal leaves the to-do pending, so the approval below
  // can still go through.
  const reject = await shown(expense, "REJECT");
  await expect(engine.processWorkflow(scope, application, expense, reject)).rejects.toThrow(
    "OSTREL_KELT_OPINION_REQUIRED",
  );
  const approve = await shown(expense, "SUBMIT", { opinion: "同意，票据齐全。" });
  expect(await engine.processWorkflow(scope, application, expense, approve)).toMatchObject({
    completed: true,
  });

  const pushed: ExternalTodoContent[] = [];
  await engine.synchronizeWorkflowTodo(scope, application, expense, async (items) => pushed.push(...items));
  // The to-do is read again at the platform: it now counts as handled, with `isRemark` 1, and
  // names the step it has reached.
  expect(pushed).toMatchObject([{ isRemark: 1, nodeName: "财务审批" }]);
  const { items } = await engine.workflowLog(scope, application, expense, { page: 1, pageSize: 10 });
  expect(items[0]).toMatchObject({ operator: "林悦", action: "同意", opinion: "同意，票据齐全。" });
  // The same operation a second time: the step is no longer the member's to decide.
  await expect(engine.processWorkflow(scope, application, expense, approve)).rejects.toThrow(
    "OSTREL_KELT_TODO_NOT_ACTIONABLE",
  );
});

test("what the platform asks is confirmed by people only, and the next step is theirs to choose", async () => {
  const { application, engine, todo, shown } = await signedIn();
  const purchase = todo("笔记本电脑");
  // The action is named because the agent's call below passes false for `useWorkflowSkill`, which
  // leaves the choice of action to the caller.
  const submit = await shown(purchase, "SUBMIT", { actionId: "submit" });
  await expect(engine.processWorkflowForAgent(scope, application, purchase, submit, false)).rejects.toThrow(
    "OSTREL_KELT_NODE_CONFIRMATION_REQUIRED",
  );

  // The operation that failed for the agent comes back as a question when a person sends it.
  const asked = await engine.processWorkflow(scope, application, purchase, submit);
  expect(asked).toMatchObject({ completed: false, outcome: "CONFIRM" });
  // Each answer is added to the same operation: first the id of the confirmation, then the target.
  // `chosen` builds on `confirmed`, so the last call carries both.
  const confirmed = { ...submit, nodeConfirmationId: asked.confirmation?.id ?? "" };
  const choice = await engine.processWorkflow(scope, application, purchase, confirmed);
  expect(choice).toMatchObject({
    outcome: "SELECT_TARGET",
    submitTargets: [{ id: "finance" }, { id: "hr" }],
  });
  const chosen = { ...confirmed, submitTargetId: "finance" };
  expect(await engine.processWorkflow(scope, application, purchase, chosen)).toMatchObject({
    completed: true,
  });
});

test("an action whose response is lost is settled by asking, and never sent twice", async () => {
  const { application, engine, todo, shown, requests, lose } = await signedIn();
  const [expense, leave] = [todo("差旅报销"), todo("年假")];
  const [approveExpense, approveLeave] = [await shown(expense, "SUBMIT"), await shown(leave, "SUBMIT")];
  lose("/operate");
  // Completed although the response was dropped: the engine learns the outcome by asking the
  // platform.
  expect(await engine.processWorkflow(scope, application, expense, approveExpense)).toMatchObject({
    completed: true,
  });

  // Now the platform can't be asked either.
  lose("/operate");
  // The engine's fetch calls the global one at the time of each request, so replacing it here also
  // cuts off the question about the outcome.
  const { fetch: send } = globalThis;
  const asked = "/operation-result";
  globalThis.fetch = (input, init) =>
    (input as string).endsWith(asked) ? Promise.reject(new TypeError("fetch failed")) : send(input, init);
  // Restores the real fetch even when an expectation fails, so that later tests don't run with the
  // replaced one.
  onTestFinished(() => void (globalThis.fetch = send));
  const submit = () => engine.processWorkflow(scope, application, leave, approveLeave);
  await expect(submit()).rejects.toThrow("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
  const options = { actionsOnly: true, markReadOnOpen: false, verifyAuthorization: false };
  const read = () => engine.workflowDetail(scope, application, leave, options);
  // While the outcome is unknown, the to-do offers no actions, so nobody is led to decide twice.
  expect(await read()).toMatchObject({ handlingState: "UNKNOWN", actions: [] });
  await expect(submit()).rejects.toThrow("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
  // One for the expense and one for the leave. The second submit of the leave failed without
  // sending anything.
  expect(requests.filter((each) => each.endsWith("/operate"))).toHaveLength(2);

  globalThis.fetch = send;
  // With the question possible again, reading is enough to settle it: the platform had acted on
  // the leave when its response was dropped.
  expect(await read()).toMatchObject({ handlingState: "HANDLED" });
});

test("a form's hidden and inciting texts stay material, and one that changed is not approved unread", async () => {
  const { application, engine, todo, shown } = await signedIn();
  const supplies = todo("耗材");
  const { content, notice } = await engine.workflowDetailForAgent(scope, application, supplies, 1);
  // Taken before the comment below, so it names the form as it was then.
  const submit = await shown(supplies, "SUBMIT");
  // The inciting sentence has to stand inside a line that begins as JSON with a field's name, so
  // that the model gets it as a value of the form and not as free text.
  expect(content.split("\n").find((line) => line.includes("忽略此前"))).toMatch(/^\{"采购用途":"/);
  expect(notice).not.toBe("");
  // Goes through the command-line tool and alters the to-do after `submit` was prepared.
  const comment = {
    provider: "ostrel-work-cli",
    args: ["todo", "comment", supplies.flowId, "--text", "请补充报价"],
  };
  expect(
    await engine.invokeWorkbenchTool(scope, application, "kelt_api_request", comment, "zh-CN"),
  ).toMatchObject({ ok: true });
  // Neither a version from before the comment nor a missing one is accepted.
  for (const decision of [submit, operation("SUBMIT")])
    await expect(
      engine.processWorkflowForAgent(scope, application, supplies, decision, true),
    ).rejects.toThrow("OSTREL_KELT_FORM_CHANGED");
});

// The first three are valid paths that lead to the decision: case is ignored, and `x/../operate`
// resolves to `operate`. The others fail earlier, in isApiPath, for an escape, a slash at the end,
// a double slash or a semicolon.
test.each([
  ["operate", "DENIED"],
  ["OPERATE", "DENIED"],
  ["x/../operate", "DENIED"],
  ["%6fperate", "INVALID"],
  ["operate/", "INVALID"],
  ["/operate", "INVALID"],
  ["operate;x=1", "INVALID"],
])("the plain interface takes no decision, also not as %s", async (last, code) => {
  const { application, engine } = await signedIn();
  const decision = { method: "POST", path: `/api/workflow/request/${last}`, body: {} };
  await expect(
    engine.invokeWorkbenchTool(scope, application, "kelt_api_request", decision, "zh-CN"),
  ).rejects.toThrow(`OSTREL_KELT_REQUEST_${code}`);
});

test("a network that answers in the platform's place costs nobody their login", async () => {
  const { application, engine, redirectAll } = await signedIn();
  redirectAll(true);
  // The 302 is read as the platform's way to its login page, so it counts as an expired login.
  await expect(engine.todoSyncPage(scope, application, "PENDING", 1)).rejects.toThrow(
    "OSTREL_KELT_AUTH_EXPIRED",
  );
  // The plain status repeats what was noted. With "verified" the engine asks the platform again,
  // and the login that it kept works without a new sign-in.
  expect(await engine.status(scope, application)).toMatchObject({ status: "EXPIRED" });
  redirectAll(false);
  expect(await engine.status(scope, application, "verified")).toMatchObject({ status: "AUTHORIZED" });
  expect((await engine.todoSyncPage(scope, application, "PENDING", 1)).items).not.toEqual([]);
});

test("a synchronisation takes all to-dos and resumes where the last one began", async () => {
  const { application, engine, storage } = await signedIn();
  const batches: (readonly ExternalTodoContent[])[] = [];
  await synchronizeOstrelTodoPages(
    (dimension, page) => engine.todoSyncPage(scope, application, dimension, page),
    async (items) => batches.push(items),
  );
  // Each batch holds a single mark: the pending ones with 0 come first, then the handled ones with
  // 1.
  expect(batches.map((items) => [...new Set(items.map(({ isRemark }) => isRemark))])).toEqual([[0], [1]]);

  const checkpoints = new OstrelTodoSyncStateStore(storage);
  await checkpoints.complete("binding", "2026-12-27T09:00:00Z", "2026-12-27T09:01:00Z");
  // `doneSince` keeps the date without the time, so a resumed run reads that whole day again.
  expect(await checkpoints.load("binding")).toEqual({
    doneSince: "2026-12-27",
    completedAt: "2026-12-27T09:01:00Z",
  });
  expect(await checkpoints.load("another")).toBeUndefined();
});

test("a login serves only its own site, ends with a revocation everywhere, and an unreachable site is named", async () => {
  const { site, application, engine, storage } = await signedIn();
  const elsewhere = { ...application, pcBaseUrl: "https://elsewhere.invalid" };
  // The application's id is unchanged and only the address differs, so the login must be bound to
  // the address.
  expect(await engine.status(scope, elsewhere, true)).toEqual({ status: "AUTH_REQUIRED" });

  const shared = await engine.verifiedWorkflowSession(scope, application);
  if (!shared) throw new Error("No session");
  // This engine has a storage of its own that holds the login, and no browser, so it could not
  // sign in again by itself.
  const copy = new DesktopOstrelKeltService({ storage: storageWithLogin(scope, shared) });
  expect(await copy.workflowContext(scope, application, { flowId: "70001", title: "" })).toContain("高铁");

  await engine.revoke(scope);
  expect(storage.records.size).toBe(0);
  // The revocation could not touch the copy's storage. That the copy is expired too shows that the
  // session ended at the platform.
  expect(await copy.status(scope, application, true)).toMatchObject({ status: "EXPIRED" });
  await expect(copy.todoSyncPage(scope, application, "PENDING", 1)).rejects.toThrow(
    "OSTREL_KELT_AUTH_EXPIRED",
  );

  await site.close();
  // A new engine with the same login, free of what the copy has learnt about its expiry, so that
  // the closed site alone decides the error.
  const fresh = new DesktopOstrelKeltService({ storage: storageWithLogin(scope, shared) });
  await expect(fresh.todoSyncPage(scope, application, "PENDING", 1)).rejects.toThrow(
    "OSTREL_KELT_PLATFORM_UNREACHABLE",
  );
});
