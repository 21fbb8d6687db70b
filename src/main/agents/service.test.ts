/*
 * Tests the agents service against a control plane: grants, validation, versions, releases,
 * reporting lines, categories and skills. People join a workspace and act through their own
 * service, and the tests compare what they see and may change. Many writes carry the version the
 * caller expects, so the literal numbers follow from the edits made earlier in the same test. The
 * last test stands apart, as it exercises only the cache that bridges the time between a write and
 * an up-to-date list.
 */
import type { OwnedSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import { maskedSecretReference } from "@corvane/client-sdk/agents/workers.ts";
import { WORKSPACE_GRANT, type PermissionGrant } from "@corvane/client-sdk/agents/permissions.ts";
import { expect, test } from "vitest";
import { modelReferences } from "../../../platform/control-plane/models/references.ts";
import { connectTestModel } from "../../../platform/control-plane/models/testing/connectTestModel.ts";
import { LoadCache } from "./loadCache.ts";
import { agentEdit, employeeEdit, startWorkforce } from "./testing/workforce.ts";

const FIRST_PAGE = { page: 1, pageSize: 20 };
/**
 * btoa accepts only characters up to U+00FF, so the text has to stay within that range.
 */
const manifest = (text: string) => ({ path: "SKILL.md", mediaType: "text/markdown", content: btoa(text) });

test("nobody sees, reads or edits a worker beyond their grant, and the counts agree", async () => {
  const { workspaceId: id, join, owner } = await startWorkforce();
  const [author, member] = [await join("MEMBER", "author@example.com"), await join("MEMBER")];
  const secret = await author.agents.create(id, agentEdit("财务助手", { visibility: "PRIVATE" }));
  await author.agents.create(id, agentEdit("Translator"));
  // Sets the names and the filtered total beside the ALL and MINE counts. The counts ignore the
  // query: searching for "cwzs" gives a total of 1 while ALL stays at 2.
  const listed = async (who: typeof member, query = "") => {
    const { items, total, counts } = await who.agents.loadDirectoryPage(id, { ...FIRST_PAGE, query });
    return [items.map(({ name }) => name).join(), total, counts.ALL, counts.MINE];
  };
  // The private agent is missing from the counts as well as from the items; a count of 2 here
  // would give its existence away.
  expect(await listed(member)).toEqual(["Translator", 1, 1, 0]);
  expect(await listed(author)).toEqual(["财务助手,Translator", 2, 2, 2]);
  // The query consists of the pinyin initials of the name, cai wu zhu shou. The owner sees both
  // agents but made neither, so MINE is 0.
  expect(await listed(owner, "cwzs")).toEqual(["财务助手", 1, 2, 0]);
  // A worker that can't be seen is reported as not found rather than as denied, which keeps its
  // existence hidden.
  await expect(member.detail(secret)).rejects.toThrow("WORKER_NOT_FOUND");

  const grants = [
    { effect: "ALLOW", subjectKind: "MEMBER", subjectId: member.scope.actorId, action: "READ" },
  ] as const;
  // The 0 is the version of the permissions before their first save. It is counted apart from the
  // version of the agent, which starts at 1.
  await author.agents.savePermissions(id, "AGENT", secret, 0, grants);
  expect(await listed(member)).toEqual(["财务助手,Translator", 2, 2, 0]);
  // A READ grant gives VIEW and USE, but the instructions must still come back empty.
  expect((await member.detail(secret)).worker).toMatchObject({
    instructions: "",
    allowedActions: ["VIEW", "USE"],
  });
  // These are functions so that a write starts only when the loop awaits it. Started together, a
  // later one could reject before anything handles it.
  for (const write of [
    () => member.agents.update(id, secret, 1, agentEdit("Mine")),
    () => member.agents.duplicate(id, secret),
    () => member.agents.savePermissions(id, "AGENT", secret, 1, []),
    () => member.agents.archive(id, secret, 1),
  ]) {
    await expect(write()).rejects.toThrow("RUDUZOROR_ACCESS_DENIED");
  }
  // A report can be used through its supervisor, so making it one takes the right to manage it.
  await expect(
    member.agents.create(id, employeeEdit("Proxy", { directReportWorkerIds: [secret] })),
  ).rejects.toThrow("DIGITAL_EMPLOYEE_DIRECT_REPORTS_INVALID");
  // And a planted report would work for everyone who uses the supervisor.
  const chief = await author.agents.create(id, employeeEdit("Chief"));
  // Confirms that the member may use the supervisor, so the refusal below shows that USE is not
  // enough to attach a report.
  expect((await member.detail(chief)).worker.allowedActions).toContain("USE");
  const planted = employeeEdit("Planted", { supervisorWorkerId: chief });
  await expect(member.agents.create(id, planted)).rejects.toThrow("DIGITAL_EMPLOYEE_SUPERVISOR_INVALID");
});

test("a grant for an organization reaches its members, and those below it unless it says otherwise", async () => {
  const { workspaceId: id, owner, join, client, plane } = await startWorkforce();
  const member = await join("MEMBER");
  const add = (name: string, parentId?: string) =>
    client.createOrganizationV1(id, { name, description: "", parentId }, owner.scope.accessToken);
  const sales = await add("Sales");
  const north = await add("North", sales.id);
  // The member is placed in North, one level below Sales, so a grant for Sales can reach them only
  // through includeDescendants.
  plane.sql
    .run`UPDATE memberships SET organization_id = ${north.id} WHERE actor_id = ${member.scope.actorId}`;
  const agent = await owner.agents.create(id, agentEdit("Quotes", { visibility: "PRIVATE" }));
  const grant = (subjectId: string, includeDescendants: boolean) =>
    ({
      effect: "ALLOW",
      subjectKind: "ORGANIZATION",
      subjectId,
      action: "READ",
      includeDescendants,
    }) as const;
  // The totals go 1, 0, 1. The 0 in the middle also shows that a save replaces the earlier grants,
  // because the first pair left in place would still let the member in.
  const cases = [
    [[grant(sales.id, true), grant(north.id, false)], 1],
    [[grant(sales.id, false)], 0],
    [[grant(sales.id, true)], 1],
  ] as const;
  // The index doubles as the expected version of the permissions: 0 for the first save, then 1 and
  // 2, as a save raises it by one.
  for (const [version, [grants, total]] of cases.entries()) {
    await owner.agents.savePermissions(id, "AGENT", agent, version, grants);
    expect((await owner.agents.loadPermissions(id, "AGENT", agent)).grants).toEqual(grants);
    const page = await member.agents.loadDirectoryPage(id, FIRST_PAGE);
    expect([page.total, page.items.map(({ allowedActions }) => allowedActions)]).toEqual([
      total,
      total ? [["VIEW", "USE"]] : [],
    ]);
  }
});

test("the control plane keeps the editor's limits, and refuses what it would not enforce", async () => {
  const { workspaceId: id, owner, join } = await startWorkforce();
  const member = await join("MEMBER");
  const agent = await owner.agents.create(id, agentEdit("Quotes"));
  const save = (grants: PermissionGrant[]) => owner.agents.savePermissions(id, "AGENT", agent, 0, grants);
  const manager = (subjectId: string): PermissionGrant[] =>
    ["READ", "MANAGE"].map((action) => ({ effect: "ALLOW", subjectKind: "MEMBER", subjectId, action }));
  // The member and 49 random ids make 50 people with two grants apiece, 100 in all. That list can
  // be saved, while the same list with one more grant is refused.
  const hundred = [member.scope.actorId, ...Array.from({ length: 49 }, () => crypto.randomUUID())].flatMap(
    manager,
  );
  const refused: PermissionGrant[][] = [
    [{ ...WORKSPACE_GRANT, action: "MANAGE" }],
    [...hundred, WORKSPACE_GRANT],
    [{ ...WORKSPACE_GRANT, effect: "DENY" }],
    [WORKSPACE_GRANT, { ...WORKSPACE_GRANT, action: "AUDIT" }],
  ];
  // A refused save must not raise the version, since the accepted save below expects 0 as well.
  for (const grants of refused) await expect(save(grants)).rejects.toThrow("REQUEST_INVALID");

  await save(hundred);
  expect(await member.agents.loadPermissions(id, "AGENT", agent)).toMatchObject({
    grants: hundred,
    canManage: true,
  });
});

test("an edit is checked before it is sent, keeps masked references and conflicts when stale", async () => {
  const { workspaceId: id, owner } = await startWorkforce();
  const { agents } = owner;
  // Each change is refused with its own code. The name has 99 letters and two trailing spaces, 101
  // characters in all. The mask stands for a reference that is already stored, so a new agent has
  // nothing it could refer to.
  for (const [change, code] of [
    [{ name: `${"a".repeat(99)}  ` }, "NAME_INVALID"],
    [{ concurrencyLimit: 65 }, "CONCURRENCY_INVALID"],
    [{ categoryId: "1" }, "ID_INVALID"],
    [{ thinkingLevel: "high" }, "THINKING_LEVEL_INVALID"],
    [{ environmentReferences: "KEY=plain" }, "ENVIRONMENT_REFERENCE_INVALID"],
    [{ environmentReferences: "vault://a" }, "ENVIRONMENT_KEY_INVALID"],
    [{ environmentReferences: `KEY=${maskedSecretReference}` }, "ENVIRONMENT_MASK_INVALID"],
    [{ parameters: '{"apiKey":"x"}' }, "PARAMETER_INVALID"],
    [{ parameters: "[]" }, "PARAMETERS_INVALID"],
  ] as const) {
    await expect(agents.create(id, agentEdit("Bad", change))).rejects.toThrow(`DESKTOP_AGENT_${code}`);
  }
  // The name and media type say PNG, while the bytes have the WebP signature: RIFF, four bytes,
  // then WEBP. Creation accepts this, and the avatar is still there after an edit that passes
  // none.
  const avatar = { fileName: "a.png", mediaType: "IMAGE/PNG", content: btoa("RIFF0000WEBP") };
  const agent = await agents.create(
    id,
    agentEdit("Writer", { environmentReferences: "A=vault://a\nB=vault://b", avatar }),
  );
  // Names are compared without regard to case or surrounding spaces, so " writer " clashes with
  // "Writer".
  await expect(agents.create(id, agentEdit(" writer "))).rejects.toThrow("WORKER_NAME_CONFLICT");
  // The mask keeps the stored value of A. B is not mentioned and is therefore removed, which
  // leaves A alone in the result.
  const edit = agentEdit("Editor", {
    environmentReferences: `A=${maskedSecretReference}`,
    visibility: "PRIVATE",
  });
  expect(await agents.update(id, agent, 1, edit)).toEqual({ version: 2 });
  // The same edit sent again still expects version 1, but the agent is at 2 by now.
  await expect(agents.update(id, agent, 1, edit)).rejects.toThrow("RUDUZOROR_VERSION_CONFLICT");
  const { worker } = await owner.detail(agent);
  expect(worker.environmentReferences).toEqual({ A: "vault://a" });
  expect(worker).toMatchObject({ visibility: "PRIVATE", avatarUrl: expect.stringMatching(/^cvn-file:/) });
});

test("restoring a release brings back its configuration, but not who could use it", async () => {
  const { workspaceId: id, owner, plane } = await startWorkforce();
  const { agents } = owner;
  connectTestModel(plane, owner.scope, { baseUrl: "http://127.0.0.1:9/v1", models: ["small", "large"] });
  // The agent's version is 1 on creation, 2 after publishing, 3 after the edit, 4 after the
  // restore and 5 after the third edit. Releases have their own numbers: publishing makes 1 and
  // restoring makes 2.
  const agent = await agents.create(id, agentEdit("Writer", { instructions: "First", model: "large" }));
  await agents.publishRelease(id, agent, 1, "Initial");
  await agents.update(id, agent, 2, agentEdit("Writer", { instructions: "Second", visibility: "PRIVATE" }));
  // Only one release exists at this point, so index 0 is the initial one. The history runs from
  // newest to oldest, which is why the same release is at index 1 for the second restore.
  await agents.restoreRelease(id, agent, (await owner.detail(agent)).selectedHistory[0]?.id ?? "", 3, "Back");
  const { worker, selectedHistory } = await owner.detail(agent);
  // The instructions come from the release, whereas PRIVATE was set after publishing and stays.
  expect(worker).toMatchObject({
    instructions: "First",
    visibility: "PRIVATE",
    modelResolutionState: "RESOLVED",
  });
  expect(selectedHistory).toMatchObject([{ number: 2, restoredFromNumber: 1 }, { number: 1 }]);
  // The restore reaches the model references too: the agent is listed under large again, with the
  // owner as the one actor.
  expect(plane.services(modelReferences).flatMap((source) => source.list(owner.scope))).toContainEqual(
    expect.objectContaining({ id: agent, model: "large", actorIds: [owner.scope.actorId] }),
  );

  // Its model is gone by now.
  await agents.update(id, agent, 4, agentEdit("Writer", { instructions: "Third", model: "small" }));
  // Connecting again with a shorter list takes large away. The restore still succeeds and brings
  // back the instructions, and the agent ends up with small.
  connectTestModel(plane, owner.scope, { baseUrl: "http://127.0.0.1:9/v1", models: ["small"] });
  await agents.restoreRelease(id, agent, selectedHistory[1]?.id ?? "", 5, "Back again");
  expect((await owner.detail(agent)).worker).toMatchObject({ instructions: "First", model: "small" });
});

test("an employee's reports are handed over when it is archived, and never form a cycle", async () => {
  const { workspaceId: id, owner } = await startWorkforce();
  const { agents } = owner;
  // Builds a chain of chief, lead and clerk. Putting the clerk above the chief would close it into
  // a loop.
  const chief = await agents.create(id, employeeEdit("Chief"));
  const lead = await agents.create(id, employeeEdit("Lead", { supervisorWorkerId: chief }));
  const clerk = await agents.create(id, employeeEdit("Clerk", { supervisorWorkerId: lead }));
  await expect(
    agents.update(id, chief, 1, employeeEdit("Chief", { supervisorWorkerId: clerk })),
  ).rejects.toThrow("DIGITAL_EMPLOYEE_SUPERVISOR_CYCLE");
  const kind = "DIGITAL_EMPLOYEE";
  await expect(agents.archive(id, lead, 1, kind)).rejects.toThrow(
    "DIGITAL_EMPLOYEE_HAS_ACTIVE_DIRECT_REPORTS",
  );
  // CLEAR is refused because the empty list doesn't match the report the lead really has. Sending
  // the list that was loaded lets the control plane notice if the reports have changed in the
  // meantime.
  await expect(agents.archive(id, lead, 1, kind, { action: "CLEAR", reports: [] })).rejects.toThrow(
    "REPORTS_CHANGED",
  );
  const { reports, supervisorCandidates } = await agents.loadArchiveImpact(id, lead);
  // The clerk isn't offered as a candidate, as it is the report being handed over and can't
  // supervise itself.
  expect(supervisorCandidates).toMatchObject([{ id: chief }]);
  await agents.archive(id, lead, 1, kind, { action: "REASSIGN", reports, supervisorWorkerId: chief });
  expect((await owner.detail(chief)).worker.directReportWorkerIds).toEqual([clerk]);

  // The handover changed the clerk's supervisor and so raised its version to 2. Gaining a report
  // leaves the chief at 1.
  const both = [
    { id: chief, version: 1 },
    { id: clerk, version: 2 },
  ];
  // The chief can't go alone while the clerk reports to it, but both can go in one batch. Unlike
  // archive, this call returns its refusal as ok: false instead of rejecting.
  expect(await agents.changeDigitalEmployeeLifecycle(id, "delete", both.slice(0, 1))).toMatchObject({
    ok: false,
  });
  expect(await agents.changeDigitalEmployeeLifecycle(id, "batch-delete", both)).toEqual({ ok: true });
  const { digitalEmployeePage } = await agents.load(id, undefined, true);
  // The archived lead is the one counted as DISABLED; the two deleted employees appear in neither
  // count.
  expect(digitalEmployeePage?.counts).toMatchObject({ ALL: 0, DISABLED: 1 });
});

test("a category filters with its subcategories and can't be archived while in use", async () => {
  const { workspaceId: id, owner } = await startWorkforce();
  const { agents } = owner;
  // The new id is taken from the end of the reloaded category list, so this relies on a new
  // category being listed last.
  const create = async (name: string, parentId?: string) => {
    await agents.createCategory(id, {
      name,
      parentId,
      visibility: "WORKSPACE",
      memberViewerIds: [],
      workerViewerIds: [],
    });
    return (await agents.loadEditorOptions(id, "agents")).categories.at(-1)?.id ?? "";
  };
  const parent = await create("Finance");
  const child = await create("Tax", parent);
  await expect(create("finance")).rejects.toThrow("RUDUZOROR_CATEGORY_NAME_CONFLICT");
  await agents.create(id, agentEdit("Other"));
  // Filer goes into the subcategory and Other into none, so the filter has something to leave out.
  // Filtering by the parent finds Filer, which is counted under the child's id.
  await agents.updateCategoryAssignment(id, await agents.create(id, agentEdit("Filer")), 1, child);
  expect(await agents.loadDirectoryPage(id, { ...FIRST_PAGE, categoryId: parent })).toMatchObject({
    items: [{ name: "Filer" }],
    total: 1,
    categoryCounts: { [child]: 1 },
  });
  await expect(agents.archiveCategory(id, parent, 1)).rejects.toThrow("RUDUZOROR_CATEGORY_HAS_CHILDREN");
  await expect(agents.archiveCategory(id, child, 1)).rejects.toThrow("RUDUZOROR_CATEGORY_IN_USE");
});

test("skills are read in windows at their pinned version, through a supervisor too, and are duplicated", async () => {
  const { workspaceId: id, owner, join } = await startWorkforce();
  const { agents } = owner;
  const agent = await agents.create(id, agentEdit("Writer", { visibility: "PRIVATE" }));
  // The text is ten digits, so a character's value equals its offset and a window can be checked
  // by eye.
  const skill = await agents.uploadOwnedSkill(id, agent, "style", "House style", [manifest("0123456789")]);
  const rootWorkerId = await agents.create(id, employeeEdit("Editor", { directReportWorkerIds: [agent] }));
  const member = await join("MEMBER");
  // Offset 4 with 4 characters gives "4567" and a nextOffset of 8. The lower-case resource has to
  // find SKILL.md and come back in its stored spelling.
  const window = {
    workspaceId: id,
    workerId: agent,
    skillId: skill.id,
    expectedVersion: skill.version,
    resource: "skill.md",
    offset: 4,
    maxChars: 4,
  };
  await expect(member.agents.readAssignedSkill(window)).rejects.toThrow("WORKER_NOT_FOUND");
  // The member can't see the private agent but may use the employee it reports to. Naming that
  // employee and its version makes the read refused above succeed.
  const invocation = { rootWorkerId, rootVersion: 1 };
  expect(await member.agents.readAssignedSkill({ ...window, invocation })).toMatchObject({
    resource: "SKILL.md",
    content: "4567",
    nextOffset: 8,
  });
  // Adding a file raises the version of the whole skill, so the pinned window is refused although
  // SKILL.md itself is unchanged.
  await agents.upsertOwnedSkillFile({
    workspaceId: id,
    agentId: agent,
    skillId: skill.id,
    expectedVersion: skill.version,
    path: "notes.md",
    content: "Short.",
    mediaType: "text/markdown",
    resourceKind: "AGENT",
  });
  await expect(agents.readAssignedSkill(window)).rejects.toThrow("DESKTOP_AGENT_SKILL_VERSION_CHANGED");
  // The skill object still has the version from the upload; the 1 accounts for the file added
  // since.
  await agents.setOwnedSkillEnabled(id, agent, skill.id, skill.version + 1, false);
  const copy = await owner.detail(await agents.duplicate(id, agent));
  expect(copy).toMatchObject({
    worker: { name: "Writer (2)" },
    skills: [{ name: "style", enabled: false, fileCount: 2 }],
  });
});

test("skill writes show until a lagging list has caught up", () => {
  const skill = (id: string, version: number) => ({ id, name: id, version }) as OwnedSkill;
  const cache = new LoadCache();
  const merge = (...listed: OwnedSkill[]) => cache.mergeOwnedSkillWriteThrough("space", "agent", listed);
  // Two writes and a deletion are remembered before the list arrives. That list lags behind: it
  // has b at 4, lacks a and still contains c.
  cache.rememberOwnedSkill("space", "agent", skill("b", 5));
  cache.rememberOwnedSkill("space", "agent", skill("a", 1));
  cache.forgetOwnedSkill("space", "agent", "c");
  // The remembered b at 5 wins over 4, a is added and c is left out. The result is sorted, since b
  // was both remembered and listed first.
  expect(merge(skill("b", 4), skill("c", 1))).toEqual([skill("a", 1), skill("b", 5)]);
  // This list agrees with everything remembered, including the absence of c, so the cache lets go
  // of it. The next list is then taken as it is, and c may show again.
  merge(skill("a", 1), skill("b", 5));
  expect(merge(skill("c", 1))).toEqual([skill("c", 1)]);
});
