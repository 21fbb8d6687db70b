/*
 * Plays scripted conversations against the agent runtime and checks both sides of them: what the
 * tools told the model, and which requests went out to the client. Each script lists the model's
 * tool calls and closing words in order, while `answer` plays the client. The recorded requests
 * are the real proof of consent, since a tool's result alone doesn't show whether somebody was
 * asked. The first test covers file tools that reach into the wiki's folder, the other two the
 * wiki's own tools.
 */
import { symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import {
  CORVANE_LIST_PERSONAL_WIKI_ENTRIES_METHOD,
  CORVANE_READ_PERSONAL_WIKI_DOCUMENT_METHOD,
  CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD,
} from "@corvane/client-sdk/personalWiki/agentTools.ts";
import { CHECK_REQUEST_METHOD } from "@corvane/client-sdk/toolCalls/checkRequest.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { INTERNAL_ERROR, RequestFailure } from "../../protocol/connection.ts";
import { permit, startConversation } from "../../testing/conversation.ts";
import { temporaryFolder } from "../../testing/runtime.ts";

// Permission is refused throughout, so whatever succeeds here went through without a question. The
// script spans two prompts: four calls in one step for the first, and a single read for the
// second.
test("notes are searched without asking, and nothing else outside the folder is", async () => {
  const wiki = await temporaryFolder();
  const other = await temporaryFolder();
  const read = (file: string) => ({ tool: "read_file", input: { path: file } });
  const { prompt, runtime, toolResults } = await startConversation(
    [
      [
        { tool: "search_files", input: { query: "budget", path: wiki } },
        read(path.join(wiki, "a.md")),
        read(path.join(wiki, "out/b.md")),
        { tool: "write_file", input: { path: path.join(wiki, "new.md"), content: "x" } },
      ],
      "Done.",
      read(path.join(wiki, "a.md")),
      "Done.",
    ],
    { answer: permit("reject_once") },
  );
  await writeFile(path.join(wiki, "a.md"), "The budget");
  await writeFile(path.join(other, "b.md"), "secret");
  // The link stands in the wiki but leads out of it. A check of the written path alone would take
  // out/b.md for a note, so this case fails if links aren't followed before deciding.
  await symlink(other, path.join(wiki, "out"));
  const requester = { locale: "en-US" };
  await prompt("What is the budget?", { personalWikiSearchRoot: wiki, requester });
  // Reading is free within the wiki, writing isn't: new.md would lie in the very folder whose a.md
  // was just read, and is refused all the same.
  expect(toolResults()).toEqual([
    `${wiki}/a.md:1:The budget`,
    "1\tThe budget",
    expect.stringContaining("didn't allow"),
    expect.stringContaining("didn't allow"),
  ]);
  // The user has closed the wiki.
  await prompt("And now?", { requester });
  // Two questions stem from the first prompt and one from the second, where a.md needs permission
  // because that prompt no longer names the wiki. The first title has the folder behind the link,
  // not the path that the model gave.
  expect(runtime.requests.map(({ params }) => (params.toolCall as ValueRecord).title)).toEqual(
    [`Read files in ${other}`, `Write ${wiki}/new.md`, `Read files in ${wiki}`].map(
      (title) => `${title} (outside the working folder)`,
    ),
  );
});

test("a list and a note go on from what they began with, and saving is asked for", async () => {
  const id = "0193f6d2-0000-7000-8000-00000000000b";
  const from = { repositoryId: id, repositoryName: "Notes", path: "a.md", complete: false };
  const entries = [{ path: "plans", name: "plans", kind: "DIRECTORY" }];
  const version = "a".repeat(64);
  // The check before saving has no entry here, so its answer is undefined, which counts as no
  // objection.
  const answers: Readonly<Record<string, object>> = {
    "session/request_permission": { outcome: { outcome: "selected", optionId: "allow_once" } },
    [CORVANE_LIST_PERSONAL_WIKI_ENTRIES_METHOD]: {
      ...from,
      entries,
      page: 1,
      pageSize: 100,
      total: 101,
      nextPage: 2,
      indexState: "READY",
      skipped: 1,
    },
    [CORVANE_READ_PERSONAL_WIKI_DOCUMENT_METHOD]: {
      ...from,
      content: "Half",
      offset: 0,
      totalCharacters: 8,
      version,
      nextOffset: 4,
    },
    [CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD]: from,
  };
  const { cwd, runtime, settings, toolResults } = await startConversation(
    [
      { tool: "wiki_list", input: {} },
      { tool: "wiki_list", input: { page: 2, search: "plan" } },
      { tool: "wiki_read", input: { path: "a.md" } },
      { tool: "wiki_read", input: { path: "a.md", offset: 4 } },
      { tool: "wiki_write", input: { title: "Plan", markdown: "# Plan for 3 May\n\nText" } },
      "Done.",
    ],
    { answer: (method) => answers[method] },
  );
  const capabilities = ["List", "Read", "Write"].map((name) => [`personalWiki${name}`, { version: 1 }]);
  const _meta = { corvane: Object.fromEntries(capabilities) };
  await runtime.call("initialize", { clientCapabilities: { _meta } });
  const sessionId = await runtime.open(cwd, settings);
  await runtime.prompt(sessionId, "Look");
  // The note has 8 characters and the answer holds the first 4, hence offset 4. The second read
  // gets the same canned answer, so just its request matters, further below.
  expect(toolResults().slice(2)).toEqual([
    "Half\n(More follows: read on from offset 4.)",
    expect.anything(),
    "Saved in the wiki “Notes” as a.md.",
  ]);
  expect(toolResults()[1]).toMatch(/Only names in this very folder were searched/);
  // With 101 entries and 100 to a page, one is left for page 2. The slash comes from the kind
  // DIRECTORY, the last remark from `complete: false`.
  expect(toolResults()[0]).toMatch(/^plans\/\n\(101 in all: go on with page 2\.\)\n\(Some entries/);
  // The order counts: the check precedes the question, and the question precedes the write. First
  // parts name no repository, later ones do. The session's id differs from run to run, so it is
  // blanked.
  expect(runtime.requests.map(({ method, params }) => [method, { ...params, sessionId: undefined }])).toEqual(
    [
      [CORVANE_LIST_PERSONAL_WIKI_ENTRIES_METHOD, { path: "", page: 1, pageSize: 100 }],
      [
        CORVANE_LIST_PERSONAL_WIKI_ENTRIES_METHOD,
        { path: "", search: "plan", page: 2, pageSize: 100, repositoryId: id },
      ],
      [CORVANE_READ_PERSONAL_WIKI_DOCUMENT_METHOD, { path: "a.md" }],
      [CORVANE_READ_PERSONAL_WIKI_DOCUMENT_METHOD, { path: "a.md", offset: 4, repositoryId: id, version }],
      [CHECK_REQUEST_METHOD, { method: CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD, params: { parentPath: "" } }],
      ["session/request_permission", expect.anything()],
      [
        CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD,
        { title: "Plan", bodyMarkdown: "# Plan\n\n# Plan for 3 May\n\nText", parentPath: "", shown: {} },
      ],
    ],
  );
});

test.each([
  ["REPOSITORY_NOT_FOUND", "create or choose one"],
  ["ENTRY_UNAVAILABLE", "no folder Plans"],
])("where saving fails with %s, nobody is asked to allow it", async (code, advice) => {
  const { cwd, runtime, settings, toolResults } = await startConversation(
    [{ tool: "wiki_write", input: { title: "Plan", markdown: "Text", folder: "Plans" } }, "Done."],
    {
      // Every request fails alike, so the very first one, the check, already decides the outcome.
      answer() {
        throw new RequestFailure(INTERNAL_ERROR, "WORKBENCH_REQUEST_REFUSED", {
          details: `DESKTOP_PERSONAL_WIKI_${code}`,
        });
      },
    },
  );
  const _meta = { corvane: { personalWikiWrite: { version: 1 } } };
  await runtime.call("initialize", { clientCapabilities: { _meta } });
  await runtime.prompt(await runtime.open(cwd, settings), "Save that");
  expect(toolResults()).toEqual([expect.stringContaining(advice)]);
  // That one request is the check; a question to the user would have made it two.
  expect(runtime.requests).toHaveLength(1);
});
