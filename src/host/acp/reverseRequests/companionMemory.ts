/*
 * Lets the agent search, extend and prune the user's companion memory and import a file into it.
 * Two builders wrap the handlers: they check the fields and the presence of the memory first, then
 * turn failures into codes. Handlers that change something give the memory a callback that asks
 * the user, and a refusal comes back through it as an error. An import takes two requests: preview
 * offers a file to the memory, and commit names the import by its id, in the same scope.
 */
import { stat } from "node:fs/promises";
import path from "node:path";
import {
  CORVANE_ADD_COMPANION_MEMORY_METHOD,
  CORVANE_DELETE_COMPANION_MEMORY_METHOD,
  CORVANE_IMPORT_COMPANION_MEMORY_METHOD,
  CORVANE_PREVIEW_COMPANION_MEMORY_METHOD,
  CORVANE_SEARCH_COMPANION_MEMORY_METHOD,
} from "@corvane/client-sdk/digitalCompanion/agentTools.ts";
import type { UsersOwn } from "@corvane/client-sdk/toolCalls/usersOwn.ts";
import type { ToolFailureCode } from "@corvane/client-sdk/workbench/toolFailures.ts";
import { createTranslator, isSupportedLocale } from "@corvane/localization";
import { hasOnlyKeys } from "@corvane/client-sdk/validation/values.ts";
import type { ConfirmFacts } from "../../../main/digitalCompanion/memory/tools.ts";
import type { MemoryFileSelection } from "../../../main/digitalCompanion/ports.ts";
import { readDesktopDigitalCompanionMemoryFile } from "../../digitalCompanion/memoryFile.ts";
import { resolveWorkbenchResource } from "../../workbench/files/resolveResource.ts";
import { protocolInteger, readProtocolIdentifier, readProtocolString, refuse } from "../readers.ts";
import { confirmIn } from "./confirmation.ts";
import { errorAnswer, type ErrorMapper } from "./failures.ts";
import type { ReverseRequest, ToolCall } from "./request.ts";

const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";
const REQUEST_INVALID = "DIGITAL_COMPANION_MEMORY_REQUEST_INVALID";
const IMPORT_INVALID = "DIGITAL_COMPANION_MEMORY_IMPORT_INVALID";

/** As many as one search finds. */
const MAX_FORGOTTEN = 100;

/** The user has refused, or nobody could be asked. */
const DECLINED = "TOOL_PERMISSION_DENIED" satisfies ToolFailureCode;

/** Neither a path nor anything else of a failure reaches the agent. */
const codeOr =
  (otherwise: string): ErrorMapper =>
  (failure) => {
    // Something thrown that isn't an Error gets an empty message, which matches nothing below and
    // ends as the general code.
    const message = failure instanceof Error ? failure.message : "";
    if (message === DECLINED)
      return errorAnswer(DECLINED, { details: "The user doesn't want that. Go on without it." });
    // Only a message that is a code from start to end goes through.
    // "WORKBENCH_RESOURCE_SCOPE_DENIED" does, while "ENOSPC: /home/ann/.companion" becomes the
    // fallback. Without the anchors, a code followed by a path would pass too. A new code with a
    // digit or a small letter wouldn't match.
    return errorAnswer(/^(?:DIGITAL_COMPANION_|WORKBENCH_)[A-Z_]+$/.test(message) ? message : otherwise);
  };

/**
 * Adds sessionId to the accepted keys itself, so the handlers list only their own. Unknown keys
 * are refused before the host is looked at.
 */
function requireMemory({ session, params }: ToolCall, keys: readonly string[], unavailable: string) {
  if (!hasOnlyKeys(params, ["sessionId", ...keys])) refuse(MISMATCH);
  const host = session.agentExecutionHost;
  return host?.companionMemoryTool
    ? { workspaceId: host.workspaceId, cwd: host.cwd, memory: host.companionMemoryTool }
    : refuse(unavailable);
}

