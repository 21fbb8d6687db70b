/*
 * Exercises the pure helpers and the upload loop of the knowledge screens without a server.
 * Workbooks are built in memory with the SDK's own writer and then read back, and the upload API
 * is replaced by a two-method stub.
 */
import type { KnowledgeGraph } from "@corvane/client-sdk/agents/knowledge.ts";
import { writeTextWorkbook } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import { expect, test } from "vitest";
import { graphNeighbours, layOutGraph } from "./graph.ts";
import { exportBatch, readQuestionWorkbook } from "./questions.ts";
import { knowledgeDisplayName, knowledgeMediaType, uploadEmployeeKnowledgeFiles } from "./upload.ts";

// A known extension wins over the declared type, as page.mht shows, and the declared type counts
// only when the extension gives nothing. The name a.constructor would find an inherited property
// if the lookup were on a plain object.
test.each([
  ["REPORT.PDF", "", "application/pdf"],
  ["notes", "TEXT/PLAIN", "text/plain"],
  ["page.mht", "text/plain", "application/x-mimearchive"],
  ["a.constructor", "", undefined],
])("%s declared as %j is %s", (name, type, expected) => {
  expect(knowledgeMediaType({ name, type })).toBe(expected);
});

// Parent segments are dropped, not resolved, so secret survives. The path ./ has no segments left
// and falls back to the file name.
test.each([
  ["..\\..\\secret\\a.txt", "secret/a.txt"],
  ["./", "a.txt"],
  ["x".repeat(300), "x".repeat(255)],
])("a display name stays inside its folder and its length (%#)", (path, expected) => {
  expect(knowledgeDisplayName({ name: "a.txt" }, path)).toBe(expected);
});

// A redaction failure skips b.md alone and c.md still goes out; the other code stops the loop
// after a.md. Both end in a rejection.
test.each([
  ["DESENSITIZATION_FILE_INVALID", ["a.md", "c.md"]],
  ["DESKTOP_AGENT_KNOWLEDGE_UPLOAD_FAILED", ["a.md"]],
])("when the second of three files fails with %s, %j arrive", async (code, expected) => {
  const arrived: string[] = [];
  const upload = uploadEmployeeKnowledgeFiles(
    {
      authorizeKnowledgeUploadBatch: async () => [],
      uploadKnowledgeSource: async (_, { displayName }) => {
        // Matching on b.md also shows that the shared displayName below is ignored when there are
        // several files.
        if (displayName === "b.md") throw new Error(code);
      },
    },
    {
      employeeId: "ming",
      files: ["a.md", "b.md", "c.md"].map((name) => new File(["text"], name)),
      displayName: "Only for a single file",
      access: { visibility: "WORKSPACE", actorIds: [] },
      onUploaded: ({ name }) => arrived.push(name),
    },
  );
  await expect(upload).rejects.toThrow(code);
  expect(arrived).toEqual(expected);
});

/**
 * The header takes row 1, so the first entry of rows is row 2 of the sheet.
 */
const workbook = async (rows: string[][]) =>
  new File(
    [await writeTextWorkbook([{ name: "FAQ", columns: [{ header: "问题", width: 20 }], rows }])],
    "faq.xlsx",
  );

test("a workbook's questions are read without its header, and exported with their results", async () => {
  // The blank entry is skipped but keeps its place, which is why the second question reports row
  // 4. It has no flag, so its export has no expected_answerable.
  const questions = await readQuestionWorkbook(await workbook([["何时付款", "是"], [""], ["Who signs?"]]));
  const result = { query: "", mode: "KEYWORD", hits: [], durationMillis: 1 } as const;
  const text = exportBatch(
    "Test",
    "faq.xlsx",
    questions.map((each) => ({ ...each, status: "SUCCEEDED", result })),
  );
  expect(text).toMatch(/^# Test\n\n## JSON\n\n```json\n[^`]+```\n\n```json\n[^`]+```\n$/);
  expect([...text.matchAll(/json\n([^`]+)/g)].map(([, json = ""]) => JSON.parse(json) as unknown)).toEqual([
    { workbook: "faq.xlsx", worksheet: "FAQ", row_number: 2, expected_answerable: true, retrieval: result },
    { workbook: "faq.xlsx", worksheet: "FAQ", row_number: 4, retrieval: result },
  ]);
});

// The limit is 200, so 201 rows is the smallest refusal. The last file has the right extension and
// fails only on opening.
test.each([
  ["NO_QUESTIONS", () => workbook([])],
  ["TOO_MANY_QUESTIONS", () => workbook(Array.from({ length: 201 }, () => ["Why?"]))],
  ["INVALID_WORKBOOK", async () => new File(["text"], "faq.xlsx")],
])("a workbook is refused with %s", async (code, file) => {
  await expect(readQuestionWorkbook(await file())).rejects.toThrow(code);
});

test("a graph with a cycle, a loop and a dangling edge has neighbours and a layout", () => {
  const element = { status: "ACTIVE", version: 1 } as const;
  // Each edge id spells its source and target, so ax dangles: x is not a node.
  const graph: KnowledgeGraph = {
    nodes: ["a", "b", "c"].map((id) => ({ ...element, id, label: id, type: "TERM" })),
    edges: ["ab", "ba", "aa", "ax", "ac"].map((id) => ({
      ...element,
      id,
      sourceNodeId: id.charAt(0),
      targetNodeId: id.charAt(1),
      predicate: "mentions",
    })),
  };
  const neighbours = graphNeighbours(graph, "a", (one, other) => one.localeCompare(other));
  // Incoming sorts before outgoing, the predicates tie, and the labels a, b and c decide the rest.
  expect(neighbours.map(({ edge }) => edge.id)).toEqual(["ba", "aa", "ab", "ac"]);
  expect(Object.fromEntries(layOutGraph(graph))).toEqual({
    a: { column: 0, row: 0 },
    b: { column: 1, row: 0 },
    c: { column: 1, row: 1 },
  });
});
