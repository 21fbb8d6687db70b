/*
 * Runs the desktop's to-do settings service against a control plane and an office site that the
 * test itself starts, so that a to-do is followed from the site into the plane's database and back
 * into a listing. Each test begins with signedIn, which gives it its own member, workspace,
 * application and site. The login is then made directly on the engine, and has to come before a
 * synchronisation, which otherwise stores nothing. Failure reports and opened addresses land in
 * two arrays, so a test can also prove that nothing was reported.
 */
import path from "node:path";
import type { ExternalTodoWorkflowOperation } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { expect, onTestFinished, test } from "vitest";
import { applicationTable } from "../../../platform/control-plane/externalTodos/applications.ts";
import { startOfficePlatform } from "../../../platform/office-platform/site.ts";
import { browserOf } from "../../../platform/office-platform/testing/signIn.ts";
import { keltIntegration } from "../../host/externalTodos/keltIntegration.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDesktopProductSettingsService } from "../productSettings/service.ts";
import { ostrelScope } from "./core.ts";

const CLI = path.join(import.meta.dirname, "../../../platform/office-platform/ostrel-work-cli/index.js");

/** A member of a workspace with the office platform, whose manager they are there. */
async function signedIn() {
  const desktops = await testDesktops();
  const { plane, client, network, userData } = desktops;
  const desktop = await desktops.signedIn("lin@example.com");
  const created = await desktop.createWorkspace({ name: "Lin", slug: "lin", workItemPrefix: "WI" });
  const { currentWorkspaceId: workspaceId = "", workspaces, actorId } = created as SignedInState;
  const tenantId = workspaces[0]?.tenantId ?? "";
  const site = await startOfficePlatform();
  // Registered as soon as the site runs, so it is closed even when a later step of this setup
  // throws. The test of a site that is down closes it earlier itself, so closing twice has to
  // work.
  onTestFinished(site.close);
  const fields = {
    systemCode: "KELT",
    systemName: "Kelt",
    mappingRule: "PHONE",
    providerType: "OSTREL_KELT",
  } as const;
  const { id: applicationId } = applicationTable.create(plane, { tenantId, workspaceId }, "Created", {
    ...fields,
    pcBaseUrl: site.origin,
    enabled: true,
  });
  const failures: string[] = [];
  const opened: string[] = [];
  // The settings service gets this same object, so a login made through the engine loaded from it
  // below is the one the service finds. The tool's path is given outright, so nothing has to be
  // installed.
  const kelt = keltIntegration(userData, () => ({
    authorizationBrowser: browserOf("1001"),
    resolveCli: async () => CLI,
  }));
  const settings = createDesktopProductSettingsService(client, desktop, {
    apiUrl: plane.baseUrl(),
    appUrl: "https://app.example.com",
    open: async (url) => void opened.push(url),
    kelt,
    // Facts are put behind the code, so code X with facts "action=SUBMIT; stage=checks" is kept as
    // "X; action=SUBMIT; stage=checks". Without facts the bare code is kept.
    reportFailure: (code, facts) => void failures.push(facts ? `${code}; ${facts}` : code),
  });
  const { engine } = await kelt.load();
  const scope = ostrelScope({ tenantId, workspaceId, actorId }, applicationId);
  const application = { id: applicationId, pcBaseUrl: site.origin };
  return {
    plane,
    network,
    site,
    desktop,
    workspaceId,
    settings,
    engine,
    scope,
    application,
    failures,
    opened,
  };
}

type Settings = Awaited<ReturnType<typeof signedIn>>["settings"];

/** An approval of the form as it is shown now. */
async function approvalOf(
  settings: Settings,
  workspaceId: string,
  todoId: string,
): Promise<ExternalTodoWorkflowOperation> {
  // Read anew for each approval, because the operation carries the version of the form it decides
  // on. A to-do without a form gives an empty version.
  const { form } = await settings.getExternalTodoWorkflowDetail(workspaceId, todoId, false, false);
  return {
    action: "SUBMIT",
    opinion: "",
    recipientIds: [],
    agentId: "",
    rejectType: 0,
    rejectNodeId: "",
    submitTargetId: "",
    fieldValues: {},
    formVersion: form?.version ?? "",
  };
}

