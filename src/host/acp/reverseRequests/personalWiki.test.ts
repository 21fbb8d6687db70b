/*
 * Asks for the personal wiki's tools over a fake agent connection and checks which wiki function
 * is reached, with what, or which error goes back. `openTurn` sets up a running turn with a mocked
 * wiki; the tests then send requests through `ask` and look at both the response and the mocks'
 * calls. Files that notes name are written into the turn's own temporary folder, so the tests can
 * also change their content or point outside it.
 */
import { hash } from "node:crypto";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import {
  CORVANE_ARCHIVE_PERSONAL_WIKI_CONVERSATION_METHOD,
  CORVANE_IMPORT_PERSONAL_WIKI_FILE_METHOD,
  CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD,
} from "@corvane/client-sdk/personalWiki/agentTools.ts";
import { expect, test, vi } from "vitest";
import type { PromptOptions } from "../../../main/agentRuntime/agentSession.ts";
import type { AgentExecutionHost } from "../../../main/agentRuntime/executionHost.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { openFakeSession } from "../testing/fakeAgent.ts";

const owner = { tenantId: "t", workspaceId: "w", actorId: "me" };
const archive = { bodyMarkdown: "Said", messageCount: 2, attachmentCount: 0, capturedAt: "2026" };

/**
 * The fake agent leaves the prompt unanswered, so the turn keeps running while requests are made.
 * `hear` takes the prompt off the line first; otherwise `ask` would get it in place of its
 * response. The `catch` keeps a turn that ends badly from failing the test as an unhandled
 * rejection.
 */
async function openTurn(options: Partial<PromptOptions> = {}) {
  const cwd = await temporaryFolder();
  const wiki = {
    listWorkbenchWikiDirectories: vi.fn(async () => ({ directories: [""] })),
    listWorkbenchWikiEntries: vi.fn(async () => {
      // The path is there to be lost: the refusals below expect `WIKI_LIST_DIRECTORY_MISSING`
      // without it.
      throw new Error("WIKI_LIST_DIRECTORY_MISSING: /home/ann/notes");
    }),
    readWorkbenchWikiDocument: vi.fn(async () => {
      throw new Error("ENOENT: /home/ann/notes/a.md");
    }),
    writeWorkbenchWikiNote: vi.fn(async () => ({ path: "a.md" })),
    writeWorkbenchWikiArchive: vi.fn(async () => ({ path: "b.md" })),
    importWorkbenchWikiFile: vi.fn(async () => ({ path: "c.md" })),
  };
  const personalWikiTool = wiki as unknown as AgentExecutionHost["personalWikiTool"] & object;
  const { agent, session } = await openFakeSession({ workspaceId: "w", cwd, owner, personalWikiTool });
  session.prompt("Go", options).catch(() => undefined);
  await agent.hear();
  const ask = (method: string, params: object) => agent.ask(method, { sessionId: "session-1", ...params });
  return { agent, session, ask, cwd, wiki };
}

test("the task's files that a note names are saved along, and no others", async () => {
  const { ask, cwd, wiki } = await openTurn();
  const note = { title: " Plan ", parentPath: "docs/notes" };
  // The named file lies outside the turn's folder, so the note is saved as plain text through the
  // note writer. The title loses its outer spaces and `\r\n` becomes `\n`.
  await ask(CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD, { ...note, bodyMarkdown: "See `/etc/passwd`\r\n" });
  expect(wiki.writeWorkbenchWikiNote).toHaveBeenCalledWith("w", {
    title: "Plan",
    parentPath: "docs/notes",
    bodyMarkdown: "See `/etc/passwd`\n",
  });
  await writeFile(path.join(cwd, "r.pdf"), "pdf");
  // The same note with a file from the turn's folder goes to the archive writer; `b.md` is the
  // path that this mock returns.
  expect(
    await ask(CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD, { ...note, bodyMarkdown: "`./r.pdf`" }),
  ).toMatchObject({
    result: { path: "b.md" },
  });
  // The attachment gets a new name, and without `shown` its source is the file itself rather than
  // a copy.
  const assets = [{ sourcePath: path.join(cwd, "r.pdf"), name: "file-1.pdf" }];
  expect(wiki.writeWorkbenchWikiArchive).toHaveBeenCalledWith("w", expect.objectContaining({ assets }));
  await ask(CORVANE_IMPORT_PERSONAL_WIKI_FILE_METHOD, { sourcePath: "r.pdf", parentPath: "" });
  const sourcePath = path.join(cwd, "r.pdf");
  expect(wiki.importWorkbenchWikiFile).toHaveBeenCalledWith("w", { sourcePath, parentPath: "" });
});

