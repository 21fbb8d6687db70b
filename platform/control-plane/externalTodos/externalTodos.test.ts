import path from "node:path";
import {
  DesktopOstrelKeltService,
  storageWithLogin,
  type VerifiedWorkflowSession,
} from "@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts";
import type { ExternalTodoContent } from "@corvane/client-sdk/externalTodos/records.ts";
import { parseApprovalSuggestion } from "@corvane/client-sdk/workItems/approvals.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startModel } from "../../agent-runtime/testing/model.ts";
import { startOfficePlatform } from "../../office-platform/site.ts";
import { browserOf } from "../../office-platform/testing/signIn.ts";
import { connectTestModel } from "../models/testing/connectTestModel.ts";
import { controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { fetchNewTodos } from "./fetching.ts";
import { exampleOffice } from "./services.ts";

const CLI = path.join(import.meta.dirname, "../../office-platform/ostrel-work-cli/index.js");

/** A workspace with the example office platform. */
async function start() {
  const site = await startOfficePlatform();
  onTestFinished(site.close);
  const office = controlPlaneModule({
    name: "exampleOffice",
    provides: [provide(exampleOffice, () => ({ origin: Promise.resolve(site.origin) }))],
  });
  const started = await startTestWorkspace([office]);
  // The module learns the address in the next turn of the event loop.
  await new Promise(setImmediate);
  const { client, scope } = started;
  const of = ({ tenantId, workspaceId }: typeof scope) => [tenantId, workspaceId] as const;
  const list = (member = scope, status = "ALL", page = 1, query = "", excludes = "false", ids = "") =>
    client.listExternalTodosV1(...of(member), status, "", query, page, 10, excludes, ids, member.accessToken);
  const { applicationCounts } = await list();
  const applicationId = applicationCounts[0]?.applicationId ?? "";
  const sync = (items: readonly ExternalTodoContent[], observedAt?: string, member = scope) =>
    client.syncExternalTodoBatchV1(...of(member), applicationId, { items, observedAt }, member.accessToken);
  return { ...started, site, of, list, applicationId, sync };
}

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
  const { site, scope, list, sync, addMember, client, of, wait } = await start();
  const { observedAt } = await sync([]);
  wait(1000);
  await sync([todo("1"), todo("2"), todo("3", { isRemark: 1 }), todo("4", { isRemark: 2 })], observedAt);
  const page = await list();
  expect(page).toMatchObject({ total: 3, pendingCount: 2, completedCount: 1 });
  expect(page.applicationCounts).toMatchObject([{ providerType: "OSTREL_KELT", pcBaseUrl: site.origin }]);
  expect(page.items.map(({ title }) => title)).toEqual(["Request 3", "Request 2", "Request 1"]);
  expect(await list(addMember("VIEWER"))).toMatchObject({ total: 0, pendingCount: 0 });
  expect(await list(scope, "ALL", 1, "", "true")).toMatchObject({
    total: 0,
    applicationCounts: [{ pendingCount: 0 }],
  });
  expect(await list(scope, "PENDING", 1, "REQUEST 2")).toMatchObject({ total: 1 });

  const [second] = (await list(scope, "PENDING")).items;
  await sync([todo("2", { sourceVersion: 2, isRemark: 1 })]);
  // A synchronisation that had read its page before the member acted.
  await sync([todo("2")], observedAt);
  expect((await list(scope, "PENDING")).items.map(({ title }) => title)).toEqual(["Request 1"]);

  const [first] = (await list(scope, "PENDING")).items;
  const complete = (id = "", version = 0) =>
    client.completeExternalTodoV1(...of(scope), id, `"${version}"`, scope.accessToken);
  await expect(complete(second?.id, second?.version)).rejects.toMatchObject({ code: "VERSION_CONFLICT" });
  expect(await complete(first?.id, first?.version)).toMatchObject({ isRemark: 1 });
  wait(1000);
  await sync([todo("1")]);
  expect(await list(scope, "PENDING")).toMatchObject({ total: 0, pendingCount: 0, completedCount: 3 });
  await sync([todo("1", { sourceVersion: 2 })]);
  expect(await list(scope, "PENDING")).toMatchObject({ total: 1 });
});

