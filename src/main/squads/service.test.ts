/*
 * Runs the squads service against the control plane that setUp starts, so that the rules of both
 * sides show up as the error codes a caller gets. setUp makes a fresh workspace with two agents,
 * and its helpers look up a squad's current version, because a command with an old one is refused.
 * Other tests cover the shared command reader, the agents directory grouped by squad and the
 * stream of member pictures.
 */
import type { SquadCommand, SquadInput } from "@corvane/client-sdk/squads/commands.ts";
import { expect, test } from "vitest";
import { startScriptedProvider } from "../../../platform/agent-runtime/testing/scriptedProvider.ts";
import { connectTestModel } from "../../../platform/control-plane/models/testing/connectTestModel.ts";
import { buildPayload, payloadReader } from "../../shared/ipc/contract.ts";
import { readSquadCommand } from "../../shared/squads/payloadFields.ts";
import { squadsRequests } from "../../shared/squads/requests.ts";
import { agentEdit, startWorkforce } from "../agents/testing/workforce.ts";
import { createWorkItemAttachmentsService } from "../workItems/attachments/service.ts";
import { createWorkItemsCore } from "../workItems/context.ts";
import { DesktopSquadsService } from "./service.ts";

/**
 * The helpers in desktopOf name writer and input before these are declared. That works because
 * they run only after setUp has returned.
 */
async function setUp() {
  const workforce = await startWorkforce();
  const { client, workspaceId } = workforce;
  // The service gets this same array on each lookup, so a test marks a squad as in use by pushing
  // its id.
  const inUse: string[] = [];

  function desktopOf(person: typeof workforce.owner) {
    const squads = new DesktopSquadsService(client, person.identity, person.agents, async () => inUse);
    const read = async (id: string) => (await squads.load(workspaceId, id)).selected ?? expect.unreachable();
    return {
      ...person,
      squads,
      read,
      // Spread into a command, this supplies the version to check against. Call it again after
      // each write, or the next command ends in RUDUZOROR_VERSION_CONFLICT.
      at: async (squadId: string) => ({ squadId, version: (await read(squadId)).version }),
      run: (command: SquadCommand) => squads.execute(workspaceId, command),
      create: (change: Partial<SquadInput> = {}, memberIds = [writer], humanMemberIds: string[] = []) =>
        squads.execute<"CREATE">(workspaceId, {
          type: "CREATE",
          input: { ...input, ...change },
          memberIds,
          humanMemberIds,
        }),
    };
  }

  const leader = await workforce.owner.agents.create(workspaceId, agentEdit("Lead"));
  const writer = await workforce.owner.agents.create(workspaceId, agentEdit("Writer"));
  const input: SquadInput = {
    name: "Crew",
    description: "",
    instructions: "Cite sources.",
    leaderId: leader,
    routingStrategy: "PARALLEL",
    visibility: "WORKSPACE",
  };
  return {
    ...workforce,
    owner: desktopOf(workforce.owner),
    join: async (...person: Parameters<typeof workforce.join>) => desktopOf(await workforce.join(...person)),
    inUse,
    input,
    leader,
    writer,
  };
}

const asMember = { type: "SET_MEMBER", role: "MEMBER", status: "ACTIVE", responsibility: "" } as const;

test("forms a squad, hands over its lead and takes members out", async () => {
  const { owner, leader, writer } = await setUp();
  // Three ids go in, but the leader is in the squad already and the capitals are the writer again,
  // so two agents come out.
  const id = await owner.create({}, [leader, writer, writer.toUpperCase()], [owner.scope.actorId]);
  const names = async () => (await owner.read(id)).members.map(({ name, role }) => `${name} ${role}`);
  expect(await names()).toEqual(["Lead LEADER", "Writer MEMBER"]);
  expect(await owner.read(id)).toMatchObject({
    version: 3,
    humanMembers: [{ actorId: owner.scope.actorId }],
  });

  // One version serves three commands. The refused dismissal leaves it current, the change of lead
  // uses it up, and the repeated dismissal then fails for its age and no longer for the missing
  // leader.
  const stale = await owner.at(id);
  const dismissal = { ...asMember, agentId: leader, status: "DISABLED" } as const;
  await expect(owner.run({ ...dismissal, ...stale })).rejects.toThrow("SQUAD_LEADER_REQUIRED");
  await owner.run({ ...asMember, ...stale, agentId: writer, role: "LEADER" });
  await expect(owner.run({ ...dismissal, ...stale })).rejects.toThrow("RUDUZOROR_VERSION_CONFLICT");
  await owner.run({ ...dismissal, ...(await owner.at(id)) });
  expect(await names()).toEqual(["Writer LEADER"]);
});

