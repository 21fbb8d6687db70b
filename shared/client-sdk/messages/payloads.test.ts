/*
 * Runs the readers of marker messages, notifications, links, edit requests, titles and output
 * files against good input and near misses. The cases share one id and two small helpers, one that
 * encodes a payload as base64url and one that writes a shared task message. Otherwise each test
 * builds its own input, and a refusal mostly shows as undefined.
 */
import { expect, test } from "vitest";
import { collectAttachmentLinkIds, markdownTitle } from "../text/markdownText.ts";
import { parseGeneratedDailyEntries } from "../todayHome/generatedEntries.ts";
import {
  outputFileForLocalUrl,
  planPreviewBrowserRequests,
  splitOutputWebApps,
} from "../workbench/outputFiles.ts";
import { buildArtifactEditRequest, findEmbeddedPayloadRanges } from "./embeddedPayloads.ts";
import { linksIn, messageMatchesFilter } from "./filters.ts";
import {
  parseExecutionResultMarker,
  parseGroupChatAnnouncement,
  parseSharedTaskMessage,
  SHARED_TASK_PREFIX,
} from "./markers.ts";
import { protectMentionTokens } from "./mentionProtection.ts";
import { workMessageNotificationDisplayBody } from "./notificationBody.ts";
import { readNewsSourceLink } from "./proactiveNotifications.ts";
import { parseDataSourceRef, readMemberValues } from "./references.ts";

const ID = "0190f2a4-7c3b-7d1e-8a55-3f2b6c9d1e0a";
const encode = (text: string) => Buffer.from(text).toString("base64url");
/**
 * The task id goes in as capitals, so the expected lower-case id also shows that the parser lowers
 * it. Extra fields are spread last and can add to the payload.
 */
const sharedTask = (fields: object = {}) =>
  SHARED_TASK_PREFIX + JSON.stringify({ workspaceSlug: "acme", taskId: ID.toUpperCase(), ...fields });

test("reads marker messages and refuses near misses", () => {
  expect(parseSharedTaskMessage(sharedTask())).toEqual({ workspaceSlug: "acme", taskId: ID });
  expect(parseSharedTaskMessage(sharedTask({ third: 1 }))).toBeUndefined();
  // Blanks pad the message to 601 characters, one more than the parser takes.
  expect(parseSharedTaskMessage(sharedTask().padEnd(601))).toBeUndefined();
  const announcement = (scope: string, text: string) =>
    parseGroupChatAnnouncement(`cvn-group-chat-event:v1:announcement:${scope}:${encode(text)}`);
  // Tabs at both ends survive because they can be empty table cells. A single blank is nothing
  // after trimming, and the lower-case scope does not match the marker.
  expect([
    announcement("GROUP_AND_MENTION_ALL", "\t周一\n开会\t9"),
    announcement("GROUP", " "),
    announcement("group", "x"),
  ]).toEqual([{ content: "\t周一\n开会\t9", mentionAll: true }, undefined, undefined]);
  // Format 1 takes the decoded text as the summary, without JSON and without outputs.
  expect(parseExecutionResultMarker(`cvn-execution-result:v1:done:${ID}:${encode("好")}`)).toEqual({
    runId: ID,
    state: "DONE",
    summary: "好",
  });
});

// The blank before the first marker is trimmed away before its prefix is looked for. The unknown
// tags in the fourth text are words to the reader and stay, while the line break becomes a blank.
test.each([
  [` ${sharedTask()}`, "task"],
  [`**Hi** [@Ann](mention://member/${ID})\n\nsecond`, "Hi @Ann second"],
  ['```cvn-ui\n{"title":"Sales"}\n```', "Sales"],
  ["Sum <missing><br>\n\n<name> has left", "Sum <missing> <name> has left"],
  ["", "attachment"],
])("words the notification of %j", (text, body) => {
  expect(workMessageNotificationDisplayBody(text, "attachment", "record", "task")).toBe(body);
});

test("a literal message keeps its signs in one line", () => {
  // Read as markdown, the stars could become emphasis and the doubled backslashes would shrink to
  // single ones. The mention is shortened to its name in this kind of text, too.
  const text = `60*40*40 cm\n\n> \\\\server\\sales [@Ann](mention://member/${ID})`;
  const body = "60*40*40 cm > \\\\server\\sales @Ann";
  expect(workMessageNotificationDisplayBody(text, "", "", "", "", "", "literal")).toBe(body);
});

// The generic media type leaves the decision to the extension, whose capitals do not matter. That
// message matches two filters, since its text and its attachment are judged apart.
test.each([
  [{ text: "see www.example.com" }, ["LINK"]],
  [{ text: "https://example.com", recalledAt: 1 }, []],
  [{ text: sharedTask() }, ["LINK"]],
  [
    { text: "hi", attachments: [{ mediaType: "application/octet-stream", fileName: "a.MP3" }] },
    ["TEXT", "AUDIO"],
  ],
])("filters %j", (message, matching) => {
  expect(
    (["TEXT", "LINK", "FILE", "MEDIA", "AUDIO"] as const).filter((filter) =>
      messageMatchesFilter(message, filter),
    ),
  ).toEqual(matching);
});

test("web addresses end where the sentence around them goes on", () => {
  // The full-width comma, the outer bracket and the closing stars end the addresses. A pair of
  // brackets within one belongs to it, as in "Y_(z)", and a "_" at the very end does not.
  expect(linksIn("见 https://a.example/x，或 (www.b.example/Y_(z)). **https://c.example/_**")).toEqual([
    "https://a.example/x",
    "www.b.example/Y_(z)",
    "https://c.example/",
  ]);
});

