/*
 * Checks the to-do page, its settings and the helpers behind them against fake bridges. Most tests
 * open the page through `open` with just the bridge calls they need, act as a person would, and
 * then compare what is shown with what was sent. Failures are imitated by throwing the error codes
 * that the page tells apart. Where a test changes the result of a fake halfway, it does so before
 * the click that leads to the next reading.
 */
import type { UnifiedTodoApplication } from "@corvane/client-sdk/externalTodos/centre.ts";
import type { ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import { act } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { decide, screen, show, type, user, waitFor, within } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { seeEverything } from "../testing/view.ts";
import {
  beginOstrelAuthorization,
  consumeOstrelCliInstallationOrigin,
  subscribeOstrelCliInstallationTasks,
  useOstrelCliInstallationTasks,
} from "./cliInstallations.ts";
import { DesktopExternalTodosPage, todoIdOf } from "./DesktopExternalTodosPage.tsx";
import { selectAutomaticExternalTodoSuggestions } from "./suggestions.ts";
import { UnifiedTodoSettingsSection } from "./UnifiedTodoSettingsSection.tsx";

const todoId = "019b0000-0000-4000-8000-000000000001";

/**
 * A pending to-do that already has its suggestion, so the page asks for none unless a test
 * overrides the status.
 */
const todo = (id: string, fields: Partial<ExternalTodo> = {}) =>
  ({
    id,
    applicationId: "kelt",
    providerType: "OSTREL_KELT",
    systemName: "Kelt",
    title: `To-do ${id}`,
    flowId: id,
    workflowTypeId: "31",
    isRemark: 0,
    receivedAt: "2026-12-01T08:00:00Z",
    sourceVersion: 1,
    version: 1,
    aiSuggestionStatus: "READY",
    ...fields,
  }) as ExternalTodo;

const summary = (applicationId: string) => ({
  applicationId,
  systemName: applicationId.toUpperCase(),
  providerType: "OSTREL_KELT",
  pendingCount: 1,
  completedCount: 0,
});

/**
 * Two systems are counted, but only one has a login. The counts follow the items unless `fields`
 * replaces them.
 */
const listing = (items: readonly ExternalTodo[], fields = {}) => ({
  items,
  total: items.length,
  page: 1,
  pageSize: 10,
  pendingCount: items.length,
  completedCount: 0,
  applicationCounts: [summary("kelt"), summary("crm")],
  authorizations: [{ applicationId: "kelt", systemName: "Kelt", status: "AUTHORIZED" }],
  ...fields,
});

/**
 * Approving may go without a comment, while sending back requires one. Several tests below depend
 * on that difference.
 */
const detail = {
  flowId: "1",
  title: "Trip",
  workflowAuthorizationRequired: false,
  handlingState: "PENDING",
  actionPermissionSource: "PLATFORM",
  processingMode: "APPROVAL",
  actions: [
    { id: "1", action: "SUBMIT", kind: "SUBMIT", name: "Approve", feedback: "OPTIONAL" },
    { id: "2", action: "REJECT", kind: "REJECT", name: "Send back", feedback: "REQUIRED" },
  ],
  form: { version: "1", fields: [], tables: [] },
};

async function open(route: string, productSettings: object) {
  seeEverything();
  const { bridge } = fakeBridge({
    realtime: { subscribe: () => undefined, unsubscribe: () => undefined },
    productSettings,
  } as never);
  const { at } = fakeShell();
  await show(at(route, <DesktopExternalTodosPage />), { bridge, toasts: true });
}

test("the first system is chosen before anything is shown, and a search waits for a pause", async () => {
  const listExternalTodos = vi.fn<(workspace: string, query: object) => unknown>(() => listing([todo("a")]));
  await open("/external-todos", { listExternalTodos });
  await screen.findByRole("link", { name: "To-do a" });
  // The page doesn't know any system at first, so it asks with an empty id. The answer names
  // "kelt" first, and the second query asks for that one.
  expect(listExternalTodos.mock.calls.map(([, query]) => query)).toMatchObject([
    { applicationId: "", status: "PENDING", page: 1, pageSize: 10, forceAuthorizationCheck: false },
    { applicationId: "kelt" },
  ]);
  await user.type(screen.getByRole("searchbox"), "abc");
  await waitFor(() => expect(listExternalTodos.mock.lastCall?.[1]).toMatchObject({ query: "abc", page: 1 }));
  // Two queries from the opening and one for "abc". A query for each letter would have made five.
  expect(listExternalTodos).toHaveBeenCalledTimes(3);
});

test("a system that is down is named, and an empty list never stands for a failure", async () => {
  const unreachable = {
    applicationId: "kelt",
    systemName: "Kelt",
    status: "AUTHORIZED",
    isUnreachable: true,
  };
  // Once the single rejection is used up, the list arrives, but empty and with its system marked
  // as unreachable. Neither state may be shown as "nothing to do".
  const listExternalTodos = vi.fn<() => unknown>(() => listing([], { authorizations: [unreachable] }));
  listExternalTodos.mockRejectedValueOnce(new Error("BROKEN"));
  await open("/external-todos", { listExternalTodos });
  await user.click(await screen.findByRole("button", { name: "Try again" }));
  await screen.findByText("Kelt can't be reached now");
  expect(screen.queryByText("Nothing waits for you here")).toBeNull();
});

test("the list of a system that is down names it, and says nothing else of the missing suggestions", async () => {
  // Stays true once the list has been asked for with a forced check. The failed suggestion has to
  // cause that check, since the system looks healthy before it.
  let isKnown = false;
  const kelt = { applicationId: "kelt", systemName: "Kelt", status: "AUTHORIZED" };
  const generateExternalTodoApprovalSuggestion = vi.fn<() => unknown>(() => {
    throw new Error("OSTREL_KELT_PLATFORM_UNREACHABLE");
  });
  await open("/external-todos", {
    listExternalTodos: (_workspace: string, query: { readonly forceAuthorizationCheck: boolean }) => {
      isKnown ||= query.forceAuthorizationCheck;
      return listing([todo("a", { aiSuggestionStatus: "NONE" })], {
        authorizations: [{ ...kelt, isUnreachable: isKnown }],
      });
    },
    generateExternalTodoApprovalSuggestion,
  });
  await screen.findByText("Kelt can't be reached now");
  expect(screen.queryByText("That didn't work. Try again later")).toBeNull();
  // The to-do still has no suggestion after the reload, yet it isn't tried a second time.
  expect(generateExternalTodoApprovalSuggestion).toHaveBeenCalledOnce();
});

test("without a model the list says so once, and asks no further", async () => {
  const generateExternalTodoApprovalSuggestion = vi.fn<() => unknown>(() => {
    throw new Error("MODEL_REQUIRED");
  });
  const todos = ["a", "b", "c", "d"].map((id) => todo(id, { aiSuggestionStatus: "NONE" }));
  await open("/external-todos", {
    listExternalTodos: () => listing(todos),
    generateExternalTodoApprovalSuggestion,
  });
  await screen.findByText("There are no suggestions, because no model is connected.");
  // Four to-dos lack a suggestion, but only two are asked for. The missing model would fail the
  // other two in the same way.
  expect(generateExternalTodoApprovalSuggestion).toHaveBeenCalledTimes(2);
});

test("signing out says when the server may keep a login, and tries that again", async () => {
  const isIn = { applicationId: "kelt", systemName: "Kelt", status: "AUTHORIZED", userName: "Lin" };
  const listExternalTodos = vi.fn<() => unknown>(() => listing([todo("a")], { authorizations: [isIn] }));
  const revokeExternalTodoAuthorization = vi.fn<() => unknown>();
  // Only the first attempt fails; the second returns normally.
  revokeExternalTodoAuthorization.mockRejectedValueOnce(new Error("OSTREL_KELT_WEB_SESSION_SYNC_FAILED"));
  await open("/external-todos", { listExternalTodos, revokeExternalTodoAuthorization });
  await user.click(await screen.findByRole("button", { name: /More actions|CRM|Customers/ }));
  await user.click(await screen.findByRole("menuitem", { name: "Sign Lin out of Kelt" }));
  // Set before the confirmation, because the page reads the list again even when signing out
  // fails. The login here is gone by then, whatever the server has kept.
  listExternalTodos.mockReturnValue(listing([], { authorizations: [{ ...isIn, status: "AUTH_REQUIRED" }] }));
  await user.click(await screen.findByRole("button", { name: "Sign out" }));
  // Both messages have to stand together: the warning about the server and the list that already
  // asks for a new login.
  await screen.findByText(/the server may still have your login/);
  await screen.findByText("Sign in to Kelt to see your to-dos");
  await user.click(screen.getByRole("button", { name: "Try again" }));
  await screen.findByText("Signed out of Kelt");
  expect(revokeExternalTodoAuthorization).toHaveBeenCalledTimes(2);
});

test("an operation whose response is lost is neither done nor offered again, only looked up", async () => {
  // The error says that the result is unknown, not that the operation failed. Sending it again
  // could carry it out twice.
  const processExternalTodo = vi.fn<(...values: unknown[]) => unknown>(() => {
    throw new Error("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
  });
  const loadDetail = vi.fn<() => unknown>(() => detail);
  await open(`/external-todos/${todoId}`, {
    listExternalTodos: () => listing([todo(todoId)]),
    getExternalTodo: () => todo(todoId),
    getExternalTodoWorkflowDetail: loadDetail,
    processExternalTodo,
    listExternalTodoRejectTargets: () => [{ id: "n1", name: "Manager" }],
  });
  await user.click(await screen.findByRole("button", { name: "Send back" }));
  // A first click without a comment only asks for one, as the feedback of this action is required.
  await screen.findByText("Write a comment first");
  await user.type(screen.getByLabelText("Comment"), "No receipt");
  await user.click(screen.getByRole("button", { name: "Send back" }));
  await user.click(await screen.findByRole("radio", { name: "To “Manager”" }));
  // The reading that follows the lost response finds a to-do in an unknown state and without
  // actions, which takes the button away.
  loadDetail.mockReturnValue({ ...detail, handlingState: "UNKNOWN", actions: [] });
  await decide("Send back");
  await screen.findByText("It isn't known whether Kelt has received it");
  expect(processExternalTodo.mock.calls).toMatchObject([
    [
      expect.anything(),
      todoId,
      { action: "REJECT", opinion: "No receipt", rejectType: 2, rejectNodeId: "n1" },
    ],
  ]);
  expect(screen.queryByRole("button", { name: "Send back" })).toBeNull();
  // The first check still finds the unknown state. Only the second one finds the to-do pending,
  // and the button returns.
  await user.click(screen.getByRole("button", { name: "Check again" }));
  loadDetail.mockReturnValue(detail);
  await user.click(screen.getByRole("button", { name: "Check again" }));
  await screen.findByRole("button", { name: "Send back" });
  // Neither check has sent anything, so the one call is still the original.
  expect(processExternalTodo).toHaveBeenCalledOnce();
});

test("what is written about a to-do stays when the list of its system arrives", async () => {
  // Held back by hand, so the to-do is open and partly filled in before the list exists.
  const list = Promise.withResolvers<unknown>();
  await open(`/external-todos/${todoId}`, {
    listExternalTodos: () => list.promise,
    getExternalTodo: () => todo(todoId),
    getExternalTodoWorkflowDetail: () => detail,
    listExternalTodoRejectTargets: () => [{ id: "n1", name: "Manager" }],
  });
  await user.type(await screen.findByLabelText("Comment"), "No receipt");
  await user.click(screen.getByRole("button", { name: "Send back" }));
  const chosen = await screen.findByRole("radio", { name: "To “Manager”" });
  await user.click(chosen);
  // `act` lets React finish the updates that the list causes before anything is checked.
  await act(async () => list.resolve(listing([todo(todoId)])));
  // The name of the tab is the upper-case one from `summary`, which proves that the list has
  // arrived.
  await screen.findByRole("tab", { name: "KELT" });
  // Looks at the very element that was clicked. A drawer that was built anew would show a similar
  // one, but this one would no longer be in the document, and the choice would be lost.
  expect(chosen.isConnected).toBe(true);
});

test("who decides on a to-do that was finished elsewhere hears that, and nothing is sent", async () => {
  const processExternalTodo = vi.fn<() => unknown>();
  const getExternalTodo = vi.fn<() => unknown>(() => todo(todoId));
  await open(`/external-todos/${todoId}`, {
    listExternalTodos: () => listing([todo(todoId), todo("b")]),
    getExternalTodo,
    getExternalTodoWorkflowDetail: () => detail,
    processExternalTodo,
  });
  await screen.findByRole("button", { name: "Approve" });
  // Changed only after the page has shown the to-do as open, so the page can learn of it only by
  // reading again before it sends.
  getExternalTodo.mockReturnValue(todo(todoId, { isRemark: 1 }));
  await decide("Approve");
  await screen.findByText("This has already been handled");
  expect(processExternalTodo).not.toHaveBeenCalled();
  // `getByRole` throws when there is no such button, so this line is a check as well: the reader
  // can go on to the other to-do.
  screen.getByRole("button", { name: "Next" });
});

test("clicks that go on at one place approve no to-do that has not been read", async () => {
  const processExternalTodo = vi.fn<(...values: unknown[]) => unknown>(() => ({
    completed: true,
    outcome: "COMPLETED",
    submitTargets: [],
  }));
  const todos = [todo(todoId), todo("b")];
  await open(`/external-todos/${todoId}`, {
    listExternalTodos: () => listing(todos),
    // Finds the to-do by looking for its id among the arguments, wherever it stands. Otherwise the
    // first one is returned.
    getExternalTodo: (...values: unknown[]) => todos.find(({ id }) => values.includes(id)) ?? todos[0],
    getExternalTodoWorkflowDetail: () => detail,
    processExternalTodo,
  });
  await decide("Approve");
  await user.click(await screen.findByRole("button", { name: "Next" }));
  // A plain click as soon as the next to-do appears. It stands for the rest of a quick series at
  // the same spot and must not send anything, so the count stays at 1.
  await user.click(await screen.findByRole("button", { name: "Approve" }));
  expect(processExternalTodo).toHaveBeenCalledTimes(1);
  // A deliberate decision on the same to-do does go through, so the protection delays an approval
  // but doesn't block it.
  await decide("Approve");
  expect(processExternalTodo).toHaveBeenCalledTimes(2);
});

test("what the platform asks is answered before the same operation is sent once more", async () => {
  // Each call takes the next answer: first a question, then a choice of target, and at last
  // completion.
  const answers = [
    { completed: false, outcome: "CONFIRM", submitTargets: [], confirmation: { id: "q", text: "Sure?" } },
    { completed: false, outcome: "SELECT_TARGET", submitTargets: [{ id: "t", name: "Finance" }] },
    { completed: true, outcome: "COMPLETED", submitTargets: [] },
  ];
  const processExternalTodo = vi.fn<(...values: unknown[]) => unknown>(() => answers.shift());
  await open(`/external-todos/${todoId}`, {
    listExternalTodos: () => listing([todo(todoId)]),
    getExternalTodo: () => todo(todoId),
    getExternalTodoWorkflowDetail: () => detail,
    processExternalTodo,
  });
  await decide("Approve");
  await screen.findByText("Sure?");
  await decide("Approve");
  await user.click(await screen.findByRole("radio", { name: "Finance" }));
  await decide("Approve");
  await screen.findByText("Sent: Approve");
  // The third argument is the operation. What has been answered is kept: the third call still
  // carries the confirmation "q" from the second and adds the target "t". Without that, the
  // platform would have to ask again.
  expect(processExternalTodo.mock.calls.map((values) => values[2])).toMatchObject([
    { submitTargetId: "" },
    { nodeConfirmationId: "q", submitTargetId: "" },
    { nodeConfirmationId: "q", submitTargetId: "t" },
  ]);
});

test("a form that changes while it is open is approved only after another look", async () => {
  const processExternalTodo = vi.fn<(...values: unknown[]) => unknown>(() => {
    throw new Error("OSTREL_KELT_FORM_CHANGED");
  });
  // The same form with another version and amount, so a change can be seen both on the page and in
  // what is sent.
  const amountOf = (version: string, value: string) => ({
    ...detail,
    form: { version, fields: [{ key: "field:amount", label: "Amount", value, type: "NUMBER" }], tables: [] },
  });
  const loadDetail = vi.fn<() => unknown>(() => amountOf("1", "1,486.00"));
  const getExternalTodo = vi.fn<() => unknown>(() => todo(todoId));
  await open(`/external-todos/${todoId}`, {
    listExternalTodos: () => listing([todo(todoId)]),
    getExternalTodo,
    getExternalTodoWorkflowDetail: loadDetail,
    processExternalTodo,
  });
  await screen.findByText("1,486.00");
  // The drawer follows the change by itself.
  loadDetail.mockReturnValue(amountOf("2", "1,486,000.00"));
  // The to-do gets a new source version along with the new form, and the refresh brings both to
  // the page.
  getExternalTodo.mockReturnValue(todo(todoId, { sourceVersion: 2 }));
  await user.click(screen.getByRole("button", { name: "Refresh" }));
  await screen.findByText("1,486,000.00");
  // What has just changed has not been read.
  await user.click(await screen.findByRole("button", { name: "Approve" }));
  // The amount has grown a thousandfold, from 1,486.00 to 1,486,000.00, while the button stayed
  // where it was. A click at that moment must not count.
  expect(processExternalTodo).not.toHaveBeenCalled();
  const approve = () => decide("Approve");
  // Watched only from here on, so what is recorded belongs to the approval and not to the opening
  // of the page.
  const scrollIntoView = vi.spyOn(Element.prototype, "scrollIntoView");
  await approve();
  await screen.findByText("The form has just changed. Have a look and send it again.");
  // What has changed may stand above what was in view.
  expect(scrollIntoView.mock.contexts).toContain(screen.getByRole("article"));
  // The attempt still names version 1 although the new amount is on the screen. The refusal and
  // its notice come before version 2 may be approved.
  expect(processExternalTodo.mock.lastCall?.[2]).toMatchObject({ fieldValues: {}, formVersion: "1" });
  // Tries again until an approval with version 2 has been sent, since one that comes too soon
  // after the change has no effect.
  await waitFor(async () => {
    await approve();
    expect(processExternalTodo.mock.lastCall?.[2]).toMatchObject({ formVersion: "2" });
  });
});

// Calls the selection directly, without a page. The set `attempted` is shared by all calls, and it
// is what makes the later results differ from the first.
test("suggestions are asked for the five newest only, once in a language", () => {
  const todos = Array.from({ length: 7 }, (_, at) => todo(String(at), { aiSuggestionStatus: "NONE" }));
  const attempted = new Set<string>();
  const select = (items: readonly ExternalTodo[], locale: "zh-CN" | "en-US") =>
    selectAutomaticExternalTodoSuggestions(items, locale, attempted).map(({ id }) => id);
  const first = ["0", "1", "2", "3", "4"];
  // The finished to-do is skipped and takes none of the five places, so "0" to "4" are chosen.
  expect(select([todo("done", { isRemark: 1 }), ...todos], "zh-CN")).toEqual(first);
  // Empty, not "5" and "6": the limit falls on the newest to-dos first, and what was tried is left
  // out afterwards. Otherwise each call would move further down the list.
  expect(select(todos, "zh-CN")).toEqual([]);
  // What was tried is remembered for each language, so the same five are asked for again in
  // English.
  expect(select(todos, "en-US")).toEqual(first);
  // "0" was tried in this language already, but its suggestion is stale and the to-do has a newer
  // source version, so it may be asked for once more.
  expect(select([todo("0", { aiSuggestionStatus: "STALE", sourceVersion: 2 })], "zh-CN")).toEqual(["0"]);
});

// A query after the id is ignored. Too short an id gives no to-do, and neither does a valid one
// with a further character behind it.
test.each([
  [`/external-todos/${todoId}?from=inbox`, todoId],
  ["/external-todos/abc", undefined],
  [`/external-todos/${todoId}x`, undefined],
])("the to-do of %s", (route, id) => expect(todoIdOf(route)).toBe(id));

test("an installation that a sign-in has begun is announced once, from where it was asked for", async () => {
  let report: (progress: never) => void = () => undefined;
  const stop = subscribeOstrelCliInstallationTasks(
    (listener) => {
      // Keeps the listener, so the test can report progress itself at the moment it needs.
      report = listener as typeof report;
      return () => undefined;
    },
    "ann",
    "w1",
  );
  // Stays open on purpose: a request is remembered only while its call runs, and the progress
  // below has to find it.
  const answer = Promise.withResolvers<never>();
  const settings = { beginExternalTodoAuthorization: vi.fn<() => Promise<never>>(() => answer.promise) };
  const openHome = vi.fn<() => void>();
  const begin = (x: number) =>
    beginOstrelAuthorization(settings, "ann", "w1", "kelt", "en-US", { x, y: 0 }, openHome);
  void begin(1);
  // The second click has another origin, so the result shows which of the two was kept.
  void begin(2);
  const Tasks = () => useOstrelCliInstallationTasks("ann", "w1").map(({ origin }) => `at ${origin.x};`);
  await show(<Tasks />);
  const progress = {
    id: "p",
    actorId: "ann",
    workspaceId: "w1",
    applicationId: "kelt",
    status: "installing",
  };
  // Belongs to another workspace and is ignored. The two reports after it are the same
  // installation and give a single task.
  report({ ...progress, workspaceId: "w2" } as never);
  report(progress as never);
  report(progress as never);
  // The origin is that of the first click, although the second came before the progress.
  await screen.findByText("at 1;");
  expect(openHome).toHaveBeenCalledOnce();
  // Both clicks have reached the settings. Only the announcement is limited to one.
  expect(settings.beginExternalTodoAuthorization).toHaveBeenCalledTimes(2);
  consumeOstrelCliInstallationOrigin("ann", "w1", "p");
  await waitFor(() => expect(screen.queryByText("at 1;")).toBeNull());
  stop();
  // Settles both calls at the end, so the request doesn't stay behind in the map of the module.
  answer.resolve(undefined as never);
});

test("the settings show the systems that are connected by then, not those of the last visit", async () => {
  const systems: object[] = [];
  const { bridge } = fakeBridge({
    productSettings: {
      // Copies the list for each answer. With the array itself, the later `push` would also change
      // the result of the first visit, and the test could pass on old data.
      getUnifiedTodoOverview: () => ({
        settings: { version: 1, enabled: true, logRetentionDays: 30 },
        applications: [...systems] as never,
        ingressUrl: "",
      }),
    },
  });
  await show(<UnifiedTodoSettingsSection />, { bridge });
  await screen.findByText("No system is connected yet.");
  // Takes the section off the page, which ends the visit. The bridge stays the same, so only a new
  // reading can bring the added system.
  await show(undefined, { bridge });
  systems.push({ id: "crm", version: 1, systemName: "CRM", providerType: "GENERIC_PUSH", enabled: true });
  await show(<UnifiedTodoSettingsSection />, { bridge });
  await screen.findByText("CRM");
});

test("a system keeps what another administrator has changed, however often it is edited", async () => {
  let system: UnifiedTodoApplication = {
    id: "crm",
    version: 1,
    systemCode: "crm",
    systemName: "CRM",
    mappingRule: "EMPLOYEE_NUMBER",
    providerType: "GENERIC_PUSH",
    hasOauthClientSecret: false,
    enabled: true,
  };
  // Raises the version with each change, whoever makes it, as the store behind the bridge would.
  const change = (fields: object) => (system = { ...system, ...fields, version: system.version + 1 });
  const { bridge } = fakeBridge({
    productSettings: {
      getUnifiedTodoOverview: () => ({
        settings: { version: 1, enabled: true, logRetentionDays: 30 },
        applications: [system],
        ingressUrl: "",
      }),
      updateUnifiedTodoApplication(_workspaceId, _id, version, input) {
        // Refuses a change that is based on an outdated version, so nobody can overwrite what they
        // haven't seen.
        if (version !== system.version) throw new Error("VERSION_CONFLICT");
        return change(input);
      },
    },
  });
  await show(<UnifiedTodoSettingsSection />, { bridge });
  await screen.findByText("CRM");
  const edit = async () => {
    await user.click(screen.getByRole("button", { name: /More actions|CRM|Customers/ }));
    await user.click(await screen.findByRole("menuitem", { name: "Edit" }));
  };
  const save = async () =>
    user.click(within(screen.getByRole("dialog")).getByRole("button", { name: "Save" }));
  await edit();
  // Happens while the dialog is open with version 1, and makes it 2. The dialog still holds the
  // old name and mapping rule.
  change({ mappingRule: "PHONE", systemName: "Customers" });
  await type("System code", "sales");
  await save();
  await screen.findByText("Customers");
  // Only the field that was typed in has changed. The mapping rule of the other administrator
  // survives, even though the dialog was opened before it.
  expect(system).toMatchObject({ systemCode: "sales", mappingRule: "PHONE" });

  await edit();
  // This time both change the same field, so neither value can be kept without a decision.
  change({ systemName: "Clients" });
  await type("Name", "Sales");
  await save();
  await screen.findByText(/is now: Clients/);
  // The first save has only shown the other name and stored nothing. Saving again, now knowing of
  // it, puts "Sales" in its place.
  expect(system.systemName).toBe("Clients");
  await save();
  await screen.findByText("Sales");

  // The section isn't told of this change. The switch must alter `enabled` alone and not write
  // back the system code "sales" that the page still holds.
  change({ systemCode: "clients" });
  await user.click(screen.getAllByRole("switch")[0] as HTMLElement);
  await waitFor(() => expect(system).toMatchObject({ systemCode: "clients", enabled: false }));
});