test("refuses bad commands before it writes anything", async () => {
  const { owner, workspaceId, leader, writer } = await setUp();
  const squad = await owner.at(await owner.create());
  // 98 letters and three spaces make 101 characters, but 98 after a trim. The refusal below shows
  // that the length is measured on the text as typed.
  const responsibility = `${"a".repeat(98)}   `;
  // Each attempt is a function, so that its promise starts when the loop reaches it and a
  // rejection meets a handler at once. Among the cases are a squad of nothing but its leader and a
  // name that differs from an existing one only in case.
  const cases = [
    [() => owner.create({ name: "Solo" }, [leader]), "SQUAD_MEMBER_REQUIRED"],
    [() => owner.create({ name: " " }), "DESKTOP_SQUAD_TEXT_INVALID"],
    [() => owner.create({ name: "crew" }), "SQUAD_NAME_CONFLICT"],
    [() => owner.create({ leaderId: "lead" }), "DESKTOP_SQUAD_ID_INVALID"],
    [() => owner.create({ visibility: "private" as never }), "DESKTOP_SQUAD_VISIBILITY_INVALID"],
    [() => owner.create({}, Array<string>(201).fill(writer)), "DESKTOP_SQUAD_MEMBERS_INVALID"],
    [() => owner.run({ type: "ARCHIVE", ...squad, version: -1 }), "DESKTOP_SQUAD_VERSION_INVALID"],
    [
      () => owner.run({ ...asMember, ...squad, agentId: writer, responsibility }),
      "DESKTOP_SQUAD_TEXT_INVALID",
    ],
    [
      () =>
        owner.run({
          ...squad,
          type: "SET_HUMAN_MEMBER",
          actorId: writer,
          status: "ACTIVE",
          responsibility: "",
        }),
      "DESKTOP_SQUAD_HUMAN_MEMBER_FAILED",
    ],
    [() => owner.squads.load(crypto.randomUUID()), "DESKTOP_SQUAD_WORKSPACE_SCOPE_DENIED"],
  ] as const;
  for (const [attempt, code] of cases) await expect(attempt()).rejects.toThrow(code);
  // toMatchObject compares array lengths, so the single entry proves that no refused create left a
  // squad behind, and the version that no refused command changed the first one.
  expect((await owner.squads.load(workspaceId)).squads).toMatchObject([{ version: squad.version }]);
});

test("a squad that a conversation is using can't be changed, only deleted", async () => {
  const { owner, workspaceId, inUse } = await setUp();
  const id = await owner.create();
  // Pushed in capitals, the id must still match, both where actions are hidden and where commands
  // are refused.
  inUse.push(id.toUpperCase());
  const left = ["VIEW", "USE", "MANAGE_PERMISSIONS", "DELETE"];
  const { items } = await owner.squads.loadDirectoryPage(workspaceId, { page: 1, pageSize: 10 });
  expect([items[0]?.allowedActions, (await owner.read(id)).allowedActions]).toEqual([left, left]);
  const squad = await owner.at(id);
  // ARCHIVE is in ACTIVE_SQUAD_MUTATIONS and stops at the lock. DELETE is not, and it goes through
  // with the same version, since the refused command wrote nothing.
  await expect(owner.run({ type: "ARCHIVE", ...squad })).rejects.toThrow("SQUAD_CONFIGURATION_LOCKED");
  await owner.run({ type: "DELETE", ...squad });
  await expect(owner.read(id)).rejects.toThrow("SQUAD_NOT_FOUND");
});