test("a rewrite must keep every mention once and invent none", () => {
  // As a plain replacement string, "$&" would put the marker itself into the restored name.
  const token = `[@A$&](mention://agent/${ID})`;
  const { prompt, restore } = protectMentionTokens(`/plan ask ${token}`, "/plan ", "p");
  expect(restore(`Please ${prompt}`)).toBe(`/plan Please ask ${token}`);
  // The three rewrites lose the mention, repeat it and add a token of their own.
  expect(["ask", prompt + prompt, prompt + token].map(restore)).toEqual([undefined, undefined, undefined]);
});

test("an edit request is found again in its prompt", () => {
  const file = { path: "a.pdf", name: "a.pdf" };
  // An annotation with a blank comment asks for nothing, so the text comes back unchanged.
  expect(buildArtifactEditRequest("x", { file, annotations: [{ target: {}, comment: " " }] }, "Edit")).toBe(
    "x",
  );
  const prompt = buildArtifactEditRequest(
    "",
    { file, annotations: [{ target: { page: 1 }, comment: "a } b" }] },
    'Edit "{"',
  );
  // The label 'Edit "{"' has 8 characters and a line break follows, so the payload starts at 9.
  // The brace in the label must not be taken for its beginning, nor the one in the comment for its
  // end.
  expect(findEmbeddedPayloadRanges(prompt)).toMatchObject([{ start: 9, end: prompt.length }]);
  // A quote or bracket left open on an earlier line must not hide the payload behind it or move
  // its end.
  for (const quoted of ['He said "yes', "a [ b", "a { b"]) {
    const marked = `${quoted}\n${prompt}`;
    expect(findEmbeddedPayloadRanges(marked)).toMatchObject([{ end: marked.length }]);
  }
});

test("reads references, links and stored entries leniently but within their limits", () => {
  const source = { kind: "file", name: "a", digest: "0".repeat(64), location: "a.csv", recordCount: "3" };
  // The count is stored as the text "3" and read as a number. One excluded record fits into three,
  // four do not, and then no count comes back.
  expect(
    [1, 4].map((excludedRecords) => parseDataSourceRef({ ...source, excludedRecords })?.recordCount),
  ).toEqual([3, undefined]);
  // In the stored list the id is kept and the 1 is passed over.
  expect([readMemberValues(`["${ID}", 1]`, "members"), readMemberValues([ID], "member")]).toEqual([
    [{ memberId: ID }],
    [],
  ]);
  expect(
    readNewsSourceLink({
      category: "news",
      sourceRef: { publisher: "P", publishedAt: "2026-01-01", url: "https://ann@example.com" },
    }),
  ).toBeUndefined();
  const entry = {
    localDate: "2026-01-01",
    generatedAt: "2026-01-01T00:00:00Z",
    locale: "en-US",
    title: "t",
    body: "b",
    sourceIds: ["s"],
  };
  // The list has 62 elements and the first is no entry. 59 fits a cut to 60 elements before the
  // bad one is dropped; in the other order 60 would remain.
  expect(
    parseGeneratedDailyEntries(JSON.stringify([1, ...Array.from({ length: 61 }, () => entry)])),
  ).toHaveLength(59);
  // The reference link is resolved through its definition and its id lowered, while the address
  // inside code does not count.
  expect([...collectAttachmentLinkIds("[a][x] `attachment://no`\n\n[x]: attachment://AB")]).toEqual(["ab"]);
});

// A number at the start stays in a heading and in a single line such as "5. Mai 2026", but goes
// when the next line continues the list. A text without words takes the fallback title.
test.each([
  ["intro\n## A **bold** [link](x)", "A bold link"],
  ["# 2026 年预算\n\n3 offers", "2026 年预算"],
  ["## 1. Aims", "1. Aims"],
  ["3 offers\n\nBest: A", "3 offers"],
  ["5. Mai 2026: *Protokoll*\n\nAnn", "5. Mai 2026: Protokoll"],
  ["2. **Check** it\n3. Pay", "Check it"],
  ["***", "Note"],
])("the title of %j is %j", (text, title) => {
  expect(markdownTitle(text, "Note")).toBe(title);
});

test("detects web apps among the outputs and the pages that an agent asks to show", () => {
  const assets = ["site/app.js", "site/img/logo.png"];
  const others = ["other.css", "site/report.pdf", "site/poster.png"];
  // The order matters to the slices below: the first three files make up the web app, and the last
  // three stay ordinary files although two of them lie in the same folder.
  const files = ["site/index.html", ...assets, ...others].map((path) => ({ path }));
  expect(splitOutputWebApps(files)).toEqual({
    files: files.slice(3),
    webApps: [{ entry: files[0], files: files.slice(0, 3) }],
  });
  // The root of a local address stands for the page at index.html, whatever the port, and another
  // host has no output file.
  expect(
    ["http://localhost:3000/", "http://example.com/"].map((url) => outputFileForLocalUrl(url, files)),
  ).toEqual([files[0], undefined]);
  const page = (updatedAt: number) => [{ id: "preview-browser:1", url: "http://localhost/", updatedAt }];
  // Without a cursor the first call asks for nothing and just notes the state of the page at 5.
  // From there an update at 4 is old, and one at 6 asks to show the page.
  const { cursor, requests } = planPreviewBrowserRequests(undefined, "s", page(5));
  expect([
    requests,
    ...[4, 6].map((at) => planPreviewBrowserRequests(cursor, "s", page(at)).requests),
  ]).toEqual([[], [], page(6)]);
});
