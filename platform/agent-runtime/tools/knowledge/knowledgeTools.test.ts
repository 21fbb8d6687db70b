import { expect, test } from "vitest";
import { startConversation } from "../../testing/conversation.ts";

const LIBRARY = "0192f0c1-0000-7000-8000-000000000001";

test("passages come with their documents, and a failed question says no more than that", async () => {
  const hit = {
    documentId: "d1",
    title: "Travel",
    libraryName: "Rules",
    headingPath: ["Flights"],
    content: "Book them with the office.",
    reference: "d1.3.20",
    isPart: true,
    edition: "the latest of 2",
  };
  const { cwd, runtime, settings, toolResults } = await startConversation(
    [
      { tool: "knowledge_search", input: { query: "flights", library: LIBRARY } },
      { tool: "knowledge_read", input: { documentId: "d2" } },
      "Done.",
    ],
    {
      answer(_method, { name }) {
        if (name !== "retrieve_evidence") throw new Error("KNOWLEDGE_QUERY_FAILED");
        return { total: 9, items: [hit], unsearched: { total: 3, titles: ["Miller", "Cole"] } };
      },
    },
  );
  const capability = { clientCapabilities: { _meta: { corvane: { knowledgeTools: { version: 1 } } } } };
  await runtime.call("initialize", capability);
  const session = await runtime.open(cwd, settings);
  await runtime.prompt(session, "Who books flights?");
  expect(toolResults()).toEqual([
    expect.stringMatching(
      /^## Travel › Flights\n\(Rules, document d1, the latest of 2\)\nBook them with the office\.\n\[.*a part.*page 1\.\]\n\n\(More follows: ask for page 2\.\)\n\n\(Scans.*Miller; Cole; and 1 more/,
    ),
    expect.stringContaining("KNOWLEDGE_QUERY_FAILED"),
  ]);
  expect(runtime.requests[0]).toEqual({
    method: "corvane/session/knowledge_tool",
    params: {
      sessionId: session,
      name: "retrieve_evidence",
      input: { query: "flights", libraryIds: [LIBRARY], page: 1, pageSize: 8 },
    },
  });
});

test("without words to look for, a library's documents are listed, and not only those that a guess would find", async () => {
  const document = {
    documentId: "d1",
    title: "Travel",
    library: "Rules",
    folder: "Abroad",
    updatedAt: "2026-05-04",
    excerpt: "",
  };
  const { cwd, runtime, settings, toolResults } = await startConversation(
    [
      { tool: "knowledge_documents", input: { library: LIBRARY } },
      { tool: "knowledge_documents", input: { library: LIBRARY, query: "*", page: 2 } },
      { tool: "knowledge_documents", input: {} },
      { tool: "knowledge_documents", input: { query: "*" } },
      { tool: "knowledge_documents", input: { query: "abroad" } },
      "Done.",
    ],
    {
      answer: (_method, { name }) =>
        name === "list_libraries" ? { total: 0, libraries: [] } : { total: 21, documents: [document] },
    },
  );
  const capability = { clientCapabilities: { _meta: { corvane: { knowledgeTools: { version: 1 } } } } };
  await runtime.call("initialize", capability);
  await runtime.prompt(await runtime.open(cwd, settings), "What do our rules cover?");
  expect(toolResults()).toEqual([
    expect.stringMatching(/^- Travel .*More follows: ask for page 2/s),
    expect.stringMatching(/^- Travel [^\n]*$/),
    expect.stringMatching(/^- Travel /),
    expect.stringMatching(/^- Travel \(Rules, folder Abroad,(?!.*not the names)/s),
    expect.stringMatching(/^- Travel .*not the names of folders/s),
  ]);
  const asked = { name: "search_documents", input: { query: "", libraryIds: [LIBRARY], pageSize: 20 } };
  const all = { name: "search_documents", input: { query: "", page: 1, pageSize: 20 } };
  expect(runtime.requests).toMatchObject([
    { params: asked },
    { params: asked },
    { params: { name: "list_libraries" } },
    { params: all },
    { params: all },
    { params: { input: { query: "abroad" } } },
  ]);
});