/** The user sees the facts whole, and clicks. */
const confirmFacts =
  (call: ToolCall, tool: string, act: "remember" | "forget"): ConfirmFacts =>
  async (facts) => {
    // The session id is dropped so that the input can equal that of the agent's tool call:
    // confirmIn compares the two to attach the card to the right call.
    const { sessionId: _, ...input } = call.params;
    const { promptLocale } = call.turn;
    const t = createTranslator(isSupportedLocale(promptLocale) ? promptLocale : "zh-CN");
    // Where nobody can answer, confirmIn gives undefined, the optional call is skipped and the
    // answer stays undefined, which counts as a refusal.
    const answer = await confirmIn(
      call,
      tool,
      input,
    )?.({
      question: t(`toolPermission.ask.${act}`, { count: facts.length }),
      entries: facts.map((text) => ({ kind: "text", text })),
      act: t(`toolPermission.act.${act}`),
    });
    // Thrown instead of returned, so that a memory that awaits the callback doesn't go on to
    // write. codeOr knows this message and tells the agent to go on without it.
    if (answer !== "allowed") throw new Error(DECLINED);
  };

const receiveCompanionMemoryAccessRequest = (
  method: string,
  usersOwn: UsersOwn,
  keys: readonly string[],
  serve: (call: ToolCall, host: ReturnType<typeof requireMemory>) => unknown,
): ReverseRequest => ({
  method,
  usersOwn,
  // A question must not outlive its turn.
  kind: "file",
  refusals: { invalid: REQUEST_INVALID, foreign: MISMATCH },
  serve: (call) => serve(call, requireMemory(call, keys, "DIGITAL_COMPANION_MEMORY_UNAVAILABLE")),
  failure: codeOr("DIGITAL_COMPANION_MEMORY_FAILED"),
});

/** The user's message that a change belongs to; planning changes nothing. */
const writingSource = ({ turn }: ToolCall) =>
  (turn.mode === "PLAN" ? undefined : turn.context.companionMemorySource) ??
  refuse("DIGITAL_COMPANION_MEMORY_WRITE_DENIED");

/**
 * Doesn't ask for a writing source, so it works while planning too. Fields that the agent has left
 * out aren't passed on.
 */
const search = receiveCompanionMemoryAccessRequest(
  CORVANE_SEARCH_COMPANION_MEMORY_METHOD,
  { tells: "private", changes: false },
  ["query", "limit"],
  ({ params: { query, limit } }, { workspaceId, memory }) =>
    memory.searchWorkbenchMemories(workspaceId, {
      ...(limit !== undefined && { limit: protocolInteger(limit, 1, 100, REQUEST_INVALID) }),
      ...(query !== undefined && { query: readProtocolString(query, 4000, REQUEST_INVALID) }),
    }),
);

const add = receiveCompanionMemoryAccessRequest(
  CORVANE_ADD_COMPANION_MEMORY_METHOD,
  // Whoever remembers something tells nothing of what was remembered before.
  { tells: "personal", changes: true },
  ["content"],
  (call, { workspaceId, memory }) => {
    // Comes first, so a turn that may not write is refused before the content is read or the user
    // is asked.
    const { sessionId, sourceSequence } = writingSource(call);
    const content = readProtocolString(call.params["content"], 1000, REQUEST_INVALID).trim();
    const confirm = confirmFacts(call, "memory_save", "remember");
    return memory.addWorkbenchMemory(workspaceId, { content }, sessionId, sourceSequence, confirm);
  },
);

const remove = receiveCompanionMemoryAccessRequest(
  CORVANE_DELETE_COMPANION_MEMORY_METHOD,
  { tells: "private", changes: true },
  ["id", "ids"],
  (call, { workspaceId, memory }) => {
    const { sessionId, sourceSequence } = writingSource(call);
    // Accepts one id or a list: { id: "m1" } becomes ["m1"]. If both are sent, ids counts and id
    // is ignored.
    const { id, ids = [id] } = call.params;
    if (!Array.isArray(ids) || ids.length > MAX_FORGOTTEN) return refuse(REQUEST_INVALID);
    const facts = { ids: ids.map((each) => readProtocolIdentifier(each, 128, REQUEST_INVALID)) };
    // One card for all of them.
    const confirm = confirmFacts(call, "memory_forget", "forget");
    return memory.deleteWorkbenchMemory(workspaceId, facts, sessionId, sourceSequence, confirm);
  },
);

/**
 * The counterpart of the builder above for imports, with codes of its own. What it tells is the
 * same for both handlers; only whether they change something differs.
 */
