/*
 * The tests drive a digital employee through the client calls that people use and then look at
 * what comes back: search hits, the context prepared for a question, the prompt of a queued task,
 * or the verdict on a reply. Each test gets its own workforce and employee from `startEmployee`,
 * so nothing carries over between them. Documents are processed in the background, which is why
 * uploads wait for an event and later checks poll. Where the client calls can't produce a state,
 * such as text from an earlier reading or rows that await a migration, the tests write to the
 * plane's database directly and then read the outcome through the client again.
 */
import type { KnowledgeFileInput } from "@corvane/client-sdk/agents/inputs.ts";
import { setImmediate } from "node:timers/promises";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { attachmentEvidenceLocatorFromCitation } from "@corvane/client-sdk/files/evidence.ts";
import { ASKED_BEFORE_MARKER } from "@corvane/client-sdk/workbench/delegates.ts";
import { withBackground } from "@corvane/client-sdk/workbench/promptContext.ts";
import { expect, test, vi } from "vitest";
import { startScriptedProvider } from "../../../../platform/agent-runtime/testing/scriptedProvider.ts";
import { knowledgeProcessor } from "../../../../platform/control-plane/agents/knowledge/processor.ts";
import { employeeMemory } from "../../../../platform/control-plane/agents/memory/memory.ts";
import { agentRuns } from "../../../../platform/control-plane/agents/runs/runs.ts";
import { rereadingMigrations } from "../../../../platform/control-plane/documents/text/rereading.ts";
import { subscribeToEvents } from "../../../../platform/control-plane/events/eventLog.ts";
import { claimNext } from "../../../../platform/control-plane/executions/leases.ts";
import { actAs } from "../../../../platform/control-plane/executions/queue.ts";
import { SANDBOX_RUNTIME_ID } from "../../../../platform/control-plane/executions/sandboxRuntime.ts";
import {
  executionQueue,
  executionResources,
  type ExecutionTask,
} from "../../../../platform/control-plane/executions/services.ts";
import { testTask, testWorker } from "../../../../platform/control-plane/executions/testing/tasks.ts";
import { connectTestModel } from "../../../../platform/control-plane/models/testing/connectTestModel.ts";
import { applyPurposeSettings } from "../../../../platform/control-plane/models/purposes.ts";
import { selectRuns } from "../../../../platform/control-plane/orchestrations/runs/store.ts";
import {
  createFlows,
  graphOf,
} from "../../../../platform/control-plane/orchestrations/runs/testing/flows.ts";
import { fragment } from "../../../../platform/control-plane/storage/fragments.ts";
import { workItemRecords } from "../../../../platform/control-plane/workItems/services.ts";
import { STOPPED_FOR_GOOD } from "../../agentRuntime/agentSession.ts";
import { employeeEdit, startWorkforce } from "../testing/workforce.ts";

/**
 * Two headed sections become two chunks, numbered 0 and 1, and many tests count on that. The
 * amount in bold matters as well: it turns into a term of the source's graph, and its presence in
 * a context shows that the first section was recalled.
 */
const HANDBOOK = `# 员工手册
## 差旅报销
出差住宿每晚不超过**五百元**，发票须在三十天内提交。
## Holidays
Everybody gets twenty days of paid leave.`;

/**
 * Gives a test a running workforce with one employee at version 1, plus `upload`, which returns
 * only when the document has been processed. What the workforce offers is passed on, so a test can
 * take `plane`, `client` or `wait` from the same call.
 */
async function startEmployee() {
  const workforce = await startWorkforce();
  const { plane, owner, workspaceId: id } = workforce;
  const { agents } = owner;
  const employee = await agents.create(id, employeeEdit("小周"));
  async function upload(text: string, change?: Partial<KnowledgeFileInput>) {
    // Any processed source resolves this promise, not just the one being uploaded. Uploads must
    // therefore run one after another; two at once could each return on the other's event.
    const processed = Promise.withResolvers<void>();
    // The subscription has to exist before the upload starts, or a quick processor could finish
    // unheard and the promise would never resolve.
    const stop = subscribeToEvents(plane, ({ envelope }) => {
      if (envelope.eventType === "KnowledgeSourceProcessed") processed.resolve();
    });
    const content = Buffer.from(text).toString("base64");
    // `change` is spread last, so a test can replace any default. The media type is in mixed case
    // on purpose of coverage: it has to be recognised whatever its case.
    const file = { fileName: "a.md", displayName: "手册", mediaType: "Text/Markdown", content, ...change };
    await agents.uploadKnowledgeSource(id, employee, file);
    // An unreadable document also ends in this event, so a failed source is returned like any
    // other and the test can look at its status.
    await processed.promise.finally(stop);
    // One item is enough because the newest source heads the list. With several uploads in one
    // test, another order would hand back the wrong source.
    const query = { query: "", page: 1, pageSize: 1, locale: "zh-CN" };
    const [source] = (await agents.digitalEmployeeKnowledgeSources(id, employee, query)).items;
    if (!source) throw new Error("No source was registered.");
    return source;
  }
  return { ...workforce, agents, id, employee, upload };
}