test("to-dos come from the platform once the member has signed in, and what they decide happens there", async () => {
  const { plane, settings, workspaceId, engine, scope, application, failures, opened, site } =
    await signedIn();
  // Without a login the total is 0, yet the application is still listed, so that the member can
  // see where to sign in.
  expect(await settings.listExternalTodos(workspaceId, {})).toMatchObject({
    total: 0,
    authorizations: [{ systemName: "Kelt", status: "AUTH_REQUIRED" }],
  });
  await engine.ensureAuthorization(scope, application, "zh-CN");
  // The second call finds the first one's run under the same key and waits for it, so the pages
  // are read once.
  await Promise.all([
    settings.synchronizeExternalTodos(workspaceId),
    settings.synchronizeExternalTodos(workspaceId),
  ]);
  const page = await settings.listExternalTodos(workspaceId, { status: "PENDING" });
  // Six pending and one completed make the seven that the unfiltered listing counts in the test of
  // a site that is down.
  expect(page).toMatchObject({ total: 6, completedCount: 1 });
  expect(page.authorizations).toMatchObject([
    { status: "AUTHORIZED", userName: "林悦", lastSyncedAt: expect.any(String) as string },
  ]);
  // The control plane can now work for the member; its database never shows the login.
  const stored = plane.sql.all`SELECT * FROM kelt_sessions`;
  expect(stored).toHaveLength(1);
  // The row is searched as one string, so the login would be found in whichever column it stood.
  expect(JSON.stringify(stored)).not.toContain("TIRVEXID");

  const id = page.items.find(({ title }) => title.includes("年假"))?.id ?? "";
  const approve = await approvalOf(settings, workspaceId, id);
  expect(await settings.processExternalTodo(workspaceId, id, approve)).toMatchObject({ completed: true });
  expect(await settings.getExternalTodo(workspaceId, id)).toMatchObject({
    isRemark: 1,
    nodeName: "人事备案",
  });
  // The same approval again, with the form version from before the decision: the member is told it
  // is completed. The agent's call below gets an error for the same repetition.
  expect(await settings.processExternalTodo(workspaceId, id, approve)).toMatchObject({
    outcome: "COMPLETED",
  });
  await expect(settings.processExternalTodoForAgent(workspaceId, id, approve, true)).rejects.toThrow(
    "OSTREL_KELT_TODO_NOT_PENDING",
  );
  await settings.openExternalTodoSource(workspaceId, id, "zh-CN");
  expect(opened).toEqual([`${site.origin}/workflow/request/70002`]);
  // Compared before the next decision, so the one entry expected at the end can only come from
  // that decision. It also shows that the agent's refused repetition was not reported.
  expect(failures).toEqual([]);

  const unclear = page.items.find(({ title }) => title.includes("笔记本"))?.id ?? "";
  const unclearApproval = await approvalOf(settings, workspaceId, unclear);
  await expect(
    settings.processExternalTodoForAgent(workspaceId, unclear, unclearApproval, true),
  ).rejects.toThrow();
  expect(failures).toEqual(["OSTREL_KELT_NODE_CONFIRMATION_REQUIRED; action=SUBMIT; stage=checks"]);
});

test("rules refer to the fields and steps of the platform's own workflows", async () => {
  const { settings, workspaceId, engine, scope, application, failures } = await signedIn();
  await engine.ensureAuthorization(scope, application, "zh-CN");
  await settings.synchronizeExternalTodos(workspaceId);
  const expense = [workspaceId, application.id, "31"] as const;
  const fields = await settings.getAutoApprovalWorkflowFields(...expense);
  // Other fields may be there, too. The prefix keeps apart two keys that both end in "amount".
  expect(fields.map(({ key }) => key)).toEqual(
    expect.arrayContaining(["field:amount", "detail:items.amount"]),
  );
  const leave = await settings.getAutoApprovalWorkflowFields(workspaceId, application.id, "32");
  expect(leave).toContainEqual({ key: "field:kind", label: "假别", type: "OPTION" });
  // For arrays, toMatchObject compares the length as well, so these are exactly two steps in this
  // order.
  expect(await settings.getAutoApprovalWorkflowNodes(...expense)).toMatchObject([
    { id: "manager" },
    { id: "finance" },
  ]);
  // A scan that is switched off resolves with a failure and does not reject.
  expect(await settings.scanAutoApproval(workspaceId, application.id)).toEqual({
    failure: "AUTO_APPROVAL_DISABLED",
  });

  const [todo] = (await settings.listExternalTodos(workspaceId)).items;
  // A function, so that the same request can be made with the login and again after it is revoked.
  const suggest = () => settings.generateExternalTodoApprovalSuggestion(workspaceId, todo?.id ?? "", "zh-CN");
  await expect(suggest()).rejects.toMatchObject({ code: "MODEL_REQUIRED" });
  await engine.revoke(scope);
  await expect(suggest()).rejects.toThrow("OSTREL_KELT_AUTH_REQUIRED");
  // Both suggestions were rejected, but only one of them left a report.
  expect(failures).toEqual(["UNIFIED_TODO_SUGGESTION_CONTEXT_FETCH_FAILED"]);
});

test("a site that is down is named, and its to-dos stay", async () => {
  const { settings, workspaceId, engine, scope, application, site } = await signedIn();
  await engine.ensureAuthorization(scope, application, "zh-CN");
  await settings.synchronizeExternalTodos(workspaceId);
  // The to-dos must be stored before the site goes, since the listing below can only get them from
  // the control plane.
  await site.close();
  const page = await settings.listExternalTodos(workspaceId, { forceAuthorizationCheck: true });
  expect(page.total).toBe(7);
  expect(page.authorizations).toMatchObject([{ isUnreachable: true, status: "AUTHORIZED" }]);
  // Lists are read again every few seconds, without asking the site.
  expect((await settings.listExternalTodos(workspaceId)).authorizations).toMatchObject([
    { isUnreachable: true },
  ]);
  const unreachable = "OSTREL_KELT_PLATFORM_UNREACHABLE";
  // Listing for pages swallows this failure and marks the site; synchronising and listing for
  // agents pass it on.
  await expect(settings.synchronizeExternalTodos(workspaceId)).rejects.toThrow(unreachable);
  await expect(settings.listExternalTodosForAgent(workspaceId, {})).rejects.toThrow(unreachable);
});

test("whoever signs out during a synchronisation gets no more to-dos stored", async () => {
  const { settings, workspaceId, engine, scope, application, desktop, network, plane } = await signedIn();
  await engine.ensureAuthorization(scope, application, "zh-CN");
  const batches = `/v1/tenants/${scope.tenantId}/workspaces/${workspaceId}/external-todos/applications/${application.id}/batches`;
  // The held request is the empty batch that opens a run, so at the sign-out no to-do has been
  // sent yet.
  const { reached, release } = network.hold(batches);
  const running = settings.synchronizeExternalTodos(workspaceId);
  // The run may reject before the expectation below is attached, which would count as an unhandled
  // rejection. The promise itself still rejects for that expectation.
  running.catch(() => undefined);
  await reached;
  await desktop.logout();
  release();
  await expect(running).rejects.toThrow("DESKTOP_AUTH_REQUIRED");
  expect(plane.sql.all`SELECT id FROM external_todos`).toEqual([]);
});
