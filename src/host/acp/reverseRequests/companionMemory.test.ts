/*
 * Sends memory requests through a fake agent to a mocked memory, with real files in temporary
 * folders. openTurn opens a session with a prompt that is left running and returns the mocks, the
 * session and a function for asking. The tests cover the codes of refusals, planning, the card
 * that asks the user, and which files can be previewed.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import {
  CORVANE_ADD_COMPANION_MEMORY_METHOD,
  CORVANE_IMPORT_COMPANION_MEMORY_METHOD,
  CORVANE_PREVIEW_COMPANION_MEMORY_METHOD,
  CORVANE_SEARCH_COMPANION_MEMORY_METHOD,
} from "@corvane/client-sdk/digitalCompanion/agentTools.ts";
import { expect, test, vi } from "vitest";
import type { PromptOptions } from "../../../main/agentRuntime/agentSession.ts";
import type { SessionUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import type { CompanionMemoryTool } from "../../../main/agentRuntime/executionHost.ts";
import type { MemoryFileSelection } from "../../../main/digitalCompanion/ports.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { openFakeSession, take } from "../testing/fakeAgent.ts";

/**
 * Derived from the real signature, so the mocks below stop compiling if the parameters of
 * addWorkbenchMemory change in a way that they don't fit.
 */
type SaveCall = Parameters<CompanionMemoryTool["addWorkbenchMemory"]>;

/**
 * Names the message that a change belongs to. Without companionMemorySource, adding and deleting
 * are denied.
 */
const turnContext = { companionMemorySource: { sessionId: "s1", sourceSequence: 3 } };

async function openTurn(options: Partial<PromptOptions> = {}, prompt = "Go", folder?: string) {
  const cwd = folder ?? (await temporaryFolder());
  // The preview mock really reads the file, because the check against swapping runs inside read
  // and not when the file is selected.
  const memory = {
    searchWorkbenchMemories: vi.fn(async () => ({ memories: [], totalCount: 0 })),
    addWorkbenchMemory: vi.fn(async (..._call: SaveCall): Promise<void> => {
      // Fails with a path in its message, so that the table below can show that the agent gets
      // only a general code.
      throw new Error("ENOSPC: /home/ann/.companion");
    }),
    deleteWorkbenchMemory: vi.fn(async () => ({ deleted: false })),
    previewWorkbenchMemoryImport: vi.fn(async (_id: string, file: MemoryFileSelection) => ({
      fileName: file.fileName,
      text: await file.read(),
    })),
    importWorkbenchMemory: vi.fn(async () => ({ importedCount: 1 })),
  };
  const companionMemoryTool = memory as unknown as CompanionMemoryTool;
  const { agent, session } = await openFakeSession({ workspaceId: "w", cwd, companionMemoryTool });
  // The options are spread last and not merged deeply: a turnContext among them replaces the
  // default whole, which is how one row loses its companionMemorySource.
  session
    .prompt(prompt, { turnContext: { ...turnContext, userText: prompt }, ...options })
    .catch(() => undefined);
  await agent.hear();
  const ask = (method: string, params: object) => agent.ask(method, { sessionId: "session-1", ...params });
  return { ask, memory, session };
}

// A limit has to be a whole number from 1 to 100, which rules out 0 and 2.5. "scope" isn't an
// accepted field. A preview needs exactly one of sourcePath and attachmentId, so none and both are
// invalid. The last row is refused because the prompt is just "Go" and asks for no import.
test.each<[string, object, string, Partial<PromptOptions>?]>([
  ["search_companion_memory", { limit: 0 }, "DIGITAL_COMPANION_MEMORY_REQUEST_INVALID"],
  ["search_companion_memory", { limit: 2.5 }, "DIGITAL_COMPANION_MEMORY_REQUEST_INVALID"],
  ["search_companion_memory", { scope: "account" }, "WORKBENCH_ACP_SESSION_MISMATCH"],
  ["add_companion_memory", { content: "Likes tea" }, "DIGITAL_COMPANION_MEMORY_FAILED"],
  [
    "add_companion_memory",
    { content: "Likes tea" },
    "DIGITAL_COMPANION_MEMORY_WRITE_DENIED",
    { mode: "PLAN" },
  ],
  [
    "delete_companion_memory",
    { id: "m1" },
    "DIGITAL_COMPANION_MEMORY_WRITE_DENIED",
    { turnContext: { userText: "" } },
  ],
  ["preview_companion_memory", {}, "DIGITAL_COMPANION_MEMORY_IMPORT_INVALID"],
  [
    "preview_companion_memory",
    { sourcePath: "a.md", attachmentId: "a" },
    "DIGITAL_COMPANION_MEMORY_IMPORT_INVALID",
  ],
  ["preview_companion_memory", { sourcePath: "/etc/hostname" }, "WORKBENCH_RESOURCE_SCOPE_DENIED"],
  ["preview_companion_memory", { attachmentId: "foreign" }, "WORKBENCH_ATTACHMENT_SCOPE_DENIED"],
  ["import_companion_memory", { importId: "i1" }, "DIGITAL_COMPANION_MEMORY_IMPORT_NOT_REQUESTED"],
])("%s with %j is refused", async (method, params, message, options) => {
  const { ask } = await openTurn(options);
  expect(await ask(`corvane/session/${method}`, params)).toMatchObject({ error: { message } });
});

