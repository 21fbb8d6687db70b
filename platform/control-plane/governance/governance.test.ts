/*
 * Checks the audit log from both ends: operations go through the client or `recordAudit`, and what
 * they leave is read from `auditTable` or searched for as an administrator would. Tests start
 * workspaces of their own, so whole lists and exact totals can be expected. The table lists the
 * oldest record first, a search the newest. Further tests cover refusals by guardrail rules, the
 * undoing of changes whose record fails, and the production log with its limits.
 */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { parseAuditDetail, parseAuditPage } from "@corvane/client-sdk/governance/auditRecords.ts";
import { toProductionLogPage } from "@corvane/client-sdk/governance/productionLogs.ts";
import type {
  GovernanceAuditSearchQuery,
  ProductionLogQuery,
} from "@corvane/client-sdk/governance/queries.ts";
import { expect, test } from "vitest";
import { testAgent } from "../agents/testing/workers.ts";
import { controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { createTestSquad } from "../squads/testing/squads.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { findAppearance } from "../workspaces/membership.ts";
import { guardrailRules, recordAudit, requireAllowed } from "./services.ts";
import { productionLogMigrations } from "./productionLogs.ts";
import { auditTable } from "./store.ts";

const note = { targetType: "note", targetId: "1" };

test("an audit record shares its write's fate, and holds no secret", async () => {
  const { plane, scope } = await startTestWorkspace();
  // Secrets sit in three kinds of place: in running text, in a header within a command, and in a
  // change where only the name `what` tells that the values are secret.
  const record = {
    action: "note.created",
    targetDisplayName: " Shopping\nlist, password: hunter2 ",
    payload: { effect: "curl -H 'Authorization: Bearer abc123'", version: 2 },
    changes: [{ what: "password", before: "hunter2", after: "abc123" }],
    ...note,
  };
  // The record is written before the error, so a count of 0 shows that it was rolled back with the
  // transaction and not kept apart from it.
  expect(() =>
    plane.transaction(() => {
      recordAudit(plane, scope, record);
      throw new Error("undone");
    }),
  ).toThrow("undone");
  expect(auditTable.count(plane, scope)).toBe(0);

  recordAudit(plane, scope, record);
  const [stored] = auditTable.list(plane, scope);
  // The name loses its outer spaces and its line break, and the masked password is written in one
  // form, with an equals sign.
  expect(stored).toMatchObject({
    actorId: scope.actorId,
    targetDisplayName: "Shopping list, password=[REDACTED]",
    outcome: "SUCCESS",
  });
  // Changes are stored inside the payload, beside its own members, so `version` must survive next
  // to them.
  expect(stored?.payload).toMatchObject({ version: 2, changes: [{ after: "[REDACTED]" }] });
  // Searches the whole record as text, in case a secret has been left in a field not looked at
  // above.
  expect(JSON.stringify(stored)).not.toMatch(/hunter2|abc123/);
});

test("without rules all is allowed; a refusal is audited although it undoes the transaction", async () => {
  const open = await startTestWorkspace();
  const action = { capability: "file.upload", resourceType: "file", resourceId: "1" } as const;
  // Passes by not throwing: a workspace without rules has nothing that could deny.
  requireAllowed(open.plane, open.scope, action);

  // Denies resource 1 alone, so that one module serves for both the allowed and the refused case.
  const rules = controlPlaneModule({
    name: "test-rules",
    provides: [
      provide(guardrailRules, () => (_caller, { resourceId }) => ({
        effect: resourceId === "1" ? "DENY" : "ALLOW",
      })),
    ],
  });
  const { plane, scope } = await startTestWorkspace([rules]);
  // Leaves no trace: the list at the end holds the refusal and nothing else.
  requireAllowed(plane, scope, { ...action, resourceId: "2" });
  expect(() => plane.transaction(() => requireAllowed(plane, scope, action))).toThrow(
    "GOVERNANCE_ACTION_DENIED",
  );
  // Lets microtasks run that the refusal has queued. The transaction was undone by the error, so
  // the record has to be written outside it.
  await Promise.resolve();
  expect(auditTable.list(plane, scope)).toMatchObject([
    { action: "file.upload.decided", outcome: "DENIED", category: "POLICY_DECISION", targetId: "1" },
  ]);
});

test("what people change is found by its filters and words, and readable to the host whole", async () => {
  const { client, scope, addMember, wait } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  const member = addMember("MEMBER");
  // The role change must name the version it is based on, sent in quotes like an ETag.
  const { version } = (await client.listWorkspaceMembersV1(workspaceId, accessToken)).find(
    ({ actorId }) => actorId === member.actorId,
  ) as { version: number };
  await client.changeWorkspaceMemberRoleV1(
    workspaceId,
    member.actorId,
    `"${version}"`,
    { role: "VIEWER" },
    accessToken,
  );
  // Moves the clock on by a minute, so that 08:00:30 below lies between the role change and the
  // two organization records.
  wait(60_000);
  // A name written without spaces, of which the search below gives just the second half.
  const organization = { name: "华东销售", description: "" };
  const { id } = await client.createOrganizationV1(workspaceId, organization, accessToken);
  await client.deleteOrganizationV1('"1"', id, workspaceId, accessToken);

  // Parsing the answer as the client does makes each search check its form, scope and page size
  // too.
  const search = async (query: GovernanceAuditSearchQuery) =>
    parseAuditPage(
      await client.searchGovernanceAuditV1(tenantId, workspaceId, query, accessToken),
      scope,
      query.limit,
    );
  const actionsOf = async (query: GovernanceAuditSearchQuery) =>
    (await search(query)).items.map(({ action }) => action);
  // Newest first, so `slice(0, 1)` is the deletion, `slice(0, 2)` both organization records and
  // `slice(2)` the role change.
  const all = ["organization.deleted", "organization.created", "member.role-changed"];
  expect(await actionsOf({})).toEqual(all);
  // No record has "delet" as a whole word, so the search falls back to words that begin with it.
  // Both organization records have the name, but just one goes on to "deleted".
  expect(await actionsOf({ query: "销售 delet" })).toEqual(all.slice(0, 1));
  // A pasted id is searched for as one term without its hyphens, and both records have it as their
  // target.
  expect(await actionsOf({ query: id })).toEqual(all.slice(0, 2));
  // The source is derived from the action: `member` belongs to identity. Both filters have to
  // match.
  expect(await actionsOf({ targetId: member.actorId, sourceSystem: "identity" })).toEqual(all.slice(2));
  expect(await actionsOf({ occurredUntil: "2026-05-04T08:00:30Z" })).toEqual(all.slice(2));
  // Two pages of one record each are skipped, which leaves the oldest.
  expect(await actionsOf({ page: 3, limit: 1 })).toEqual(all.slice(2));
  const totalOf = async (query: GovernanceAuditSearchQuery) => (await search(query)).summary.total;
  const [from, until] = ["2026-05-04T08:00:30Z", "2026-05-06T00:00:00Z"];
  // None of these has a filter, so the daily totals take part. The first counts within May 4 from
  // 08:00:30 and finds 2. The second takes May 4 whole from the totals, 3. The third has no whole
  // day between its ends and counts May 4 up to 08:00:30, 1. The last ends before the first
  // record.
  expect([
    await totalOf({ occurredFrom: from }),
    await totalOf({ occurredFrom: "2026-05-03T10:00:00Z", occurredUntil: until }),
    await totalOf({ occurredFrom: "2026-05-03T10:00:00Z", occurredUntil: from }),
    await totalOf({ occurredUntil: "2026-05-03T10:00:00Z" }),
  ]).toEqual([2, 3, 1, 0]);
  expect(await actionsOf({ riskLevel: "CRITICAL" })).toEqual([]);

  const first = await search({ limit: 2 });
  // The total counts all three matches although the page holds two.
  expect(first.summary).toMatchObject({ total: 3, healthSampleCount: 3 });
  // One actor for three records: the member was the target of the role change and did nothing that
  // was recorded.
  expect(first.facets.actors).toMatchObject([{ id: scope.actorId }]);
  // Facets are stepped through in index order, so they come sorted by name and not by time.
  expect(first.facets.actions).toEqual([...all].toSorted());
  expect(await actionsOf({ limit: 2, cursor: first.nextCursor ?? "" })).toEqual(all.slice(2));

  const [changed] = (await search({ action: "member.role-changed" })).items;
  const event = await client.getGovernanceAuditDetailV1(
    tenantId,
    workspaceId,
    changed?.id ?? "",
    accessToken,
  );
  // VALID means that the stored text still has the hash taken when it was indexed. The change
  // names the role alone, with its value on either side.
  expect(parseAuditDetail(event, scope, changed?.id ?? "")).toMatchObject({
    actorId: scope.actorId,
    verificationStatus: "VALID",
    rawEvent: { payload: { changes: [{ what: "role", before: "MEMBER", after: "VIEWER" }] } },
  });
  // The filters are left empty, so it is the caller's role that is refused and not the query.
  await expect(client.searchGovernanceAuditV1(tenantId, workspaceId, {}, member.accessToken)).rejects.toThrow(
    "WORKSPACE_ROLE_DENIED",
  );
});

test("work, projects and their decisions are audited with what has changed", async () => {
  const { plane, scope } = await startTestWorkspace();
  const { accessToken: token, workspaceId } = scope;
  const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", workspaceId });
  const fields = { name: "Launch", description: "", visibility: "TENANT", status: "PLANNED" } as const;
  const project = await client.createProjectV1(fields, token);
  const item = await client.quickCreateWorkItem({ title: "Book a hall" }, token);
  // Version 0 is that of a new work item; this update raises it to 1, which the deletion then has
  // to name.
  await client.updateWorkItem(item.id, 0, { projectId: project.id, description: "Long" }, token);
  await client.deleteWorkItem(item.id, 1, token);
  await client.deleteProjectV1(project.id, project.version, token);
  const said = auditTable
    .list(plane, scope)
    .map(({ action, targetDisplayName, payload }) => [action, targetDisplayName, payload]);
  const name = `${item.identifier} Book a hall`;
  // Long text is shown as an ellipsis on both sides: the record says that a description changed,
  // not what it says. The project appears under its name instead of its id. Creations and
  // deletions have an empty payload, which `toEqual` checks strictly.
  expect(said).toEqual([
    ["project.created", "Launch", {}],
    ["work-item.created", name, {}],
    [
      "work-item.updated",
      name,
      {
        changes: [
          { what: "description", before: "…", after: "…" },
          { what: "projectId", before: null, after: "Launch" },
        ],
      },
    ],
    ["work-item.deleted", name, {}],
    ["project.deleted", "Launch", {}],
  ]);
});

test("a record says who may use an agent and what it may cost, before and after", async () => {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  const { actorId: subjectId } = addMember("MEMBER");
  const place = [tenantId, workspaceId] as const;
  const { id, version } = await client.createAgentV1(...place, testAgent("Clerk"), accessToken);
  const budget = { monthlyCostBudget: 500, perRunCostBudget: 5, currency: "USD", latencyBudgetMillis: 1000 };
  await client.updateAgentBudgetV1(...place, id, `"${version}"`, budget, accessToken);
  // Just the monthly budget differs from the one before, so no other member may turn up among the
  // changes.
  const more = { ...budget, monthlyCostBudget: 90_000 };
  await client.updateAgentBudgetV1(...place, id, `"${version + 1}"`, more, accessToken);
  const policy = await client.getRuduzororResourcePermissionsV1(...place, "AGENT", id, accessToken);
  const grants = [{ subjectKind: "MEMBER", subjectId, action: "READ", effect: "ALLOW" }] as const;
  const tag = `"${policy.version}"`;
  await client.replaceRuduzororResourcePermissionsV1(...place, "AGENT", id, tag, { grants }, accessToken);
  const changes = auditTable.list(plane, scope).map(({ payload }) => payload["changes"]);
  // The last two records are the second budget and the new permissions; earlier ones are left
  // aside. The grant is listed under the member's display name, and because the new list replaces
  // the old, the READ that everyone had is reported as taken away.
  expect(changes.slice(-2)).toEqual([
    [{ what: "monthlyCostBudget", before: 500, after: 90_000 }],
    [
      { what: findAppearance(plane, workspaceId, subjectId)?.displayName, before: null, after: "READ" },
      { what: "everyone", before: "READ", after: null },
    ],
  ]);
});

test("a record names the squad whose permissions have changed", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  const place = [tenantId, workspaceId] as const;
  const { id: leaderId } = await client.createAgentV1(...place, testAgent("Clerk"), accessToken);
  const { id } = await createTestSquad(client, scope, { name: "Launch", leaderId });
  const { version } = await client.getRuduzororResourcePermissionsV1(...place, "SQUAD", id, accessToken);
  // An empty list still counts as a change, since it takes away what was granted before.
  const none = { grants: [] };
  await client.replaceRuduzororResourcePermissionsV1(
    ...place,
    "SQUAD",
    id,
    `"${version}"`,
    none,
    accessToken,
  );
  // The last record is the one wanted, as setting up the agent and the squad may have left others.
  expect(auditTable.list(plane, scope).at(-1)).toMatchObject({
    action: "permissions.changed",
    targetDisplayName: "Launch",
  });
});