test("the directory counts squads by segment and organization", async () => {
  const { owner, client, workspaceId, input } = await setUp();
  const { accessToken } = owner.scope;
  const { id: organizationId } = await client.createOrganizationV1(
    workspaceId,
    { name: "Sales", description: "" },
    accessToken,
  );
  const [id, other] = [await owner.create({ organizationId }), await owner.create({ name: "研发小队" })];
  const page = (query: object) =>
    owner.squads.loadDirectoryPage(workspaceId, { page: 1, pageSize: 10, ...query });
  expect((await page({ query: "研发" })).items).toMatchObject([{ id: other }]);
  expect((await page({ organizationId })).items).toMatchObject([{ id }]);
  const counted = async () => (await owner.agents.loadOrganizationTopology(workspaceId)).squadCounts;
  expect(await counted()).toEqual({ [organizationId]: 1 });
  // The default input has no organizationId, and an update replaces that setting too, so the squad
  // leaves the organization and its count disappears instead of falling to 0.
  await owner.run({ type: "UPDATE", ...(await owner.at(id)), input });
  expect(await counted()).toEqual({});

  await owner.run({ type: "ARCHIVE", ...(await owner.at(id)) });
  // ALL leaves out archived squads: of the two, one is counted in ALL and the other in DISABLED.
  // Restoring it brings the total back to 2.
  expect(await page({ segment: "DISABLED" })).toMatchObject({
    items: [{ id }],
    counts: { ALL: 1, DISABLED: 1 },
  });
  await owner.run({ type: "RESTORE", ...(await owner.at(id)) });
  expect((await page({})).total).toBe(2);
});

test("a squad lends its agents only as far as their owners agree", async () => {
  const { owner, join, client, workspaceId, tenantId, writer } = await setUp();
  const [ann, bob] = [await join("MEMBER", "ann@example.com"), await join("MEMBER", "bob@example.com")];
  const grant = ({ scope }: typeof ann) => [
    { effect: "ALLOW", subjectKind: "MEMBER", subjectId: scope.actorId, action: "READ" } as const,
  ];
  const secret = await owner.agents.create(
    workspaceId,
    agentEdit("Secret", { permissionGrants: grant(ann) }),
  );
  const reach = async ({ read, scope }: typeof ann, id: string, workerId: string) =>
    client.getWorkbenchSquadMemberV1(
      tenantId,
      workspaceId,
      id,
      workerId,
      `"${(await read(id)).version}"`,
      scope.accessToken,
    );

  // Ann may read the agent but not the squad, Bob the squad but not the agent. So Ann doesn't find
  // the squad, while Bob sees the agent through it, with its instructions left empty.
  const sponsored = await owner.create({ permissionGrants: grant(bob) }, [secret]);
  await expect(ann.read(sponsored)).rejects.toThrow("SQUAD_NOT_FOUND");
  expect(await reach(bob, sponsored, secret)).toMatchObject({
    name: "Secret",
    configuration: { instructions: "" },
  });
  await expect(reach(bob, sponsored, writer)).rejects.toThrow("WORKER_NOT_FOUND");
  await expect(bob.run({ type: "ARCHIVE", ...(await bob.at(sponsored)) })).rejects.toThrow(
    "RUDUZOROR_ACCESS_DENIED",
  );

  const borrowed = await ann.create({ name: "Borrowed" });
  // Ann can read Secret through her own grant, but that is not enough to lend it on to a squad of
  // hers.
  await expect(ann.run({ ...asMember, ...(await ann.at(borrowed)), agentId: secret })).rejects.toThrow(
    "SQUAD_MEMBER_NOT_SHAREABLE",
  );
  // With no grants left, Writer is out of reach through Ann's squad too. The presence projection
  // yields only WORKING, IDLE or OFFLINE, so DELETED is the record's own value, passed through
  // unchanged.
  await owner.agents.savePermissions(workspaceId, "AGENT", writer, 0, []);
  await expect(reach(ann, borrowed, writer)).rejects.toThrow("WORKER_NOT_FOUND");
  expect((await ann.read(borrowed)).members.map(({ presence }) => presence)).toEqual(["IDLE", "DELETED"]);
});