test("a shared login is sealed for its member, and only who has seen the last one replaces it", async () => {
  const { plane, site, scope, of, client, applicationId, addMember } = await start();
  const workflow = {
    origin: site.origin,
    apiOrigin: site.origin,
    cookieHeader: "TIRVEXID=secret",
    userId: "1",
    userName: "",
  };
  const session = JSON.stringify({ version: 2, workflow } satisfies VerifiedWorkflowSession);
  const call = [...of(scope), applicationId] as const;
  const { generation, application } = await client.getKeltDesktopContextV1(...call, scope.accessToken);
  expect(application).toMatchObject({ id: applicationId, pcBaseUrl: site.origin });
  await client.shareKeltSessionV1(...call, { generation, session }, scope.accessToken);
  await expect(
    client.shareKeltSessionV1(...call, { generation, session }, scope.accessToken),
  ).rejects.toMatchObject({ code: "OSTREL_KELT_WEB_SESSION_CHANGED" });
  expect(JSON.stringify(plane.sql.all`SELECT * FROM kelt_sessions`)).not.toContain("secret");

  const other = addMember("ADMIN");
  expect(await client.getKeltWebSessionV1(...call, other.accessToken)).not.toHaveProperty("session");
  const stored = await client.getKeltWebSessionV1(...call, scope.accessToken);
  expect(stored.session).toBe(session);
  const engine = new DesktopOstrelKeltService({
    storage: storageWithLogin({ ...scope, applicationId }, JSON.parse(session) as VerifiedWorkflowSession),
  });
  expect(
    await engine.status({ ...scope, applicationId }, { id: applicationId, pcBaseUrl: site.origin }, true),
  ).toMatchObject({ status: "EXPIRED" });
  await client.revokeKeltSessionV1(...call, { generation: stored.generation }, scope.accessToken);
  expect(await client.getKeltWebSessionV1(...call, scope.accessToken)).not.toHaveProperty("session");
});

test("a suggestion is written by the workspace's model, and without one nothing has failed", async () => {
  const { plane, scope, client, sync, list, of } = await start();
  await sync([todo("1")]);
  const suggest = async (workflowContext: string) => {
    const [item] = (await list()).items;
    const request = { sourceVersion: 1, workflowContext, locale: "en-US" };
    return client.generateExternalTodoApprovalSuggestionV1(
      ...of(scope),
      item?.id ?? "",
      request,
      scope.accessToken,
    );
  };
  await expect(suggest("{}")).rejects.toMatchObject({ code: "MODEL_REQUIRED" });
  expect((await list()).items).toMatchObject([{ aiSuggestionStatus: "NONE" }]);

  const answer = {
    decision: "APPROVE",
    keyFacts: ["3 days"],
    reasons: ["Within the rules"],
    missingInfo: [],
  };
  const model = await startModel([JSON.stringify(answer)]);
  connectTestModel(plane, scope, {
    baseUrl: model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL,
    models: ["m"],
  });
  await expect(suggest(" ")).rejects.toMatchObject({ code: "UNIFIED_TODO_SUGGESTION_CONTEXT_MISSING" });
  const { aiSuggestionStatus, aiApprovalSuggestion } = await suggest('"approve me"');
  expect(aiSuggestionStatus).toBe("READY");
  expect(parseApprovalSuggestion(aiApprovalSuggestion)).toEqual(answer);
  expect(model.requests[0]?.messages[0]?.content).toContain(String.raw`"\"approve me\""`);

  await sync([todo("1", { sourceVersion: 2 })]);
  expect((await list()).items).toMatchObject([{ aiSuggestionStatus: "STALE" }]);
});

test("new to-dos arrive while the desktop is off, for as long as the login is good", async () => {
  const { plane, site, scope, client, of, applicationId, list } = await start();
  const member = { ...scope, applicationId };
  const application = { id: applicationId, pcBaseUrl: site.origin };
  const records = new Map<string, string>();
  const desktop = new DesktopOstrelKeltService({
    storage: {
      read: async (name) => records.get(name),
      write: async (name, text) => void records.set(name, text),
      remove: async (name) => void records.delete(name),
    },
    authorizationBrowser: browserOf("1002"),
    resolveCli: async () => CLI,
  });
  await desktop.ensureAuthorization(member, application, "zh-CN");
  const session = JSON.stringify(await desktop.verifiedWorkflowSession(member, application));
  const call = [...of(scope), applicationId] as const;
  await client.shareKeltSessionV1(...call, { generation: "none", session }, scope.accessToken);

  await fetchNewTodos(plane);
  expect(await list()).toMatchObject({ pendingCount: 2, completedCount: 0 });
  await desktop.revoke(member);
  const log = vi.spyOn(console, "error").mockReturnValue();
  await fetchNewTodos(plane);
  expect(log.mock.calls).toEqual([[expect.any(String), "OSTREL_KELT_AUTH_EXPIRED"]]);
  expect(plane.sql.all`SELECT * FROM kelt_sessions`).toEqual([]);
});
