/*
 * Checks the search over stored conversations from the score of a single text, through the ranking
 * of conversations and history entries, to the excerpt shown for a hit. The expected values are
 * exact, so a change to the weights, the window or the normalisation shows up here.
 */
import { expect, test } from "vitest";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { workbenchSearchSnippet } from "@corvane/client-sdk/workbench/search.ts";
import {
  searchMatchScore,
  workbenchHistorySnippet,
  searchWorkbenchSessionSnapshots,
  workbenchHistorySearchText,
} from "./workbenchSearch.ts";
import { parseStoredWorkbenchSession } from "./workbenchSession.ts";

/**
 * Samples go through the parser of stored sessions, so they obey its rules; `more` comes last and
 * overrides the defaults.
 */
function session(id: string, more: Partial<StoredWorkbenchSession>): StoredWorkbenchSession {
  const place = { workspaceId: "w1", directory: "", directoryBookmark: "" };
  const frame = { schemaVersion: 2, protocolSource: "acp", state: "completed", prompt: "" };
  return parseStoredWorkbenchSession({
    ...frame,
    ...place,
    id,
    createdAt: 1,
    updatedAt: 2,
    history: [],
    ...more,
  });
}

// The third argument is a base of 1000. A whole match adds 120 and a match at the start 80; at
// index 4 it is 36, and at index 50 nothing. Full-width letters equal plain ones, and "xmjh" finds
// 项目计划 by its pinyin initials.
test.each([
  ["ＡＢＣ　Report", "abc report", 1120],
  ["abc report", "abc", 1080],
  ["the report", "report", 1036],
  [`${"x".repeat(50)}report`, "report", 1000],
  ["项目计划", "xmjh", 1000],
  ["report", "plan", undefined],
  [" ", "", undefined],
])("%j scores for %j", (text, query, score) => {
  expect(searchMatchScore(text, query, 1000)).toBe(score);
});

test("the best match comes first, then the newest conversation, and nothing twice", () => {
  const message = (sequence: number, text: string) =>
    ({ sequence, at: sequence, kind: "user-message", text }) as const;
  const sessions = [
    session("old", {
      title: "Weekly  report",
      prompt: "report",
      history: [message(1, "Report"), message(2, "a report")],
    }),
    session("new", { prompt: "Report", updatedAt: 9, history: [message(1, "report!")] }),
    session("pet", { title: "report", experience: "digital-companion" }),
    session("report-id", {}),
  ];
  const results = searchWorkbenchSessionSnapshots(sessions, " REPORT ");
  // `pet` is missing although its title matches exactly, and `report-id` is found by nothing but
  // its id. "Report" as a whole message ranks above "report!", and that above "a report", although
  // `new` is the newer conversation.
  expect(results.map(({ sessionId, sequence }) => [sessionId, sequence])).toEqual([
    ["new", undefined],
    ["report-id", undefined],
    ["old", undefined],
    ["old", 1],
    ["new", 1],
    ["old", 2],
  ]);
  expect(results[2]).toEqual({
    sessionId: "old",
    sessionTitle: "Weekly report",
    match: "title",
    snippet: "Weekly report",
    occurredAt: 2,
  });
  expect(searchWorkbenchSessionSnapshots(sessions, " ")).toEqual([]);
});

test("a tool call is found by its title and results, an activity never", () => {
  // The input "in" must not appear in the searchable text, while the output does, as JSON. The
  // activity has the id "files" and still yields nothing.
  const call = { id: "c", title: "List\nfiles", kind: "read", status: "completed", content: ["b"] } as const;
  const entries: StructuredHistoryEntry[] = [
    { sequence: 1, at: 1, kind: "tool", toolCall: { ...call, input: "in", output: { a: [1] } } },
    { sequence: 2, at: 1, kind: "activity", activity: { id: "files", phase: "planning", status: "failed" } },
  ];
  expect(entries.map(workbenchHistorySearchText)).toEqual(['List files {"a":[1]} b', ""]);
});

test("a snippet shows what was found", () => {
  // The text has 300 characters with the match at 200. The window of 158 starts 79 before it, at
  // 121, and ends at 279; without a match it starts at 0.
  const text = `${"a".repeat(200)}Key${"b".repeat(97)}`;
  expect(workbenchSearchSnippet(text, "key")).toBe(`…${text.slice(121, 279)}…`);
  expect(workbenchSearchSnippet(text, "zz")).toBe(`${text.slice(0, 158)}…`);
  expect(workbenchSearchSnippet(text.slice(100, 250), "key")).toBe(text.slice(100, 250));
  // Compatibility normalisation turns ½ into three characters, so a hundred of them push the match
  // 200 places further than it stands in the original. The excerpt must still be cut around the
  // figure.
  const figures = `${"½ ".repeat(100)}5×10⁶ cells，${"b".repeat(200)}`;
  for (const query of ["10⁶", "106 cells"])
    expect(workbenchSearchSnippet(figures, query)).toMatch(/^… ?(?:½ )+5×10⁶ cells，b+…$/);
});

// What is shown of the output depends on the query: nothing when the content matches, the bare
// values when one of them does, and the JSON when only a key such as `exitCode` does.
test.each([
  ["saved", "Write Saved it"],
  ["report.md", "Write report.md 0"],
  ["exitcode", 'Write {"paths":["report.md"],"exitCode":0} Saved it'],
])("the excerpt of a tool step that is found by %s", (query, snippet) => {
  const output = { paths: ["report.md"], exitCode: 0 };
  const toolCall = {
    id: "c",
    title: "Write",
    kind: "edit",
    status: "completed",
    output,
    content: ["Saved it"],
  } as const;
  expect(workbenchHistorySnippet({ sequence: 1, at: 1, kind: "tool", toolCall }, query)).toBe(snippet);
});