test("an agent that is created in a squad stays there when one of its skills fails", async () => {
  const { owner, workspaceId } = await setUp();
  const id = await owner.create();
  const skill = (name: string, path = "SKILL.md") => ({
    name,
    description: "Helps.",
    files: [
      { path, mediaType: "text/markdown", content: btoa(`---\nname: ${name}\ndescription: Helps.\n---\n`) },
    ],
  });
  // The second draft's path leads out of the skill's folder and fails once the agent exists and
  // the first skill is stored. The result reports this with a flag instead of an error, and the
  // third skill isn't there either.
  const { agentId, skillUploadFailed } = await owner.squads.execute<"CREATE_AGENT">(workspaceId, {
    type: "CREATE_AGENT",
    ...(await owner.at(id)),
    input: agentEdit("Checker"),
    responsibility: " Review ",
    skillDrafts: [skill("first"), skill("second", "../escape.md"), skill("third")],
  });
  expect(skillUploadFailed).toBe(true);
  expect(
    await owner.squads.loadMemberDetail(workspaceId, id, agentId, (await owner.read(id)).version),
  ).toMatchObject({
    member: { name: "Checker", responsibility: "Review" },
    skills: ["first"],
  });
});

test("a model proposes a leader, which becomes a private agent", async () => {
  const { owner, plane, workspaceId, writer } = await setUp();
  const proposal = { name: "Editor", description: "Leads.", instructions: "Delegate." };
  // Handed out in order; after the last one the provider answers with empty text. Prose and an
  // empty object are no proposal, but JSON inside a code fence is, so the fence must not get in
  // the way of reading it.
  const answers = ["No idea.", "{}", `\`\`\`json\n${JSON.stringify(proposal)}\n\`\`\``];
  using provider = await startScriptedProvider(() => answers.shift() ?? "");
  const request = { mode: "from_members", requirement: "", memberIds: [writer], locale: "en-US" } as const;
  const generate = () =>
    owner.run({ type: "GENERATE_LEADER", ...request, provider: "CUSTOM", modelId: "swift" });
  await expect(generate()).rejects.toThrow("MODEL_NOT_AVAILABLE");
  connectTestModel(plane, owner.scope, { baseUrl: provider.baseUrl, models: ["swift"] });
  await expect(generate()).rejects.toThrow("SQUAD_LEADER_GENERATION_INVALID");
  expect(await generate()).toEqual({ ok: true, leader: proposal });

  const { agent } = await owner.squads.execute<"CREATE_GENERATED_LEADER">(workspaceId, {
    type: "CREATE_GENERATED_LEADER",
    ...proposal,
    model: "swift",
  });
  expect((await owner.detail(agent.id)).worker).toMatchObject({
    ...proposal,
    model: "swift",
    visibility: "PRIVATE",
  });
});

test("the agents directory lists an agent under each squad that the caller sees", async () => {
  const { owner, join, workspaceId, writer } = await setUp();
  const loner = await owner.agents.create(workspaceId, agentEdit("Alone"));
  await owner.create({ name: "Bids" });
  await owner.create({ name: "Secret", leaderId: writer, visibility: "PRIVATE" }, [loner]);
  async function rows({ agents }: Pick<typeof owner, "agents">, page = 1) {
    const { items, itemSquads } = await agents.loadDirectoryPage(workspaceId, {
      page,
      pageSize: 3,
      groupBySquad: true,
    });
    return items.map(({ name }, index) => `${itemSquads?.[index]?.name ?? "-"}/${name}`);
  }
  // Three agents make four rows, since Writer is listed under both squads. A page of 3 counts rows
  // and not agents, so the fourth row is on page 2.
  expect([await rows(owner), await rows(owner, 2)]).toEqual([
    ["Bids/Lead", "Bids/Writer", "Secret/Writer"],
    ["Secret/Alone"],
  ]);
  // A new member doesn't see the private squad, so Writer loses its second row and Alone is listed
  // under no squad.
  expect(await rows(await join("MEMBER"))).toEqual(["Bids/Lead", "Bids/Writer", "-/Alone"]);
});