test("the log names whoever has left the workspace", async () => {
  const { plane, scope, client, addMember } = await startTestWorkspace();
  const { actorId, accessToken } = addMember("MEMBER");
  // Must be asked before the member leaves, since afterwards the workspace has no appearance to
  // find for them.
  const { displayName } = findAppearance(plane, scope.workspaceId, actorId) ?? {};
  await client.leaveWorkspaceV1(scope.workspaceId, '"1"', accessToken);
  // Makes sure that there was a name at all; otherwise the comparison below would prove little.
  expect(displayName).toBeTruthy();
  expect(auditTable.list(plane, scope)).toMatchObject([
    { action: "member.left", actorDisplayName: displayName },
  ]);
});

test("a member's own connector is audited with the tools that nobody is asked about", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  const connector = {
    name: "Mail",
    transport: "STDIO",
    command: "npx",
    arguments: ["mail-server"],
    environmentReferences: {},
    timeoutMs: 30_000,
    autoApprove: ["send"],
  } as const;
  const place = [tenantId, workspaceId] as const;
  const { id, version } = await client.createMcpConnectorV1(...place, "", connector, accessToken);
  // Differs from the first version in its approved tools alone, so a single change is expected.
  const more = { ...connector, autoApprove: ["send", "delete"] };
  await client.updateMcpConnectorV1(...place, id, "", `"${version}"`, more, accessToken);
  // Registration shows the list as it is, an update shows it before and after. Lists are written
  // as text, joined by commas.
  expect(auditTable.list(plane, scope)).toMatchObject([
    { action: "mcp-server.registered", targetDisplayName: "Mail", payload: { autoApprove: "send" } },
    {
      action: "mcp-server.updated",
      payload: { changes: [{ what: "autoApprove", before: "send", after: "send, delete" }] },
    },
  ]);
});

