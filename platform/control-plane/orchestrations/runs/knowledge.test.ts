/*
 * Runs flows with knowledge, file, member and agent steps in a test workspace, and checks what
 * they may read from a library and what they put into it. The tests share setUp, which makes a
 * closed library with one processed document. A test then draws a graph, starts it, plays the part
 * of people or agents where a step waits, and compares the run's status, outputs or omissions with
 * what is expected. Whose rights count depends on the start: those of the person, of everybody for
 * a room, or of the whole team for a private project's task.
 */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { createKnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import { knowledgeCenterBase } from "@corvane/client-sdk/knowledge/resources.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { fileLink } from "@corvane/client-sdk/text/fileLinks.ts";
import { expect, test, vi } from "vitest";
import { registerTestDesktop } from "../../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { actAs } from "../../executions/queue.ts";
import { appendMessages } from "../../executions/messages.ts";
import { executionQueue, OUTPUT_OWNER } from "../../executions/services.ts";
import { requireExecution } from "../../executions/store.ts";
import { finish } from "../../executions/transitions.ts";
import { storeFile } from "../../files/fileStore.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { workItemRecords } from "../../workItems/services.ts";
import { createWorkAgent } from "../../workItems/testing/agents.ts";
import { orchestrationRunsOfSource } from "../services.ts";
import { runEngine } from "./engine.ts";
import { RUN_EXECUTION_SOURCE } from "./component.ts";
import { RUN_FILE_OWNER } from "./store.ts";
import { createFlows, graphOf, nodeId, outputsOf, reached, settled } from "./testing/flows.ts";

/** With one document in a library that only some may read. */
async function setUp() {
  const started = await startTestWorkspace();
  const { plane, client, scope } = started;
  const base = plane.baseUrl() + knowledgeCenterBase(scope.tenantId, scope.workspaceId);
  const { api } = createKnowledgeCenterClient({
    scope,
    async transport(path, body) {
      const headers = { Authorization: `Bearer ${scope.accessToken}`, "Content-Type": "application/json" };
      // A call without a body becomes a GET, which is fetch's default method.
      const request = body === undefined ? {} : { method: "POST", body: JSON.stringify(body) };
      return (await fetch(`${base}/${path}`, { headers, ...request })).json() as unknown;
    },
    // Documents are made from text here, so no test needs an upload, and the rejection would make
    // a stray one show up.
    upload: () => Promise.reject(new Error("unused")),
  });
  // Nobody is listed, so at first the member who makes the library can use it and one added later
  // cannot.
  const closed = {
    name: "Harbour",
    description: "",
    visibility: "members",
    readerIds: [],
    editorIds: [],
    reviewerIds: [],
  } as const;
  const { id: knowledgeBaseId } = await api.createKnowledgeLibrary(closed);
  const open = async (
    to:
      | { visibility: "workspace" }
      | { readerIds: string[] }
      | { editorIds: string[]; reviewerIds: string[] },
  ) => {
    // The version is read afresh because each update changes it. As closed is spread first, rights
    // from an earlier call don't add up: open with readerIds and then with visibility leaves no
    // readers listed.
    const { version } = await api.getKnowledgeLibrary(knowledgeBaseId);
    await api.updateKnowledgeLibrary(knowledgeBaseId, { ...closed, ...to, version });
  };
  const { id: documentId } = await api.createKnowledgeDocument({
    libraryId: knowledgeBaseId,
    folderId: null,
    title: "Tides",
    text: "# High water\n\nThe spring tide reaches nine metres.",
    format: "md",
  });
  // Processing goes on after the create call has returned. A search made too early could miss the
  // document, so setUp returns only once this field is gone.
  await vi.waitFor(async () =>
    expect((await api.getKnowledgeDocument(documentId)).processing).toBeUndefined(),
  );
  return { ...started, api, knowledgeBaseId, documentId, open, flows: createFlows(client, scope) };
}

test("a library is searched and filled with the rights of whoever starts the run", async () => {
  const { plane, client, addMember, api, knowledgeBaseId, documentId, flows } = await setUp();
  // Templates refer to a step by the id that nodeId gives for its name, whereas outputsOf takes
  // the plain name. The steps search and copy both hang on begin and don't need each other, while
  // add has to come after copy, whose files it reads.
  const steps = graphOf(
    {
      begin: ["start"],
      search: ["knowledge", { knowledgeBaseId, query: "How high is the {{input.what}}?" }],
      copy: ["file", { source: documentId, mode: "file" }],
      add: [
        "knowledge",
        {
          knowledgeBaseId,
          operation: "WRITE",
          sourceFileIds: [`{{upstream.${nodeId("copy")}.outputs.files}}`],
        },
      ],
    },
    [
      ["begin", "search"],
      ["begin", "copy"],
      ["copy", "add"],
    ],
  );
  const id = await flows.draw(steps);
  const run = await flows.start(id, { what: "spring tide" });
  expect(await settled(plane, run.id)).toBe("COMPLETED");
  const view = await flows.view(run.id);
  expect(outputsOf(view, "search")?.["out"]).toMatchObject([
    {
      title: "Tides",
      content: expect.stringContaining("nine metres"),
      source: { documentId, headingPath: ["High water"], libraryName: "Harbour" },
    },
  ]);
  expect(outputsOf(view, "add")).toMatchObject({ out: [{ title: "Tides.md" }] });
  // The document from setUp and the copy that the add step wrote make two.
  expect((await api.listKnowledgeDocuments({ libraryId: knowledgeBaseId })).total).toBe(2);

  // The same flow is now started by a member whom the library does not list. Only the starter
  // differs from the run above, so the failure shows that the rights of the flow's maker are not
  // lent to others.
  const stranger = createFlows(client, addMember("MEMBER"));
  const denied = await stranger.start(id, { what: "spring tide" });
  expect(await settled(plane, denied.id)).toBe("FAILED");
  const { nodes } = await stranger.view(denied.id);
  expect(nodes.find((node) => node.nodeId === nodeId("search"))?.errorMessage).toBe(
    "ORCHESTRATION_KNOWLEDGE_UNAVAILABLE",
  );
});

test("a long letter finds the passage that answers it, and a question about something else finds none", async () => {
  const { plane, knowledgeBaseId, flows } = await setUp();
  const search = (query: string) => ["knowledge", { knowledgeBaseId, query }] as const;
  // Both letters bury their question among sentences that have nothing to do with the document.
  // The first shares the words tide and high with it, the second the English words of its heading.
  // The last question shares no subject with it.
  const steps = {
    begin: ["start"],
    letter: search(
      "Hello, my brother and I arrive on Friday night with two boats. Is the tide high then? Tom",
    ),
    chinese: search(
      "您好，我和哥哥周五晚上开两条船过来，船上还有三个孩子和一只狗，大家都很期待这次旅行，也想去看看灯塔。请问 high water 时水位有多高？",
    ),
    other: search("Where do I find a baker?"),
  } as const;
  const links = [
    ["begin", "letter"],
    ["begin", "chinese"],
    ["begin", "other"],
  ] as const;
  const { id } = await flows.start(await flows.draw(graphOf(steps, links)));
  expect(await settled(plane, id)).toBe("COMPLETED");
  const view = await flows.view(id);
  // An array in toMatchObject has to match in length too, so each letter must give exactly one
  // passage.
  for (const letter of ["letter", "chinese"])
    expect(outputsOf(view, letter)?.["out"]).toMatchObject([{ title: "Tides" }]);
  // A search without a hit is a result and not an error: the run has completed, and the list is
  // empty.
  expect(outputsOf(view, "other")?.["out"]).toEqual([]);
});

test("whoever goes on with a search's closest passages knows that it has found more", async () => {
  const { plane, client, scope, api, knowledgeBaseId, flows } = await setUp();
  await registerTestDesktop(plane, scope);
  const agent = await createWorkAgent(client, scope, scope.accessToken, "Ada");
  // Eighty list items make the section too long for one passage, which is what the second brief
  // has to mention.
  const piers = Array.from({ length: 80 }, (_, pier) => `- Pier ${pier} stays dry for an hour.`);
  const text = `# High water\n\nThe neap tide reaches five metres:\n\n${piers.join("\n")}`;
  const document = {
    libraryId: knowledgeBaseId,
    folderId: null,
    title: "Harbour tables",
    text,
    format: "md",
  } as const;
  const { id: documentId } = await api.createKnowledgeDocument(document);
  await vi.waitFor(async () =>
    expect((await api.getKnowledgeDocument(documentId)).processing).toBeUndefined(),
  );
  // With topK 1 a single passage is kept, however many match. The condition stands between the
  // search and the agent, so the word on what was left out has to survive a step in between.
  const steps = {
    begin: ["start"],
    search: ["knowledge", { knowledgeBaseId, query: "{{input.input}}", topK: 1 }],
    check: ["condition", { conditions: [{ field: "{{input}}", operator: "is_not_empty" }] }],
    work: ["ai-worker", { agent_id: agent.id, task_template: "Answer" }],
  } as const;
  const links = [
    ["begin", "search"],
    ["search", "check"],
    ["check.true", "work"],
  ] as const;
  const flow = await flows.draw(graphOf(steps, links));
  // Each run is left waiting at the agent's step before the next one starts, so the tasks are made
  // in the order of these questions. Nobody does the work, because only the prompts matter.
  for (const input of ["Which tides are there?", "What are neaps?", "spring"]) {
    const { id } = await flows.start(flow, { input });
    await reached(plane, id, "work", "WAITING");
  }
  const briefs = plane.sql.all`SELECT task ->> 'prompt' AS text FROM execution_tasks ORDER BY attempt_id`;
  // This order holds as long as attempt ids sort by creation. The first question fits both
  // documents, so its one passage is the closest of 2. The second fits the neap section, of which
  // the passage is only a part. The word spring stands only in the short Tides text, so nothing is
  // left out and the brief must not hint at more.
  expect(briefs.map(({ text: brief }) => String(brief))).toEqual([
    expect.stringContaining("closest of 2"),
    expect.stringContaining("the section goes on"),
    expect.not.stringContaining("there may be more"),
  ]);
});

test("a document that nobody can review is kept as a draft, and the run says so", async () => {
  const { plane, client, addMember, knowledgeBaseId, documentId, open } = await setUp();
  const author = addMember("MEMBER");
  // The only reviewer listed is the member who also starts the run and so adds the document, which
  // leaves nobody else to review it.
  await open({ editorIds: [author.actorId], reviewerIds: [author.actorId] });
  const flows = createFlows(client, author);
  const sourceFileIds = [`{{upstream.${nodeId("copy")}.outputs.files}}`];
  const steps = {
    begin: ["start"],
    copy: ["file", { source: documentId, mode: "file" }],
    add: ["knowledge", { knowledgeBaseId, operation: "WRITE", sourceFileIds }],
  } as const;
  const links = [
    ["begin", "copy"],
    ["copy", "add"],
  ] as const;
  const { id } = await flows.start(await flows.draw(graphOf(steps, links)));
  expect(await settled(plane, id)).toBe("COMPLETED");
  // Keeping a draft does not fail the run, so this omission is what tells the starter about it.
  expect((await flows.view(id)).run.omissions).toMatchObject([{ reason: "DRAFT_KEPT" }]);
});

test("a flow that reads a document says so once its file was added again", async () => {
  const { plane, wait, api, knowledgeBaseId: libraryId, documentId, flows } = await setUp();
  const steps = { begin: ["start"], copy: ["file", { source: documentId, mode: "text" }] } as const;
  const flow = await flows.draw(graphOf(steps, [["begin", "copy"]]));
  // Starts the flow afresh and returns the reasons of its omissions. A run that left nothing out
  // may lack the field altogether, hence the empty list.
  const lacking = async () => {
    const { id } = await flows.start(flow);
    expect(await settled(plane, id)).toBe("COMPLETED");
    return (await flows.view(id)).run.omissions?.map(({ reason }) => reason) ?? [];
  };
  const add = (title: string) =>
    api.createKnowledgeDocument({ libraryId, folderId: null, title, text: "Ten metres", format: "md" });
  // A document with another title leaves the first one current. One with the same title makes it
  // old, yet the flow still reads the document it names by id and completes with a notice.
  await add("Neap tides");
  expect(await lacking()).toEqual([]);
  await add("Tides");
  expect(await lacking()).toEqual(["DOCUMENT_OLD"]);
  const { rowVersion } = await api.getKnowledgeDocument(documentId);
  // Saving the first document again clears the notice, so what counts is which of the two was
  // changed last. The wait keeps their times apart.
  wait(1000);
  await api.saveKnowledgeText(documentId, { rowVersion, text: "Twelve metres" });
  expect(await lacking()).toEqual([]);
});

// After the label come the step and output path that the add step reads, the run's end, and the
// titles then in the library. In the first row the colleague's answer holds no file, and the run
// fails rather than take the form's. In the second the field manual is empty, and the form's
// general file notes.txt goes in, but not passport.txt.
test.each([
  ["a colleague who brings none", "ask", "files", "FAILED", ["Tides"]],
  ["a field that a task leaves empty", "form", "fields.manual", "COMPLETED", ["notes", "Tides"]],
])(
  "no file of another field gets into a library in place of that of %s",
  async (_, from, path, end, added) => {
    const { plane, client, scope, api, knowledgeBaseId, flows } = await setUp();
    const fields = ["manual", "passport"].map((name) => ({ name, type: "attachment" }));
    const sourceFileIds = [`{{upstream.${nodeId(from)}.outputs.${path}}}`];
    const steps = {
      form: ["user-input", { fields, acceptFiles: true }],
      ask: ["member", { member_id: scope.actorId, instructions: "Attach the manual" }],
      add: ["knowledge", { knowledgeBaseId, operation: "WRITE", sourceFileIds }],
    } as const;
    const links = [
      ["form", "ask"],
      ["ask", "add"],
    ] as const;
    const flow = await flows.draw(graphOf(steps, links));
    // No run exists yet, so the file is stored under the flow, and only its id goes into the start
    // values.
    const attach = async (fileName: string) => {
      const file = { fileName, mediaType: "text/plain", content: Buffer.from(fileName) };
      return [{ id: (await storeFile(plane, scope, { type: RUN_FILE_OWNER, id: flow }, file)).id }];
    };
    // There is no value for manual, the field that the second row reads; passport is the neighbour
    // whose file must stay out.
    const values = { files: await attach("notes.txt"), passport: await attach("passport.txt") };
    const { id } = await flows.start(flow, values);
    // The step has to be waiting before its task id can be read and the task answered.
    await reached(plane, id, "ask", "WAITING");
    const taskId = String(outputsOf(await flows.view(id), "ask")?.["task_id"]);
    const response = { response: "It comes tomorrow" };
    await client.answerOrchestrationTaskV1(...flows.own, taskId, response, scope.accessToken);
    expect(await settled(plane, id)).toBe(end);
    const { items } = await api.listKnowledgeDocuments({ libraryId: knowledgeBaseId });
    expect(items.map(({ title }) => title)).toEqual(added);
  },
);

// The first row reads what the loop gathers from its turns, the second what the approver's step
// passes on. Both must leave the same documents in the library.
test.each([
  ["write in a loop", "each", "out"],
  ["write and somebody approves", "check", "files"],
])(
  "what agents %s gets into a library, and not the form's files that they have read",
  async (_, from, path) => {
    const { plane, client, scope, api, knowledgeBaseId, flows } = await setUp();
    await registerTestDesktop(plane, scope);
    const agent = await createWorkAgent(client, scope, scope.accessToken, "Ada");
    const sourceFileIds = [`{{upstream.${nodeId(from)}.outputs.${path}}}`];
    // The third entry of work places it inside the loop. The collection holds one file, so there
    // is one turn and one agent attempt, which is why the test can take the first attempt in the
    // queue.
    const steps = {
      form: ["user-input", { acceptFiles: true }],
      each: ["loop", { collection: `{{upstream.${nodeId("form")}.outputs.files}}` }],
      work: ["ai-worker", { agent_id: agent.id, task_template: "Sum up" }, "each"],
      check: ["member", { member_id: scope.actorId, task_kind: "APPROVAL", instructions: "Is it right?" }],
      add: ["knowledge", { knowledgeBaseId, operation: "WRITE", sourceFileIds }],
    } as const;
    const links = [
      ["form", "each"],
      ["each", "check"],
      ["check.approved", "add"],
    ] as const;
    const flow = await flows.draw(graphOf(steps, links));
    const store = (type: string, id: string, fileName: string) =>
      storeFile(
        plane,
        scope,
        { type, id },
        { fileName, mediaType: "text/plain", content: Buffer.from(fileName) },
      );
    const invoice = await store(RUN_FILE_OWNER, flow, "invoice.txt");
    const { id } = await flows.start(flow, { files: [{ id: invoice.id }] });
    await reached(plane, id, "work", "WAITING");
    const [{ id: attemptId } = { id: "" }] = plane.service(executionQueue).list(scope);
    // No agent runs here, so the test does its part: it stores a file as the attempt's output,
    // answers and ends the attempt.
    const made = await store(OUTPUT_OWNER, attemptId, "summary.txt");
    // The answer links both files alike, so a link alone must not decide what is added. What
    // differs is the owner: summary.txt belongs to the attempt, invoice.txt to the flow.
    const content = `${fileLink(made.id, "summary.txt")} of ${fileLink(invoice.id, "invoice.txt")}`;
    // The answer and the end of the attempt are committed together; otherwise the run could go on
    // from a finished attempt that has no answer yet.
    plane.transaction(() => {
      const execution = requireExecution(plane, attemptId);
      appendMessages(plane, execution, [{ kind: "FINAL_RESPONSE", content }]);
      finish(plane, execution, "SUCCEEDED");
    });
    await reached(plane, id, "check", "WAITING");
    const taskId = String(outputsOf(await flows.view(id), "check")?.["task_id"]);
    const { workspaceId, accessToken } = scope;
    // The work item calls take no workspace argument, so they need a client that is bound to one.
    // The step's task id serves as the work item's id.
    const mine = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", workspaceId });
    const { version } = await mine.getWorkItem(taskId, accessToken);
    await mine.decideWorkItemHumanDecision(taskId, String(version), { decision: "APPROVED" }, accessToken);
    expect(await settled(plane, id)).toBe("COMPLETED");
    const { items } = await api.listKnowledgeDocuments({ libraryId: knowledgeBaseId });
    expect(items.map(({ title }) => title)).toEqual(["summary", "Tides"]);
  },
);

test("what a room starts brings in only what everybody may read, also in called flows and another try", async () => {
  const { plane, client, scope, api: knowledge, knowledgeBaseId, documentId, open, flows } = await setUp();
  await registerTestDesktop(plane, scope);
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const agent = await createWorkAgent(client, scope, scope.accessToken, "Ada");
  const publish = async (...drawn: Parameters<typeof graphOf>) => {
    const id = await flows.draw(graphOf(...drawn));
    await api.publishOrchestrationV1(id, '"2"');
    return id;
  };
  // Of the three flows, search returns what it finds, read copies the document as text, and outer
  // calls search and hands the result to an agent. Only outer and read join the room, so search is
  // reached through a call alone.
  const search = await publish(
    {
      begin: ["start"],
      search: ["knowledge", { knowledgeBaseId, query: "How high is the spring tide?" }],
      result: ["output"],
    },
    [
      ["begin", "search"],
      ["search", "result"],
    ],
  );
  const read = await publish(
    { begin: ["start"], copy: ["file", { source: documentId, mode: "text" }], result: ["output"] },
    [
      ["begin", "copy"],
      ["copy", "result"],
    ],
  );
  const outer = await publish(
    {
      begin: ["start"],
      call: ["orchestration", { orchestration_id: search }],
      work: ["ai-worker", { agent_id: agent.id, task_template: "Sum up" }],
    },
    [
      ["begin", "call"],
      ["call", "work"],
    ],
  );
  const room = await api.createGroupChatV1({
    title: "Release",
    description: "",
    visibility: "PRIVATE",
    invocationPolicy: "EXPLICIT_MENTION",
    kind: "GROUP",
    participants: [outer, read].map((id) => ({ id, type: "ORCHESTRATION" as const })),
  });
  const { orchestrationRuns } = await api.sendGroupChatMessageV1(room.id, {
    clientMessageId: "m1",
    content: [outer, read].map((id) => mentionToken({ id, name: "Flow", type: "ORCHESTRATION" })).join(" "),
    fileIds: [],
    orchestrationInputs: {},
  });
  // The runs are taken in the order of the mentions. The first must be outer's, since only that
  // flow has the call step that is tried again below.
  const [failed = "", unread = ""] = orchestrationRuns.map(({ runId }) => runId);
  // The sender made the library and can read it, yet both runs fail: a room's run may use only
  // what everybody may read. For outer the refusal comes from inside the called flow and still
  // ends the calling run with the same message.
  for (const id of [failed, unread]) {
    expect(await settled(plane, id)).toBe("FAILED");
    expect((await flows.view(id)).run.errorMessage).toBe("ORCHESTRATION_KNOWLEDGE_NOT_OPEN");
  }

  await open({ visibility: "workspace" });
  const { rowVersion } = await knowledge.getKnowledgeDocument(documentId);
  await knowledge.changeKnowledgeLifecycle(documentId, "submit", { rowVersion });
  // The second try starts at the call step and goes on under the id returned here. The library is
  // open and the document submitted by now, so the passage gets through and the run comes to wait
  // for the agent.
  const { id } = await api.retryOrchestrationRunNode(failed, nodeId("call"), {
    agreedNodeIds: [nodeId("call")],
  });
  expect(await settled(plane, id, "WAITING")).toBe("WAITING");
  await vi.waitFor(async () =>
    expect(JSON.stringify(outputsOf(await flows.view(id), "call"))).toContain("nine metres"),
  );
  const queue = plane.service(executionQueue);
  const source = { type: RUN_EXECUTION_SOURCE, id } as const;
  // waitFor tries again while the expectation throws and then passes on the list, so there is one
  // execution by the time it is read.
  const [execution] = await vi.waitFor(() => {
    const found = queue.list({ workspaceId: scope.workspaceId, source });
    expect(found).toHaveLength(1);
    return found;
  });
  // One person asked for the second try, but its audience is still everybody and does not shrink
  // to that person's own rights.
  expect(queue.audience(execution?.id ?? "").readers).toBe("everybody");
  // Nobody does the agent's work, so the run would go on waiting if it were not ended here.
  plane.service(runEngine).cancel(id, "");
});

test("a flow for a task of a private project finds what its whole team may read", async () => {
  const { plane, client, scope, knowledgeBaseId, open, addMember, flows } = await setUp();
  const [one, other] = ["one", "other"].map((name) => addMember("MEMBER", `${name}@example.com`)) as [
    typeof scope,
    typeof scope,
  ];
  const flow = await flows.draw(
    graphOf(
      { begin: ["start"], search: ["knowledge", { knowledgeBaseId, query: "How high is the spring tide?" }] },
      [["begin", "search"]],
    ),
  );
  await client.publishOrchestrationV1(...flows.own, flow, '"2"', scope.accessToken);
  const caller = actAs(plane, { ...one, locale: "en-US" });
  const { workspaceId } = scope;
  const bound = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", workspaceId });
  const project = { name: "Harbour", description: "", status: "PLANNED", visibility: "PRIVATE" } as const;
  // One member makes the project and the other is its only sharing target, so these two are the
  // team whose rights count.
  const { id: projectId } = await bound.createProjectV1(
    { ...project, sharingTargets: [{ type: "MEMBER", id: other.actorId }] },
    one.accessToken,
  );
  const records = plane.service(workItemRecords);
  // Starts the flow through a work item assigned to it, in the first member's name, and returns
  // how that run ended. Without an argument the item gets no projectId at all.
  const run = async (project?: string) => {
    const item = records.create(caller, {
      title: "Tides",
      assignees: [{ type: "ORCHESTRATION", id: flow }],
      ...(project && { projectId: project }),
    });
    records.start(caller, item);
    const [started] = plane.service(orchestrationRunsOfSource)(caller, item.id);
    return settled(plane, started?.runId ?? "");
  };
  await open({ readerIds: [one.actorId] });
  // The starter may read the library, but the other member of the team may not, and that is enough
  // to fail the run.
  expect(await run(projectId)).toBe("FAILED");
  await open({ readerIds: [one.actorId, other.actorId] });
  // With both listed as readers, the project's task completes. The same member's task outside the
  // project still fails, because its audience is not limited to these two. The second run starts
  // only after the first has settled.
  expect([await run(projectId), await run()]).toEqual(["COMPLETED", "FAILED"]);
});