test("a document is found in Chinese and English, as edited, until it is archived", async () => {
  const { agents, id, employee, upload } = await startEmployee();
  const expired = {
    uploadId: id,
    uploadUri: `/v1/files/uploads/${id}/content`,
    expiresAt: "",
    maximumLength: 1000,
  };
  const source = await upload(HANDBOOK, { authorization: expired });
  const search = async (query: string) => (await agents.testKnowledgeRetrieval(id, employee, query, 5)).hits;
  // The last entry of the heading path names the section itself, so hits can be compared by title
  // instead of by their whole text.
  const found = async (query: string) => (await search(query)).map(({ headingPath }) => headingPath.at(-1));
  // The chunk's full text is passed as the excerpt. A locator comes back only when that text can
  // be traced to the file.
  const cited = async (query: string) =>
    (await search(query)).map((hit) =>
      attachmentEvidenceLocatorFromCitation({ ...hit, excerpt: hit.content }),
    );
  // The word for the lodging fee doesn't occur in the handbook as a whole, only its first two
  // characters do. A match on the unbroken phrase would find nothing, so the search has to work
  // with smaller pieces.
  expect(await found("住宿费能报销多少？")).toEqual(["差旅报销"]);
  // Quotes, OR and the star are operators in many full-text query languages. Here they must count
  // as ordinary typing and neither break the query nor widen it to the other section.
  expect(await found('How many "holiday" OR days* do I get?')).toEqual(["Holidays"]);
  // Ordinals start at zero, so the second of two chunks has ordinal 1.
  expect(await cited("leave")).toMatchObject([{ chunkOrdinal: 1, sourceChunkCount: 2 }]);
  const [chunk] = await agents.listKnowledgeChunks(id, source.id);
  // The edit expects version 1 and leaves the chunk at version 2. That is why the deletion after
  // it, which still names version 1, is refused and the chunk stays.
  await agents.updateKnowledgeChunk(id, source.id, chunk?.id ?? "", 1, "高铁限二等座。");
  await expect(agents.deleteKnowledgeChunk(id, source.id, chunk?.id ?? "", 1)).rejects.toThrow(
    "VERSION_CONFLICT",
  );
  // The old wording is gone from the index and the new one is in it, while the chunk keeps its
  // heading.
  expect([await found("住宿"), await found("高铁")]).toEqual([[], ["差旅报销"]]);
  // The file doesn't hold what was edited.
  expect(await cited("高铁")).toEqual([undefined]);

  const term = (await agents.getKnowledgeSourceGraph(id, source.id)).nodes.find(
    ({ type }) => type === "TERM",
  );
  await agents.reviewKnowledgeGraphNode(id, term?.id ?? "", 1, "ACTIVE");
  expect((await agents.getKnowledgeSourceGraph(id, source.id)).nodes).toContainEqual(
    expect.objectContaining({ label: "五百元", status: "ACTIVE" }),
  );
  // Taken together, the changes since the upload have moved the source on by one version, so the
  // number that the upload returned would be out of date here.
  await agents.archiveKnowledgeSource(id, source.id, source.version + 1);
  expect(await found("高铁")).toEqual([]);
  // Work on an employee's documents doesn't count as a change to the employee, which is still at
  // version 1.
  expect(await agents.changeDigitalEmployeeLifecycle(id, "delete", [{ id: employee, version: 1 }])).toEqual({
    ok: true,
  });
});