const target = { squadId: "s", version: 1 };
const draft = { name: "", description: "", files: [] };
const newAgent = { type: "CREATE_AGENT", ...target, input: {}, responsibility: "" };
const leader = { type: "CREATE_GENERATED_LEADER", name: "", description: "", instructions: "", model: "" };

// Each pair is a command and whether it can be read; values may be empty, as the keys are what
// counts. An extra key is refused, and so is one that is present but undefined. A type named like
// a property that objects inherit must not pass as known. 20 skill drafts are read and 21 are not.
test.each([
  [{ type: "ARCHIVE", ...target }, true],
  [{ type: "ARCHIVE", ...target, input: {} }, false],
  [{ type: "constructor" }, false],
  [{ ...leader, organizationId: "o" }, true],
  [{ ...leader, organizationId: undefined }, false],
  [{ ...newAgent, skillDrafts: Array(20).fill(draft) }, true],
  [{ ...newAgent, skillDrafts: Array(21).fill(draft) }, false],
])("reads the keys of command %#", (command, isValid) => {
  const read = () => readSquadCommand(command);
  if (isValid) expect(read()).toEqual(command);
  else expect(read).toThrow("IPC_PAYLOAD_INVALID");
});

test("editor options are requested unless the page turns them off", () => {
  const { load } = squadsRequests.requests;
  // toStrictEqual also fails on a key that holds undefined, so this shows that the option is left
  // out altogether. An explicit null is what becomes false.
  expect(buildPayload(load, ["w"])).toStrictEqual({ workspaceId: "w", selectedSquadId: "" });
  expect(buildPayload(load, ["w", "s", null])).toMatchObject({ includeEditorOptions: false });
  const withoutValue = { workspaceId: "w", selectedSquadId: "", includeEditorOptions: undefined };
  expect(() => payloadReader(load).read(withoutValue, [], false)).toThrow("IPC_PAYLOAD_INVALID");
});

test("a member's picture is served through a squad that it belongs to and that the viewer may see", async () => {
  const { owner, join, client, plane, workspaceId, leader } = await setUp();
  const avatar = { fileName: "a.png", mediaType: "image/png", content: btoa("RIFF0000WEBP") };
  const painter = await owner.agents.create(workspaceId, agentEdit("Painter", { avatar }));
  const [crew, hidden, other] = [
    await owner.create({}, [painter]),
    await owner.create({ name: "Hidden", visibility: "PRIVATE" }, [painter]),
    await owner.create({ name: "Other" }),
  ];
  const { identity } = await join("MEMBER");
  const core = createWorkItemsCore({ client, identity, workspaceClient: () => client } as never);
  const files = createWorkItemAttachmentsService({
    core,
    baseUrl: plane.baseUrl(),
    fetchImpl: fetch,
  } as never);
  const picture = await files.streamSquadMemberAvatar(workspaceId, crew, painter);
  expect([picture.headers.get("Content-Type"), await picture.text()]).toEqual(["image/png", "RIFF0000WEBP"]);
  // The refused cases are a squad the viewer can't see, a squad that Painter isn't in, and Lead,
  // which was created without a picture here. They share a 404 with an empty body, so the answer
  // doesn't give away which reason applied.
  for (const [squadId, workerId] of [
    [hidden, painter],
    [other, painter],
    [crew, leader],
  ] as const) {
    const refused = await files.streamSquadMemberAvatar(workspaceId, squadId, workerId);
    expect([refused.status, await refused.text()]).toEqual([404, ""]);
  }
});