test("a file that has changed since the user was shown it isn't saved", async () => {
  const { ask, cwd, wiki } = await openTurn();
  await writeFile(path.join(cwd, "r.pdf"), "changed");
  const file = { sourcePath: "r.pdf", parentPath: "" };
  const [seen, changed] = ["seen", "changed"].map((text) => hash("sha256", text));
  expect(await ask(CORVANE_IMPORT_PERSONAL_WIKI_FILE_METHOD, { ...file, shown: seen })).toMatchObject({
    error: { data: { details: "WORKBENCH_RESOURCE_CHANGED" } },
  });
  // The keys of `shown` are the names as the text spells them, here with `./`. A changed file
  // costs a note its attachment but not its text, whereas an import has nothing else to save and
  // fails.
  const note = { title: "Plan", parentPath: "", bodyMarkdown: "`./r.pdf`", shown: { "./r.pdf": seen } };
  await ask(CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD, note);
  expect(wiki.writeWorkbenchWikiArchive).not.toHaveBeenCalled();
  expect(wiki.writeWorkbenchWikiNote).toHaveBeenCalledOnce();
  await ask(CORVANE_IMPORT_PERSONAL_WIKI_FILE_METHOD, { ...file, shown: changed });
  expect(wiki.importWorkbenchWikiFile).toHaveBeenCalledOnce();
});

// The columns are the method's last part, the parameters, the message and the details. A row
// without details expects an error without `data`. The first fault decides: `{ title: "a",
// bodyMarkdown: "" }` has a valid title and an empty text, which is allowed, so it fails on the
// missing folder.
test.each<[string, object, string, string?]>([
  [
    "list_personal_wiki_directories",
    { pageSize: 25 },
    "Wiki 目录读取失败",
    "WORKBENCH_ACP_PERSONAL_WIKI_LIST_INVALID",
  ],
  ["list_personal_wiki_directories", { path: "" }, "Wiki 目录读取失败", "WORKBENCH_ACP_SESSION_MISMATCH"],
  ["list_personal_wiki_entries", { path: "../x" }, "WIKI_LIST_INVALID"],
  ["list_personal_wiki_entries", { path: "" }, "WIKI_LIST_DIRECTORY_MISSING"],
  ["read_personal_wiki_document", { path: "a.md" }, "WIKI_READ_FAILED"],
  [
    "write_personal_wiki_note",
    { title: "a\tb" },
    "Wiki 笔记写入失败",
    "WORKBENCH_ACP_PERSONAL_WIKI_WRITE_INVALID",
  ],
  [
    "write_personal_wiki_note",
    { title: "a", bodyMarkdown: "" },
    "Wiki 笔记写入失败",
    "WORKBENCH_ACP_PERSONAL_WIKI_PATH_INVALID",
  ],
  [
    "import_personal_wiki_file",
    { sourcePath: "/etc/passwd", parentPath: "" },
    "Wiki 产物导入失败",
    "WORKBENCH_RESOURCE_SCOPE_DENIED",
  ],
  [
    "archive_personal_wiki_conversation",
    { title: "a" },
    "WORKBENCH_WIKI_ARCHIVE_FAILED",
    "WORKBENCH_WIKI_ARCHIVE_UNAVAILABLE",
  ],
])("%s with %j is refused", async (method, params, message, details) => {
  // The wiki is available, so the archive row's `UNAVAILABLE` comes from a missing reader although
  // one is passed here: a turn in plan mode doesn't offer it.
  const readConversationArchive = async () => archive;
  const { ask } = await openTurn({ mode: "PLAN", turnContext: { userText: "Go", readConversationArchive } });
  expect((await ask(`corvane/session/${method}`, params)).error).toEqual({
    code: -32000,
    message,
    ...(details !== undefined && { data: { details } }),
  });
});

test("a conversation that is stopped while it is read is not archived", async () => {
  const reading = Promise.withResolvers<typeof archive>();
  // The first read hangs until `reading` is resolved, which leaves time to cancel in the middle of
  // it.
  const read = vi.fn(async () => archive).mockImplementationOnce(() => reading.promise);
  const { agent, session, ask, wiki } = await openTurn({
    turnContext: { userText: "Go", readConversationArchive: read },
  });
  const input = { title: "Talk", parentPath: "" };
  const asked = ask(CORVANE_ARCHIVE_PERSONAL_WIKI_CONVERSATION_METHOD, input);
  // A cancel before the reader is called would be refused for another reason.
  await vi.waitUntil(() => read.mock.calls.length > 0);
  void session.cancel();
  // `ask` gives the next message that the agent hears. While the read hangs that is the cancel,
  // and the response itself follows only after the read is done.
  expect(await asked).toMatchObject({ method: "session/cancel" });
  reading.resolve(archive);
  expect(await agent.hear()).toMatchObject({
    error: { data: { details: "WORKBENCH_WIKI_ARCHIVE_CANCELLED" } },
  });
  // This archive has no asset directory, so if it were saved it would go to the note writer.
  expect(wiki.writeWorkbenchWikiNote).not.toHaveBeenCalled();

  const again = await openTurn({
    turnContext: { userText: "Go", readConversationArchive: async () => archive },
  });
  expect(await again.ask(CORVANE_ARCHIVE_PERSONAL_WIKI_CONVERSATION_METHOD, input)).toMatchObject({
    result: { path: "a.md", messageCount: 2 },
  });
});