test("an employee's documents are read again, except for what people have put right", async () => {
  const { plane, agents, id, upload } = await startEmployee();
  // The awaits inside the array run in order, so the second upload starts only after the first has
  // been processed.
  const [edited, plain] = [await upload(HANDBOOK), await upload(HANDBOOK, { displayName: "plain" })];
  const shortened = await upload(HANDBOOK, { displayName: "shortened" });
  const [kept, last] = await agents.listKnowledgeChunks(id, shortened.id);
  // What remains of this source is an untouched chunk at version 1. The only trace of a person's
  // work is the missing chunk, and reading the file again would bring it back.
  await agents.deleteKnowledgeChunk(id, shortened.id, last?.id ?? "", 1);
  const contents = async (source: string) =>
    (await agents.listKnowledgeChunks(id, source)).map(({ content }) => content);
  const original = await contents(plain.id);
  const [chunk] = await agents.listKnowledgeChunks(id, edited.id);
  await agents.updateKnowledgeChunk(id, edited.id, chunk?.id ?? "", 1, "高铁限二等座。");
  // Stands in for text from an earlier reading. The condition on the version spares the edited
  // chunk, which is at version 2, and the shortened source is left out so that its remaining text
  // can be compared with what it was.
  plane.sql.run`UPDATE knowledge_chunks SET content = 'as it used to be read'
    WHERE version = 1 AND source_id <> ${shortened.id}`;
  // The migration puts the sources on the list of those to read again, and `resume` makes the
  // running processor take up that list. The count reaches zero when it has dealt with them all.
  plane.database.exec(rereadingMigrations("knowledge_sources").readAllAgain);
  plane.service(knowledgeProcessor).resume();
  const left = () => plane.sql.get`SELECT count(*) AS count FROM knowledge_sources_to_read_again`?.["count"];
  await vi.waitFor(() => expect(left()).toBe(0));
  expect(await contents(plain.id)).toEqual(original);
  // One edited chunk protects the whole source: its second chunk keeps the old text too, instead
  // of being mixed with a new reading.
  expect(await contents(edited.id)).toEqual(["高铁限二等座。", "as it used to be read"]);
  expect(await contents(shortened.id)).toEqual([kept?.content]);
});

test("a document's old text stays whole when reading it again is cut short", async () => {
  const { plane, agents, id, upload } = await startEmployee();
  // Each day becomes a chunk of its own. With 500 of them, reading again takes long enough to be
  // interrupted halfway.
  const long = await upload(Array.from({ length: 500 }, (_, day) => `# Day ${day}\nSunny`).join("\n"));
  plane.sql.run`UPDATE knowledge_chunks SET content = 'Rainy'`;
  plane.database.exec(rereadingMigrations("knowledge_sources").readAllAgain);
  const processor = plane.service(knowledgeProcessor);
  processor.resume();
  const isUnderWay = () => plane.sql.get`SELECT 1 FROM knowledge_chunks WHERE content = 'Sunny'`;
  // Looking once per turn of the event loop catches the moment when the first new chunk is in the
  // table. `vi.waitFor` pauses between its looks, and the work could be over by then.
  while (!isUnderWay()) await setImmediate();
  await processor.stop();
  // New chunks had already been written when the processor stopped, yet the list shows the old
  // text in full, with no mixture of the two. The source also stays on the list, so that a later
  // run can finish it.
  const contents = (await agents.listKnowledgeChunks(id, long.id)).map(({ content }) => content);
  expect(contents).toEqual(Array(500).fill("Rainy"));
  expect(plane.sql.get`SELECT count(*) AS count FROM knowledge_sources_to_read_again`).toEqual({ count: 1 });
});