test("a change that its record can't join is undone", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  // Makes the insert into `audit_index` fail, which comes after the organization and its record
  // have been written in the same transaction.
  plane.database.exec(
    `CREATE TRIGGER full BEFORE INSERT ON audit_index BEGIN SELECT RAISE(ABORT, 'full'); END`,
  );
  const { workspaceId, accessToken } = scope;
  const organization = { name: "Sales", description: "" };
  await expect(client.createOrganizationV1(workspaceId, organization, accessToken)).rejects.toThrow();
  // The empty list shows that the organization was undone together with its record, and not just
  // that the call failed.
  expect(await client.listOrganizationsV1(workspaceId, accessToken)).toEqual([]);
});

test("every member's desktop reports failures, without a word of theirs; administrators find them", async () => {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  const member = addMember("VIEWER");
  // Mixes codes and a stack frame, which may be kept, with words from the screen, which may not.
  const report = {
    level: "ERROR",
    errorCode: "WORKBENCH_RUN_FAILED",
    exceptionType: "TypeError",
    message: "WORKBENCH_ACP_REMOTE, MODEL_REQUEST_REFUSED, HTTP 400 Dismiss Eva",
    stack: ["Dismiss Eva", "at run (app.js:1)"],
    route: "desktop://workbench",
  } as const;
  const { traceId } = await client.reportWorkspaceClientErrorV1(
    tenantId,
    workspaceId,
    report,
    member.accessToken,
  );
  const find = (query: ProductionLogQuery, token = accessToken) =>
    client.searchWorkspaceProductionLogsV1(tenantId, workspaceId, query, token);
  // Part of the error code in lower case is enough to find the report.
  const found = toProductionLogPage(await find({ traceId, level: "ERROR", query: "run_failed" }));
  // What is left of the report: codes and the HTTP status from the message, and of the stack the
  // line that names a place in the code.
  const logged = {
    message: "WORKBENCH_ACP_REMOTE, MODEL_REQUEST_REFUSED, HTTP 400",
    stack: ["at run (app.js:1)"],
  };
  expect(found).toMatchObject({ total: 1, items: [{ traceId, actorId: member.actorId, ...logged }] });
  expect(await find({ query: "nothing like it" })).toMatchObject({ total: 0 });
  // As an earlier version has stored it.
  plane.sql.run`UPDATE production_logs
    SET data = json_set(data, '$.message', 'Dismiss Eva', '$.stack', json_array('Dismiss Eva', 'at run (app.js:1)'))`;
  // The message put back above holds no code at all, so the migration is expected to fall back to
  // the error code. The second one runs on what the first has left.
  plane.database.exec(productionLogMigrations["keep-only-codes"]);
  plane.database.exec(productionLogMigrations["store-stacks-as-lists"]);
  expect(toProductionLogPage(await find({}))).toMatchObject({
    items: [{ message: "WORKBENCH_RUN_FAILED", stack: logged.stack }],
  });
  // The same member whose report was accepted may not search the log.
  await expect(find({}, member.accessToken)).rejects.toThrow("WORKSPACE_ROLE_DENIED");

  const flood = Array.from({ length: 250 }, () =>
    client.reportWorkspaceClientErrorV1(tenantId, workspaceId, report, member.accessToken),
  );
  // Settling all of them keeps the refused reports from ending the test, whose number depends on
  // the limit and isn't fixed here.
  const refused = (await Promise.allSettled(flood)).filter(({ status }) => status === "rejected");
  expect(refused.length).toBeGreaterThan(0);
  // 251 is the flood of 250 and the first report. With 50 refused, 201 would have to be stored: a
  // refused report leaves nothing, an accepted one isn't lost.
  expect(await find({})).toMatchObject({ total: 251 - refused.length });
  // Must still be accepted after the member's flood, so one person's reports don't use up the
  // allowance of another.
  await client.reportWorkspaceClientErrorV1(tenantId, workspaceId, report, accessToken);
});
