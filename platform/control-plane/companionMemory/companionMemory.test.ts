/*
 * Runs companion memory through the SDK client against a started test workspace: whole-list
 * writes, syncing, edits, and learning from what a member says. `setUp` gives each test its own
 * workspace with two callers, the second a viewer, each bound to an access token. State passes
 * from step to step through the stored list and its version, which the tests read back. `setUp`
 * connects no model, so what is learned here comes from explicit wording such as "Remember that".
 */
import { parseDigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import type { CompanionMemoryRequest } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import { parseMemoryLibraryPage } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";

const AT = "2026-05-04T08:00:00.000Z";

async function setUp() {
  const { client, scope, addMember, wait } = await startTestWorkspace();
  const { workspaceId } = scope;
  const as = ({ accessToken }: { readonly accessToken: string }) => ({
    // The answer is typed as `never`, which fits any parser or matcher without a further cast.
    // Nothing checks its shape here, so a test has to do that itself.
    ask: (request: CompanionMemoryRequest) =>
      client.requestCompanionMemoryV1(workspaceId, request as never, accessToken) as Promise<never>,
    // The list comes as JSON text inside the answer. Running each fact through the SDK's parser
    // makes a badly formed one fail the read.
    read: async () => {
      const { memories, version } = await client.getTodayCompanionMemoriesV1(workspaceId, accessToken);
      return { facts: (JSON.parse(memories) as unknown[]).map(parseDigitalCompanionMemory), version };
    },
    // The version goes out as a quoted tag, and 0 stands for a member who has no stored memory
    // yet.
    write: (facts: readonly object[], version: number) =>
      client.updateTodayCompanionMemoriesV1(
        workspaceId,
        `"${version}"`,
        { memories: JSON.stringify(facts) },
        accessToken,
      ),
    // `known` maps fact ids to revisions, so `{}` asks for the whole list.
    sync: (known: object) =>
      client.syncTodayCompanionFactsV1(workspaceId, { known: JSON.stringify(known) }, accessToken),
  });
  const fact = (id: string, content = `Fact ${id}`) => ({
    id,
    kind: "preference",
    status: "active",
    scope: "workspace",
    workspaceId,
    summary: content,
    content,
    memoryKey: `preference:${id}`,
    confidence: 1,
    reasonCode: "EXPLICIT_REQUEST",
    source: "user-edited",
    pinned: false,
    learnedAt: AT,
    updatedAt: AT,
    lastConfirmedAt: AT,
    recallCount: 0,
    expiresAt: "2026-06-04T08:00:00.000Z",
    sourceSessionId: "session",
    sourceSequence: 1,
  });
  return { member: as(scope), other: as(addMember("VIEWER")), fact, wait };
}

/**
 * `version` is the one the user was looking at. A fact that changed in a later version can't be
 * edited with it.
 */
const edit = (version: number, edits: readonly object[], forgetIds: readonly string[] = []) =>
  ({ operation: "edit", version, edits, forgetIds }) as unknown as CompanionMemoryRequest;

test("a member's facts are sent once, and to nobody else", async () => {
  const { member, other, fact } = await setUp();
  await member.write([fact("a1"), fact("b1")], 0);
  // The first write made version 1, so a second one tagged 0 is refused before its empty list can
  // delete anything.
  await expect(member.write([], 0)).rejects.toMatchObject({ status: 409 });
  const { manifest, changed, version } = await member.sync({});
  expect(JSON.parse(changed)).toHaveLength(2);
  // With its own manifest sent back, every revision matches: nothing is returned, and the version
  // stays, since nothing was stored.
  expect(await member.sync(JSON.parse(manifest) as object)).toEqual({ manifest, changed: "[]", version });
  expect(await other.read()).toEqual({ facts: [], version: 0 });
});

test("an edit is made once, and conflicts only with a change of the same fact", async () => {
  const { member, fact } = await setUp();
  await member.write([fact("a1"), fact("b1"), fact("c1")], 0);
  const change = edit(1, [{ id: "a1", summary: "Tea", content: "Drinks tea" }]);
  await member.ask(change);
  // The answer may have been lost.
  await member.ask(change);
  // The facts were written in version 1 and the edit made version 2. The repeat found its values
  // already in force and stored nothing.
  expect((await member.read()).version).toBe(2);
  // Version 1 is out of date for the list but not for b1, which last changed in 1. The fact a1
  // changed in 2, so the next request conflicts.
  await member.ask(edit(1, [{ id: "b1", content: "Changed too" }]));
  await expect(member.ask(edit(1, [{ id: "a1", content: "Drinks coffee" }]))).rejects.toMatchObject({
    status: 409,
  });

  // Forgetting isn't held against the version: a1 goes although it changed after version 1.
  await member.ask(edit(1, [], ["a1"]));
  // Version 9 is ahead of the list, so a version conflict can't be the reason here; the edit is
  // refused because a1 is forgotten.
  await expect(member.ask(edit(9, [{ id: "a1", content: "Still here" }]))).rejects.toMatchObject({
    status: 409,
  });
  // An older copy from another desktop brings nothing back.
  const { facts, version } = await member.read();
  // The tag is current, so the write itself succeeds, and the forgotten a1 has to survive inside
  // it.
  await member.write(
    facts.map((memory) => (memory.id === "a1" ? fact("a1") : memory)),
    version,
  );
  expect((await member.read()).facts.find(({ id }) => id === "a1")).toMatchObject({ forgotten: true });
});

test("without a model, the companion learns and forgets what it is asked to, also while learning is paused", async () => {
  const { member } = await setUp();
  const learn = (sourceSequence: number, text: string) =>
    member.ask({ operation: "learn", sourceSessionId: "s", turns: [{ sourceSequence, text }] });
  await learn(1, "请记住：我的周报用表格写");
  // Same session and sequence as before, so this is the same turn; the memory version is still 1
  // below.
  await learn(1, "请记住：我的周报用表格写");
  await learn(2, "How is the weather?");
  expect((await member.read()).facts.map(({ content }) => content)).toEqual(["我的周报用表格写"]);

  // The two search words stand in the other order than in the fact, and still find it.
  const page = await member.ask({
    operation: "library-page",
    locale: "zh-CN",
    query: { page: 1, pageSize: 10, category: "all", search: "表格 周报", sort: "updated_desc" },
  });
  expect(parseMemoryLibraryPage(page)).toMatchObject({ total: 1, memoryVersion: 1 });

  await learn(3, "忘掉你知道的关于周报的一切");
  // Learning is switched under a version of its own: 0 is accepted although the memory has already
  // reached version 1.
  await member.ask({ operation: "set-learning", enabled: false, version: 0 });
  await learn(4, "Remember that I like trains");
  // This wording doesn't remove the fact, as the profile below shows; "Forget what you know about"
  // does.
  await learn(5, "Forget the trains");
  const state = () => member.ask({ operation: "state", locale: "zh-CN" });
  expect(await state()).toMatchObject({ learningEnabled: false, version: 1, profile: "I like trains" });
  await learn(6, "Forget what you know about the trains");
  expect(await state()).toMatchObject({ dreamingProfile: null });
});

test("a past message, learned from long after, undoes nothing that the member has said since", async () => {
  const { member } = await setUp();
  const LONG_AGO = "2001-05-04T08:00:00.000Z";
  const learn = (sourceSequence: number, text: string) =>
    member.ask({ operation: "learn", sourceSessionId: "s", turns: [{ sourceSequence, text }] });
  const learnLater = (sequence: number, text: string, occurredAt: string, session = "s") => {
    // The session's own name stands between the prefix and a 64-character part, and a learned fact
    // carries just that name as its source.
    const sourceSessionId = `desktop-history:${session}:${"a".repeat(64)}`;
    const turns = [{ sourceSequence: sequence, text, occurredAt }];
    return member.ask({ operation: "learn-history", sourceSessionId, turns });
  };
  // Superseded and forgotten facts stay in the list, so they are filtered out here.
  const known = async () =>
    (await member.read()).facts.flatMap((fact) =>
      fact.status === "active" && !fact.forgotten ? [fact.content] : [],
    );
  await learn(1, "Remember that I like tea");
  await learn(2, "Remember that I don't like tea");
  await learn(3, "Remember that I work in Berlin");
  await learn(4, "Forget what you know about Berlin");
  await learnLater(1, "Remember that I like tea", LONG_AGO);
  await learnLater(1, "Remember that I like tea", LONG_AGO, "other");
  await learnLater(2, "Remember that I work in Berlin", LONG_AGO, "other");
  await learnLater(3, "Forget everything about me", LONG_AGO, "other");
  expect(await known()).toEqual(["I don't like tea"]);
  await learnLater(1, "Remember that I own a boat", LONG_AGO, "third");
  // `replace` changes the first "08", which is the hour. The request thus comes an hour after the
  // boat and takes it away, but leaves the newer statement about tea.
  await learnLater(2, "Forget everything about me", LONG_AGO.replace("08", "09"), "third");
  expect(await known()).toEqual(["I don't like tea"]);
  await learnLater(4, "Remember that I go by train", LONG_AGO, "other");
  expect((await member.read()).facts.at(-1)).toMatchObject({
    content: "I go by train",
    sourceSessionId: "other",
  });
});