test("planning may look into the memory, and only a request to import imports", async () => {
  const { ask, memory } = await openTurn({ mode: "PLAN" });
  expect(await ask(CORVANE_SEARCH_COMPANION_MEMORY_METHOD, { query: "tea" })).toMatchObject({
    result: { totalCount: 0 },
  });
  // The session id that came with the request isn't passed on to the memory.
  expect(memory.searchWorkbenchMemories).toHaveBeenCalledWith("w", { query: "tea" });
  // The prompt asks for notes.md to be imported into the memory, and that is what allows the
  // import in this turn.
  const asked = await openTurn({}, "把 notes.md 导入记忆");
  expect(await asked.ask(CORVANE_IMPORT_COMPANION_MEMORY_METHOD, { importId: "i1" })).toMatchObject({
    result: { importedCount: 1 },
  });
});

test("a card shows what is to be remembered, and nothing is written without a click", async () => {
  const written = vi.fn();
  const { ask, memory, session } = await openTurn({}, "Summarise mail.txt");
  // Behaves like a memory that asks before it writes. When the user declines, confirm throws, and
  // the line that writes isn't reached. The gaps in the parameters skip the session id and the
  // sequence number.
  memory.addWorkbenchMemory.mockImplementation(async (...[, { content }, , , confirm]: SaveCall) => {
    await confirm([content]);
    written(content);
  });
  // Refusing comes first, so the single write counted at the end has to stem from the second
  // round.
  for (const [option, answer] of [
    ["reject_once", { error: { message: "TOOL_PERMISSION_DENIED" } }],
    ["allow_once", { id: expect.anything() }],
  ] as const) {
    // Not awaited yet: the answer comes only after the click below, and waiting here would block
    // the test.
    const saving = ask(CORVANE_ADD_COMPANION_MEMORY_METHOD, { content: "Pays to DE00" });
    const [asked] = await take(session, 1);
    const { request } = asked as Extract<SessionUpdate, { kind: "permission-request" }>;
    expect(request.card?.entries).toEqual([{ kind: "text", text: "Pays to DE00" }]);
    expect(written).not.toHaveBeenCalled();
    await session.resolvePermission(request.requestId, option);
    expect(await saving).toMatchObject(answer);
    // Takes the update that follows the answer, so that the next round begins with its own
    // permission request.
    await take(session, 1);
  }
  expect(written).toHaveBeenCalledOnce();
});

test("a file is imported only as it was found and as the user attached it", async () => {
  const folder = await temporaryFolder();
  const uri = pathToFileURL(path.join(folder, "a.md")).href;
  // The size is that of "- Me", 4 bytes. "- Replaced" has 10 and is refused below as another file
  // than the one attached.
  const attachments = [{ id: "a1", name: "Mine.md", uri, mediaType: "text/markdown", size: 4 }];
  const { ask } = await openTurn({ attachments }, "Go", folder);
  const preview = (name: string) => ask(CORVANE_PREVIEW_COMPANION_MEMORY_METHOD, { sourcePath: name });
  // The extension is compared in lower case, so ".MD" is accepted.
  await writeFile(path.join(folder, "notes.MD"), "- Likes tea");
  expect(await preview("notes.MD")).toMatchObject({ result: { fileName: "notes.MD", text: "- Likes tea" } });

  await writeFile(path.join(folder, "a.md"), "- Replaced");
  const swapped = { error: { message: "WORKBENCH_RESOURCE_SCOPE_DENIED" } };
  expect(await ask(CORVANE_PREVIEW_COMPANION_MEMORY_METHOD, { attachmentId: "a1" })).toMatchObject(swapped);
  await writeFile(path.join(folder, "a.md"), "- Me");
  // The name is the attachment's, not the "a.md" found on the disk.
  expect(await ask(CORVANE_PREVIEW_COMPANION_MEMORY_METHOD, { attachmentId: "a1" })).toMatchObject({
    result: { fileName: "Mine.md" },
  });

  const invalid = { error: { message: "DIGITAL_COMPANION_MEMORY_IMPORT_INVALID" } };
  // One byte more than 8 MiB: 8,388,609 in all.
  await writeFile(path.join(folder, "large.md"), "x".repeat(8 * 1024 * 1024 + 1));
  expect(await preview("large.md")).toMatchObject(invalid);
  // In UTF-8, 0xe9 has to be followed by two more bytes, so this isn't valid text.
  await writeFile(path.join(folder, "latin.md"), Buffer.from([0x2d, 0x20, 0xe9]));
  expect(await preview("latin.md")).toMatchObject(invalid);
  // The content is the same as that of notes.MD above; only the extension makes the difference.
  await writeFile(path.join(folder, "notes.txt"), "- Likes tea");
  expect(await preview("notes.txt")).toMatchObject(invalid);
});