test("a source is recalled only for those whom its access names, and a broken one says why", async () => {
  const { plane, agents, id, employee, upload, join } = await startEmployee();
  const member = await join("MEMBER");
  const source = await upload(HANDBOOK, { access: { visibility: "OWNER", actorIds: [] } });
  // The member asks here, not the owner who uploaded the handbook. `isReadByOthers` tells whether
  // the answer will be seen by more people than the one who asks.
  const context = (isReadByOthers = false) =>
    member.agents.prepareDigitalEmployeeContext(id, employee, "住宿标准", undefined, isReadByOthers);
  expect(await context()).not.toContain("五百元");
  await expect(member.agents.listKnowledgeChunks(id, source.id)).rejects.toThrow("RUDUZOROR_ACCESS_DENIED");
  await agents.updateKnowledgeSourceAccess(id, source.id, source.version, "CUSTOM", [member.scope.actorId]);
  expect(await context()).toContain("五百元");
  // Naming the member opens the source to that member alone. An answer that others read may not
  // use it, even though the one who asks has access.
  expect(await context(true)).not.toContain("五百元");
  const { scope } = member;
  // Queues a task for the employee and gathers what the resource providers supply for it. Turning
  // the result into one string lets a test look for a passage without knowing which provider it
  // came from.
  const given = (source: Pick<ExecutionTask, "source" | "workItemId">) => {
    const worker = { ...testWorker, id: employee, kind: "DIGITAL_EMPLOYEE" } as const;
    const task = testTask("住宿标准", { worker, runtimeId: SANDBOX_RUNTIME_ID, ...source });
    const execution = plane.service(executionQueue).enqueue({ ...scope, locale: "zh-CN" }, task);
    return JSON.stringify(plane.services(executionResources).map((resolve) => resolve(execution, worker)));
  };
  expect(given({ source: { type: "CONVERSATION", id } })).toContain("五百元");
  const { id: workItemId } = plane
    .service(workItemRecords)
    .create(actAs(plane, { ...scope, locale: "zh-CN" }), { title: "出差" });
  // The same person and question as before, but a work item counts as a place that others read.
  // The employee gets a hint to ask in a conversation of one's own instead of the passage.
  const answer = given({ source: { type: "WORK_ITEM", id: workItemId }, workItemId });
  expect(answer).not.toContain("五百元");
  expect(answer).toContain("in a conversation of one's own");
  expect(await upload("no book", { mediaType: "application/epub+zip" })).toMatchObject({
    status: "FAILED",
    failureCode: "KNOWLEDGE_SOURCE_UNREADABLE",
  });
  // A source that couldn't be read is still mentioned in the context, so the employee can tell a
  // gap in its knowledge from a subject that nobody has documented.
  expect(await context()).toMatch(/\(not read/);
});

test("an employee knows what is asked within a long mail, also one in the work item", async () => {
  const { plane, owner, id, employee, upload } = await startEmployee();
  // These sections share their words with the beginning of the mail. They compete with the lodging
  // section, which answers the one question at the end.
  const rules = Array.from({ length: 20 }, (_, index) => `## ${index}\nword${index}`);
  await upload([HANDBOOK, ...rules].join("\n"));
  // 280 words come before the question. A search that used just the beginning of the mail, or
  // weighed its words alike, would return the numbered sections and miss the handbook.
  const words = Array.from({ length: 280 }, (_, index) => `word${index}`).join(" ");
  const mail = `${words}\n住宿标准是多少？`;
  const requester = { ...owner.scope, locale: "zh-CN" } as const;
  const { id: workItemId } = plane
    .service(workItemRecords)
    .create(actAs(plane, requester), { title: "Mail", description: mail });
  const worker = { ...testWorker, id: employee, kind: "DIGITAL_EMPLOYEE" } as const;
  const given = (prompt: string, more: Pick<ExecutionTask, "source" | "workItemId">) => {
    const task = testTask(prompt, { worker, runtimeId: SANDBOX_RUNTIME_ID, ...more });
    const execution = plane.service(executionQueue).enqueue(requester, task);
    return JSON.stringify(plane.services(executionResources).map((resolve) => resolve(execution, worker)));
  };
  expect(given(mail, { source: { type: "CONVERSATION", id } })).toContain("五百元");
  const inItem = { source: { type: "WORK_ITEM", id: workItemId }, workItemId } as const;
  // Here the mail is background to a short request that says nothing about lodging. The question
  // has to be found in the background.
  expect(given(withBackground(mail, "Please reply"), inItem)).toContain("五百元");
});

test("what an employee knows for a question stands with that, and its instructions stay the same", async () => {
  const { plane, owner, id, employee, upload } = await startEmployee();
  await upload(HANDBOOK);
  plane.sql.run`UPDATE workspaces SET has_sandbox = 1`;
  const worker = { ...testWorker, id: employee, kind: "DIGITAL_EMPLOYEE" } as const;
  // The first task is still claimed when the second one is, so the runtime needs two slots. With
  // one, the second claim would have no room.
  const computer = { logicalRuntimeId: SANDBOX_RUNTIME_ID, readiness: "READY", totalSlots: 2 };
  // Queueing and claiming directly after each other makes sure that the claim returns the task for
  // this question.
  const ask = (question: string) => {
    const task = testTask(question, {
      worker,
      runtimeId: SANDBOX_RUNTIME_ID,
      source: { type: "CONVERSATION", id },
    });
    plane.service(executionQueue).enqueue({ ...owner.scope, locale: "zh-CN" }, task);
    return plane.transaction(() => ({ claimed: claimNext(plane, computer as never) })).claimed;
  };
  const [hotel, other] = [ask("住宿标准"), ask("Hello")];
  expect(hotel?.prompt).toContain("五百元");
  // The passage belongs to the prompt of its own question. If it went into the instructions, they
  // would differ between the two tasks, of which only one is about lodging.
  expect(hotel?.instructions).toBe(other?.instructions);
});

test("an employee knows what a question is about that goes on from another one, and what a new one is about", async () => {
  const { agents, id, employee, upload } = await startEmployee();
  const places = Array.from({ length: 20 }, (_, index) => `Place${index}`);
  // 17 rules for 20 places make 340 sections with the same body. Only the headings tell them
  // apart, so a hit needs both the right rule and the right place.
  const rules = ["Parental leave", "Pension", ...Array.from({ length: 15 }, (_, index) => `Rule${index}`)];
  await upload(
    rules.map((rule) => places.map((place) => `## ${rule} ${place}\nAgreed.`).join("\n")).join("\n"),
  );
  // The newest question comes first and the earlier ones follow, separated by the marker.
  const context = (...asked: string[]) =>
    agents.prepareDigitalEmployeeContext(id, employee, asked.join(ASKED_BEFORE_MARKER), undefined, false);
  // Neither question is enough alone: the place comes from the new one and the rule from the one
  // before, whose own place must not win.
  expect(await context("And in Place7?", "How long is parental leave in Place3?")).toContain(
    "Parental leave Place7",
  );
  const alone = (await context("What about the pension?")).match(/Pension Place\d+/g);
  // The earlier question may add passages but not push out those that the new one finds by itself.
  // If it found none, the fallback `Pension` could never equal a match, which includes a place, so
  // the test would fail instead of passing on an empty list.
  expect(
    (await context("What about the pension?", "How long is parental leave?")).match(/Pension Place\d+/g),
  ).toEqual(expect.arrayContaining(alone ?? ["Pension"]));
});

test("an employee hears that a list goes on behind the passage that it gets", async () => {
  const { agents, id, employee, upload } = await startEmployee();
  // Sixty steps are more than one passage holds, so the employee gets the start of the list and
  // has to be told that it goes on.
  const steps = Array.from({ length: 60 }, (_, step) => `${step + 1}. Hand over the keys of room ${step}.`);
  const contact = "# Contact\n\nWhoever resigns asks Carla.";
  await upload(`# Leaving\n\nWhen somebody resigns:\n\n${steps.join("\n")}\n\n${contact}`);
  const context = await agents.prepareDigitalEmployeeContext(id, employee, "Mia resigns", undefined, false);
  expect(context).toContain("asks Carla");
  // The contact section is short and given whole. A second note would mean that a complete passage
  // is called partial.
  expect(context.match(/only a part/g)).toHaveLength(1);
  // Without a `#` between the first step and the note, both stand under the same heading, so the
  // note can't belong to the contact section.
  expect(context).toMatch(/room 0\.[^#]*only a part/);
});

test("with a control plane that can't tell what is open to everybody, an employee works in rooms without it", async () => {
  const { agents, id, employee, upload, client } = await startEmployee();
  await upload(HANDBOOK);
  // A missing route is how a control plane without this call answers. The employee then gets a
  // context with a notice, and the request doesn't fail.
  const unknown = new ControlPlaneFailure("ROUTE_NOT_FOUND", { status: 404 });
  vi.spyOn(client, "prepareOpenDigitalEmployeeContextV1").mockRejectedValue(unknown);
  const context = await agents.prepareDigitalEmployeeContext(id, employee, "住宿标准", undefined, true);
  expect(context).toMatch(/isn't available/);
});

test("what is shared of a turn yields its candidates once, and only promoted ones are remembered", async () => {
  const { agents, id, employee, owner, client, tenantId, wait } = await startEmployee();
  // The first line is a lasting instruction, the second holds a credential. Only the first may
  // become a candidate, although both are phrased as rules for the future.
  const text = "周报一律用中文。\n以后用 password=hunter2secret 登录。";
  const turn = {
    employeeIds: [employee],
    sourceSessionId: "s",
    sourceSequence: 1,
    text,
    occurredAt: "2026-05-04",
  };
  // Sends the same turn each time, with the same session and sequence. Repeating it must not add a
  // second candidate, and without `isShared` it must not add one at all.
  const propose = async (isShared?: boolean) => {
    const { accessToken } = owner.scope;
    await client.proposeDigitalEmployeeConversationMemoryV1(tenantId, id, { ...turn, isShared }, accessToken);
    return (await owner.detail(employee)).selectedMemory?.candidates ?? [];
  };
  expect(await propose()).toEqual([]);
  await propose(true);
  const candidates = await propose(true);
  expect(candidates).toMatchObject([{ summary: "周报一律用中文。" }]);
  const context = () => agents.prepareDigitalEmployeeContext(id, employee, "写周报", undefined, false);
  expect(await context()).not.toContain("一律用中文");
  await agents.promoteMemory(id, candidates[0]?.id ?? "", 1);
  expect(await context()).toContain("一律用中文");
  // Version 0 is that of a policy which hasn't been saved yet. With one day of retention, the 25
  // hours that follow are just enough for the promoted memory to lapse.
  await agents.updateMemoryPolicy(id, employee, 0, { autoPromoteLowRisk: false, retentionDays: 1 });
  wait(25 * 60 * 60_000);
  expect(await context()).not.toContain("一律用中文");
});

test("of two instructions of the same day, an employee can tell the later one, also if it was the first one, too", async () => {
  const { agents, id, employee, owner, client } = await startEmployee();
  const { tenantId, accessToken } = owner.scope;
  // With low-risk entries promoted at once, the instructions below are remembered without a
  // person's review.
  await agents.updateMemoryPolicy(id, employee, 0, { autoPromoteLowRisk: true, retentionDays: 365 });
  const tell = async (sourceSequence: number, time: string, text: string) => {
    const turn = { employeeIds: [employee], sourceSessionId: "s", sourceSequence, text, isShared: true };
    const occurredAt = `2026-05-04T${time}:00.000Z`;
    await client.proposeDigitalEmployeeConversationMemoryV1(
      tenantId,
      id,
      { ...turn, occurredAt },
      accessToken,
    );
  };
  await tell(1, "09:30", "From now on write letters in German.");
  await tell(2, "16:05", "From now on write letters in English.");
  const context = await agents.prepareDigitalEmployeeContext(id, employee, "Write to Mia", undefined, false);
  // The dot doesn't match a line break, so the time and the language have to stand on the same
  // line of the context.
  expect(context).toMatch(/09:30\b.*German/);
  expect(context).toMatch(/16:05\b.*English/);
  for (const [index, time] of ["17:10", "17:20"].entries())
    await tell(3 + index, time, "From now on write letters in German.");
  const again = await agents.prepareDigitalEmployeeContext(id, employee, "Write to Mia", undefined, false);
  // German at 17:10 is kept although it repeats the first instruction, since English came in
  // between and it is now the valid one again. At 17:20 it merely repeats the latest one and adds
  // nothing. The sorting keeps the test from depending on the order of the lines.
  expect(again.match(/\d\d:\d\d(?=:00.000Z: From)/g)?.toSorted()).toEqual(["09:30", "16:05", "17:10"]);
});

test("an employee keeps in mind what bears on its task, however much it has learnt since, and how it was done", async () => {
  const { agents, id, employee, owner, client } = await startEmployee();
  const { tenantId, accessToken } = owner.scope;
  await agents.updateMemoryPolicy(id, employee, 0, { autoPromoteLowRisk: true, retentionDays: 365 });
  const turn = { employeeIds: [employee], sourceSessionId: "s", occurredAt: "2026-05-04", isShared: true };
  const learn = async (text: string, sourceSequence: number) => {
    await client.proposeDigitalEmployeeConversationMemoryV1(
      tenantId,
      id,
      { ...turn, text, sourceSequence },
      accessToken,
    );
  };
  await learn("Remember that invoices go to Lisbon.", 100);
  // More than two hundred later entries, each of some length, bury the one about invoices. Taking
  // the latest ones that fit would lose it; it has to be picked for its bearing on the task.
  for (let index = 1; index <= 210; index += 1)
    await learn(`Remember that shelf ${index} holds ${"screws, ".repeat(12)}`, index);
  const context = (brief: string) =>
    agents.prepareDigitalEmployeeContext(id, employee, brief, undefined, false);
  expect(await context("Where do I send this invoice?")).toContain("go to Lisbon");

  // Salaries aren't treated as low risk, so this entry waits as a candidate even though the policy
  // promotes others by itself.
  await learn("Remember that the salary list was late in May.", 211);
  const [late] = (await owner.detail(employee)).selectedMemory?.candidates ?? [];
  if (!late) throw new Error("Nothing waits for a review.");
  const { subject, predicate, objectText, summary, riskLevel } = late;
  const experience = {
    scenario: "The list was late",
    methodSteps: ["Ask Mia first"],
    result: "It came",
    resultStatus: "SUCCEEDED",
    lessons: ["Ask on Mondays"],
    reusableWhen: "A list is missing",
  } as const;
  const content = { subject, predicate, objectText, summary, riskLevel, memoryType: "EPISODIC" } as const;
  // Correcting and promoting happen in one call, which also attaches how the work was done. The
  // candidate's version goes along, so a candidate that has changed meanwhile isn't overwritten.
  await agents.correctAndPromoteMemory(id, late.id, late.version, {
    ...content,
    importance: 5,
    experience,
    reason: "Add how",
  });
  // The greeting has no word in common with the entry, so its steps and lessons must come through
  // without a match. What doesn't fit is given as a number, so the employee knows that there is
  // more.
  const recalled = await context("Hello");
  for (const text of ["Ask Mia first", "Ask on Mondays"]) expect(recalled).toContain(text);
  expect(recalled).toMatch(/You remember \d+ more entries/);
});

test("a reply passes its gate only if it is sound, and criteria that no model can judge fail it", async () => {
  const { agents, id, employee, plane, owner } = await startEmployee();
  const gate = await agents.createEmployeeReplyGate(id, { employeeId: employee, query: "Status?" });
  expect(await gate.verify("All is well.", "")).toMatchObject({ passed: true });
  // A refused reply gives `undefined` and not an evaluation with `passed: false`; the details are
  // in `lastEvaluation`.
  expect(await gate.verify(" ", "")).toBeUndefined();
  await agents.update(
    id,
    employee,
    1,
    employeeEdit("小周", { parameters: '{"replyCriteria":"Cite a source."}' }),
  );
  // The gate was made before the criteria were set, yet it applies them, so it looks them up when
  // it verifies. With no model connected to judge them, it throws, as letting the reply through
  // would ignore the criteria.
  await expect(gate.verify("All is well.", "")).rejects.toThrow("EMPLOYEE_REPLY_EVALUATION_UNAVAILABLE");

  // The criteria's author can have the model repeat what somebody else has asked.
  const reasons = ["Is it normal that my boss shouts?"];
  // The first two requests are turned away with status 429. The delivery check uses up one and
  // gives up without another try. The next check meets the second, tries again and gets its
  // verdict, which makes three requests in all.
  let busy = 2;
  using model = await startScriptedProvider(() => {
    if (busy === 0) return JSON.stringify({ passed: false, reasons });
    busy -= 1;
    return (response) => response.writeHead(429).end('{"error":{"code":"rate_limit_exceeded"}}');
  });
  connectTestModel(plane, owner.scope, { baseUrl: model.baseUrl, models: ["swift", "judge"] });
  const chosen = { employeeReplyEvaluationProvider: "CUSTOM", employeeReplyEvaluationModel: "judge" };
  applyPurposeSettings(plane, owner.scope, chosen);
  await expect(gate.verify("Hello", "", undefined, "MESSAGE_DELIVERY")).rejects.toThrow("UNAVAILABLE");
  expect(model.requests).toHaveLength(1);
  expect(await gate.verify("It isn't.", "")).toBeUndefined();
  expect(gate.lastEvaluation).toMatchObject({ failedDimensions: ["CRITERIA"], reasons });
  expect(model.requests.map((request) => request.model)).toEqual(["judge", "judge", "judge"]);
  const [stored] = (await owner.detail(employee)).selectedEvaluations ?? [];
  expect(stored).toMatchObject({ failedDimensions: ["CRITERIA"] });
  // The caller learns the reasons, but the stored evaluation keeps just the failed dimension, as
  // the reasons may quote somebody's question.
  expect(JSON.stringify(stored)).not.toContain("boss");
});

test("an update forgets what has come into memories and evaluations without its writer's yes", async () => {
  const { plane, id, employee, owner } = await startEmployee();
  // Writes rows as they may stand before the update. The text serves as the id too, so it must
  // differ from row to row.
  const remember = (objectText: string, fields: object) => {
    const data = { employeeId: employee, objectText, updatedAt: "2999", importance: 1, ...fields };
    plane.sql.run`INSERT INTO employee_memories (workspace_id, id, data)
      VALUES (${id}, ${objectText}, ${JSON.stringify(data)})`;
  };
  remember("waits", { status: "PENDING", predicate: "stated", version: 1 });
  // Differs from `reviewed` below only in its version. At version 1 nobody has touched a requested
  // entry since it was made, so it goes; version 2 shows that somebody has, so it stays.
  remember("whole request", { status: "ACTIVE", predicate: "requested", version: 1 });
  remember("let in", { status: "ACTIVE", predicate: "stated", version: 1 });
  remember("reviewed", { status: "ACTIVE", predicate: "requested", version: 2 });
  const evaluation = JSON.stringify({ employeeId: employee, passed: false, reasons: ["boss"] });
  plane.sql.run`INSERT INTO reply_evaluations (workspace_id, id, data) VALUES (${id}, 'e', ${evaluation})`;
  plane.database.exec(String(employeeMemory.migrations?.["forget-unshared"]));
  plane.database.exec(String(agentRuns.migrations?.["forget-evaluation-reasons"]));
  const { selectedMemory, selectedEvaluations } = await owner.detail(employee);
  expect(selectedMemory?.candidates).toEqual([]);
  expect(selectedMemory?.memories.map(({ objectText }) => objectText)).toEqual(["reviewed", "let in"]);
  // The evaluation itself survives with its verdict, and only its reasons are emptied.
  expect(selectedEvaluations).toEqual([{ employeeId: employee, passed: false, reasons: [] }]);
});

test("an employee hears what an orchestration's form needs, and that only people can give it files", async () => {
  const { agents, id, employee, owner, client } = await startEmployee();
  const flows = createFlows(client, owner.scope);
  const field = (name: string, type: string) => ({ name, label: name, type, required: true });
  // Draws and publishes an orchestration whose form has the given fields, and returns the preview
  // that the employee gets of it.
  const needs = async (settings: object) => {
    const graph = graphOf({ begin: ["user-input", { ...settings }], end: ["output"] }, [["begin", "end"]]);
    const orchestrationId = await flows.draw(graph);
    await client.publishOrchestrationV1(...flows.own, orchestrationId, '"2"', owner.scope.accessToken);
    return agents.previewEmployeeOrchestration(id, { employeeId: employee, orchestrationId }, "en-US");
  };
  const region = { name: "region", label: "region", type: "string" };
  expect(await needs({ fields: [field("region", "string")] })).toMatchObject({
    requiredFields: [region],
    requiresFiles: false,
  });
  // A required attachment isn't listed among the fields, since the employee couldn't fill it in.
  // It shows up only as `requiresFiles`.
  expect(await needs({ fields: [field("contract", "attachment")] })).toMatchObject({
    requiredFields: [],
    requiresFiles: true,
  });
});

test("an orchestration outlasts a lost connection and whoever waits for it, but not its user's stop", async () => {
  const { agents, id, employee, owner, plane, client, network } = await startEmployee();
  const flows = createFlows(client, owner.scope);
  const asked = { member_id: owner.scope.actorId, assignee_mode: "MEMBER", instructions: "Well?" };
  // The second step asks a person and nobody answers, so the run stays waiting for as long as the
  // test needs it to.
  const orchestrationId = await flows.draw(
    graphOf({ begin: ["user-input"], ask: ["member", asked] }, [["begin", "ask"]]),
  );
  await client.publishOrchestrationV1(...flows.own, orchestrationId, '"2"', owner.scope.accessToken);
  const { contents } = await agents.previewEmployeeOrchestration(
    id,
    { employeeId: employee, orchestrationId },
    "en-US",
  );
  expect(contents["2 · Member"]).toMatch(/^Member: owner$/m);
  const run = () => selectRuns(plane, fragment`1`)[0];
  const start = (signal: AbortSignal) =>
    agents.startEmployeeOrchestrationFromWorkbench(
      id,
      {
        employeeId: employee,
        orchestrationId,
        sessionId: id,
        messageId: "1",
        input: "Go",
        isReadByOthers: false,
      },
      signal,
    );

  const closing = new AbortController();
  const left = start(closing.signal);
  await vi.waitFor(() => expect(run()?.status).toBe("WAITING"));
  // Aborting without a special reason means that the caller has gone away. Its promise is
  // rejected, but the run goes on waiting for the answer.
  closing.abort();
  await expect(left).rejects.toThrow("aborted");
  expect(run()?.status).toBe("WAITING");

  const stopping = new AbortController();
  // The spy still calls the real method and just counts the looks at the run. It is set up after
  // the first start, so those looks aren't included.
  const looks = vi.spyOn(client, "getOrchestrationRunV1");
  const stopped = start(stopping.signal);
  await vi.waitFor(() => expect(looks).toHaveBeenCalledTimes(1), 10_000);
  network.isDown = true;
  // The second look meets the dead network. A third one happens only if that failure didn't end
  // the wait. The longer timeout is needed because `vi.waitFor` gives up after one second by
  // default.
  await vi.waitFor(() => expect(looks).toHaveBeenCalledTimes(3), 10_000);
  // The network has to be back before the stop, or the cancellation couldn't reach the control
  // plane.
  network.isDown = false;
  // This reason sets the user's stop apart from a caller that leaves, and it alone cancels the
  // run.
  stopping.abort(STOPPED_FOR_GOOD);
  await expect(stopped).rejects.toThrow("aborted");
  expect(run()?.status).toBe("CANCELLED");
});

test("an employee learns what the result of its orchestration lacks, and why it failed", async () => {
  const { agents, id, employee, owner, client } = await startEmployee();
  const flows = createFlows(client, owner.scope);
  // The output follows directly from the beginning and not from the request, so it can be produced
  // even when the request fails.
  const links = [
    ["begin", "look"],
    ["begin", "end"],
  ] as const;
  const resultWith = async (errorMode: string) => {
    const steps = {
      begin: ["user-input"],
      look: ["http-request", { url: "http://127.0.0.1:1", errorMode }],
      end: ["output", { template: "All is well" }],
    } as const;
    const orchestrationId = await flows.draw(graphOf(steps, links));
    await client.publishOrchestrationV1(...flows.own, orchestrationId, '"2"', owner.scope.accessToken);
    const { result } = await agents.startEmployeeOrchestrationFromWorkbench(id, {
      employeeId: employee,
      orchestrationId,
      sessionId: id,
      messageId: "1",
      input: "Go",
      isReadByOthers: false,
    });
    return result;
  };
  // With `branch` the run goes on: its output comes first, followed by a note about the failed
  // step. With `fail` there is no output, and the result starts with the cause.
  expect(await resultWith("branch")).toMatch(/^All is well\n\n[^]*A step failed/);
  expect(await resultWith("fail")).toMatch(/^The address is in the server's own network/);
});