const receiveCompanionMemoryRequest = (
  method: string,
  changes: boolean,
  keys: readonly string[],
  serve: (call: ToolCall, host: ReturnType<typeof requireMemory>) => unknown,
): ReverseRequest => ({
  method,
  usersOwn: { tells: "personal", changes },
  kind: "file",
  refusals: { invalid: IMPORT_INVALID, foreign: MISMATCH },
  serve: (call) => serve(call, requireMemory(call, keys, "DIGITAL_COMPANION_MEMORY_IMPORT_UNAVAILABLE")),
  failure: codeOr("DIGITAL_COMPANION_MEMORY_IMPORT_READ_FAILED"),
});

/** A file that is swapped between being found and being read is not imported. */
async function selectFile(
  cwd: string,
  input: string,
  attachment?: { readonly name: string; readonly size: number },
) {
  const found = await resolveWorkbenchResource(cwd, input);
  // Judges the file that was found, not the name that the attachment goes by.
  if (path.extname(found.name).toLowerCase() !== ".md") refuse(IMPORT_INVALID);
  const selection: MemoryFileSelection = {
    fileName: attachment?.name ?? found.name,
    // Runs only when the memory reads, which may be well after the file was found. The path is
    // therefore resolved again and compared with the file that is open by then: same path, device
    // and inode. An attachment must also have the size it was attached with, since a file
    // rewritten in place keeps its inode. A file named by path has no such size to compare with.
    read: () =>
      readDesktopDigitalCompanionMemoryFile(found.path, async (opened) => {
        const again = await resolveWorkbenchResource(cwd, input);
        const there = await stat(again.path);
        const isSame =
          again.path === found.path &&
          there.dev === opened.dev &&
          there.ino === opened.ino &&
          (!attachment || attachment.size === opened.size);
        if (!isSame) refuse("WORKBENCH_RESOURCE_SCOPE_DENIED");
      }),
  };
  return selection;
}

const preview = receiveCompanionMemoryRequest(
  CORVANE_PREVIEW_COMPANION_MEMORY_METHOD,
  false,
  ["attachmentId", "sourcePath"],
  async ({ session, params }, { workspaceId, cwd, memory }) => {
    const { attachmentId, sourcePath } = params;
    // Exactly one of the two has to be there. Both missing gives true === true and both present
    // gives false === false, and either is refused.
    if ((attachmentId === undefined) === (sourcePath === undefined)) refuse(IMPORT_INVALID);
    // The agent sends only an id; the uri, name and size come from what the session has
    // authorized.
    const attachment =
      attachmentId === undefined
        ? undefined
        : (session.sessionAuthorizedAttachments.get(
            readProtocolIdentifier(attachmentId, 128, IMPORT_INVALID),
          ) ?? refuse("WORKBENCH_ATTACHMENT_SCOPE_DENIED"));
    // An attachment's uri goes through the same resolving as a path that the agent names, so being
    // attached doesn't spare it those checks.
    const input = attachment?.uri ?? readProtocolString(sourcePath, 4096, IMPORT_INVALID);
    const selection = await selectFile(cwd, input, attachment);
    return memory.previewWorkbenchMemoryImport(
      workspaceId,
      selection,
      session.personalSkillMaterializationScopeId,
    );
  },
);

const commit = receiveCompanionMemoryRequest(
  CORVANE_IMPORT_COMPANION_MEMORY_METHOD,
  true,
  ["importId"],
  (call, { workspaceId, memory }) => {
    const { session, turn, params } = call;
    // The permission belongs to the turn, so knowing an importId isn't enough.
    if (!turn.companionMemoryImportAuthorized) refuse("DIGITAL_COMPANION_MEMORY_IMPORT_NOT_REQUESTED");
    const importId = readProtocolIdentifier(params["importId"], 128, IMPORT_INVALID);
    // The user's request permits the import as such; the callback still lets them see the facts
    // and decline.
    return memory.importWorkbenchMemory(
      workspaceId,
      importId,
      session.personalSkillMaterializationScopeId,
      confirmFacts(call, "memory_import", "remember"),
    );
  },
);

export const companionMemoryTools: readonly ReverseRequest[] = [search, add, remove, preview, commit];
