/*
 * Serves the agent's requests to list, read and add to the user's personal wiki. `handleRequest`
 * calls an entry's `serve` once it has matched the session and found a running turn; `serve` then
 * finds the wiki on the session's host, reads the parameters and calls the wiki. Notes and
 * archived conversations both go through `save`, which gathers the files that the text names and
 * checks just before writing that the turn still runs. Errors reach the agent through the entry's
 * `failure`, mostly as a fixed message with a code.
 */
import {
  parseWorkbenchWikiListRequest,
  parseWorkbenchWikiReadRequest,
  CORVANE_ARCHIVE_PERSONAL_WIKI_CONVERSATION_METHOD,
  CORVANE_IMPORT_PERSONAL_WIKI_FILE_METHOD,
  CORVANE_LIST_PERSONAL_WIKI_DIRECTORIES_METHOD,
  CORVANE_LIST_PERSONAL_WIKI_ENTRIES_METHOD,
  CORVANE_READ_PERSONAL_WIKI_DOCUMENT_METHOD,
  CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD,
  workbenchWikiDirectoryQuerySchema,
} from "@corvane/client-sdk/personalWiki/agentTools.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { hasControlCharacter, hasOnlyKeys, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { AgentExecutionHost } from "../../../main/agentRuntime/executionHost.ts";
import type { WikiAsset } from "../../../main/personalWiki/ports.ts";
import { preparePersonalWikiReferencedFiles } from "../../../main/personalWiki/referencedFiles.ts";
import {
  resolvePersonalWikiReferencedFile,
  resolveWorkbenchResource,
} from "../../workbench/files/resolveResource.ts";
import { shownFiles } from "../../workbench/files/shownFiles.ts";
import { readProtocolBoolean, readProtocolString, refuse, requireRecord } from "../readers.ts";
import { failsWith, failsWithCode } from "./failures.ts";
import {
  readPersonalWikiBody,
  readPersonalWikiFileName,
  readPersonalWikiParentPath,
} from "./personalWikiFields.ts";
import type { ReverseRequest, ToolCall } from "./request.ts";

const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";
const UNAVAILABLE = "WORKBENCH_PERSONAL_WIKI_WRITE_UNAVAILABLE";
const LIST_INVALID = "WORKBENCH_ACP_PERSONAL_WIKI_LIST_INVALID";
const WRITE_INVALID = "WORKBENCH_ACP_PERSONAL_WIKI_WRITE_INVALID";
const IMPORT_INVALID = "WORKBENCH_ACP_PERSONAL_WIKI_IMPORT_INVALID";
const ARCHIVE_INVALID = "WORKBENCH_WIKI_ARCHIVE_INVALID";
const CANCELLED = "WORKBENCH_WIKI_ARCHIVE_CANCELLED";
/**
 * It bounds the title as it was sent, before the spaces around it are trimmed.
 */
const MAX_TITLE_LENGTH = 180;

type Wiki = NonNullable<AgentExecutionHost["personalWikiTool"]>;

/**
 * A session without a host and a host without a wiki are refused alike, with the caller's code.
 * Otherwise the host's fields come back with `wiki` added, which callers can use without another
 * check.
 */
function requireWiki({ session }: ToolCall, code: string) {
  const host = session.agentExecutionHost;
  return host?.personalWikiTool ? { ...host, wiki: host.personalWikiTool } : refuse(code);
}

/**
 * An unknown parameter is refused instead of ignored: `{ path: "" }` for the directory list ends
 * in `MISMATCH`, before the wiki is looked up.
 */
function requireKeys({ params }: ToolCall, ...keys: readonly string[]): void {
  if (!hasOnlyKeys(params, ["sessionId", ...keys])) refuse(MISMATCH);
}

const receivePersonalWikiDirectoryListRequest: ReverseRequest = {
  method: CORVANE_LIST_PERSONAL_WIKI_DIRECTORIES_METHOD,
  usersOwn: { tells: "private", changes: false },
  refusals: { invalid: LIST_INVALID, foreign: MISMATCH, late: MISMATCH },
  serve(call) {
    requireKeys(call, "search", "page", "pageSize");
    const { workspaceId, wiki } = requireWiki(call, UNAVAILABLE);
    // The session was matched already and is no part of the query, so the schema gets the rest
    // alone.
    const { sessionId: _, ...query } = call.params;
    return wiki.listWorkbenchWikiDirectories(
      workspaceId,
      parse(workbenchWikiDirectoryQuerySchema, query, LIST_INVALID),
    );
  },
  failure: failsWith("Wiki 目录读取失败"),
};

/** All parameters but the session are the request. Failures say no more than their code. */
const reading = (
  method: string,
  refusals: ReverseRequest["refusals"],
  failure: ReverseRequest["failure"],
  serve: (wiki: Wiki, workspaceId: string, request: unknown) => Promise<unknown>,
): ReverseRequest => ({
  method,
  usersOwn: { tells: "private", changes: false },
  refusals,
  failure,
  serve(call) {
    const { owner, wiki, workspaceId } = requireWiki(call, refusals.foreign);
    // The owner isn't passed on, but a session without one is refused before the wiki is asked.
    if (!owner) refuse(refusals.foreign);
    const { sessionId: _, ...request } = call.params;
    return serve(wiki, workspaceId, request);
  },
});

/**
 * An error that begins with the prefix keeps its code and loses the rest:
 * `WIKI_LIST_DIRECTORY_MISSING: /home/ann/notes` is sent as `WIKI_LIST_DIRECTORY_MISSING`.
 */
const receivePersonalWikiEntryListRequest = reading(
  CORVANE_LIST_PERSONAL_WIKI_ENTRIES_METHOD,
  { invalid: "WIKI_LIST_INVALID", foreign: "WIKI_LIST_UNAVAILABLE", late: "WIKI_LIST_SCOPE_CHANGED" },
  failsWithCode(["WIKI_LIST_"], "WIKI_LIST_FAILED"),
  (wiki, workspaceId, request) =>
    wiki.listWorkbenchWikiEntries(workspaceId, parseWorkbenchWikiListRequest(request)),
);

/**
 * An error without the prefix, such as `ENOENT: /home/ann/notes/a.md`, becomes `WIKI_READ_FAILED`,
 * so the path stays here.
 */
const receivePersonalWikiDocumentReadRequest = reading(
  CORVANE_READ_PERSONAL_WIKI_DOCUMENT_METHOD,
  { invalid: "WIKI_READ_INVALID", foreign: "WIKI_READ_UNAVAILABLE", late: "WIKI_READ_SCOPE_CHANGED" },
  failsWithCode(["WIKI_READ_"], "WIKI_READ_FAILED"),
  (wiki, workspaceId, request) =>
    wiki.readWorkbenchWikiDocument(workspaceId, parseWorkbenchWikiReadRequest(request)),
);

/** What is saved tells nothing of what is there. */
const saving: Pick<ReverseRequest, "usersOwn" | "check"> = {
  usersOwn: { tells: "personal", changes: true },
  // Looks at the folder alone; title, text and files wait for `serve`, which reads the folder's
  // path again because nothing is kept from here.
  check(call) {
    const { workspaceId, wiki } = requireWiki(call, UNAVAILABLE);
    return wiki.requireWorkbenchWikiFolder(
      workspaceId,
      readPersonalWikiParentPath(call.params["parentPath"]),
    );
  },
};

/**
 * A note that the agent writes starts without `assets` and `assetDirectory`; an archived
 * conversation may bring its own, to which `save` adds.
 */
interface Note {
  readonly title: string;
  readonly parentPath: string;
  readonly bodyMarkdown: string;
  readonly assets?: readonly WikiAsset[] | undefined;
  readonly assetDirectory?: string | undefined;
}

/** The conversation's files that the text names become the note's attachments; with `shown`, only those in it. */
async function save(
  host: ReturnType<typeof requireWiki>,
  note: Note,
  requireCurrent: () => void,
  shown?: ValueRecord,
) {
  const { workspaceId, wiki, cwd } = host;
  // The copies are disposed of when the function is left, also by an error. That is why the
  // returns below await the wiki: a bare promise would let the disposal start while the wiki may
  // still be reading them.
  await using copies = await shownFiles();
  const { title, parentPath } = note;
  const prepared = await preparePersonalWikiReferencedFiles(
    note.bodyMarkdown,
    async (file) => {
      // `file` is the name as the text has it, and `shown` is looked up by that same spelling:
      // `./r.pdf` isn't found under `r.pdf`.
      const resolved = await resolvePersonalWikiReferencedFile(cwd, file);
      return shown ? copies.take(resolved, shown[file]) : resolved;
    },
    note.assets,
    note.assetDirectory,
  );
  // Finding and copying files takes time, in which the turn may end. Nothing is awaited between
  // this check and the wiki call, so no cancel can come in between; keep it that way.
  requireCurrent();
  const { bodyMarkdown, assets, assetDirectory } = prepared;
  // The archive form needs a directory and at least one file. If the text names no file, or none
  // could be taken, the note is written alone.
  return assetDirectory !== undefined && assets.length > 0
    ? await wiki.writeWorkbenchWikiArchive(workspaceId, {
        title,
        parentPath,
        bodyMarkdown,
        assets,
        assetDirectory,
      })
    : await wiki.writeWorkbenchWikiNote(workspaceId, { title, parentPath, bodyMarkdown });
}

/**
 * There is no `late` code: once the wiki has the note, the agent is told so even if the turn has
 * ended meanwhile. Stopping before that is up to `requireCurrent`.
 */
const receivePersonalWikiNoteWriteRequest: ReverseRequest = {
  method: CORVANE_WRITE_PERSONAL_WIKI_NOTE_METHOD,
  ...saving,
  refusals: { invalid: WRITE_INVALID, foreign: MISMATCH },
  serve(call) {
    requireKeys(call, "title", "bodyMarkdown", "parentPath", "shown");
    const host = requireWiki(call, UNAVAILABLE);
    const { session, turn, params } = call;
    const title = readProtocolString(params["title"], MAX_TITLE_LENGTH, WRITE_INVALID).trim();
    // The title is trimmed already, so `Plan` with a line break after it passes, while a tab or
    // line break inside is refused.
    if (title === "" || /[\t\r\n]/.test(title)) refuse(WRITE_INVALID);
    const bodyMarkdown = readPersonalWikiBody(params["bodyMarkdown"]);
    const parentPath = readPersonalWikiParentPath(params["parentPath"]);
    // Left out, it puts no limit on the files that may be attached; an empty record is still a
    // limit.
    const shown = params["shown"] === undefined ? undefined : requireRecord(params["shown"], WRITE_INVALID);
    // Turns are compared by identity, so a new turn in the same session doesn't count as this one.
    const requireCurrent = () => {
      if (session.turn !== turn) refuse(CANCELLED);
    };
    return save(host, { title, bodyMarkdown, parentPath }, requireCurrent, shown);
  },
  failure: failsWith("Wiki 笔记写入失败"),
};

const receivePersonalWikiConversationArchiveRequest: ReverseRequest = {
  method: CORVANE_ARCHIVE_PERSONAL_WIKI_CONVERSATION_METHOD,
  ...saving,
  refusals: { invalid: ARCHIVE_INVALID, foreign: MISMATCH },
  // The parameters are read before the conversation is, so a bad title or folder is refused
  // without that work. No `shown` goes to `save`, so files that the conversation names are
  // attached without being compared to anything.
  async serve(call) {
    requireKeys(call, "title", "parentPath", "includeProcess");
    const { session, turn, params } = call;
    const unavailable = "WORKBENCH_WIKI_ARCHIVE_UNAVAILABLE";
    const host = requireWiki(call, unavailable);
    const read = turn.context.readConversationArchive ?? refuse(unavailable);
    const title = readProtocolString(params["title"], MAX_TITLE_LENGTH, ARCHIVE_INVALID).trim();
    if (title === "" || hasControlCharacter(title)) refuse(ARCHIVE_INVALID);
    const { includeProcess } = params;
    if (includeProcess !== undefined) readProtocolBoolean(includeProcess, ARCHIVE_INVALID);
    const parentPath = readPersonalWikiParentPath(params["parentPath"]);
    // A cancel takes the reader away at once, before the turn has ended.
    const requireCurrent = () => {
      if (session.turn !== turn || !turn.context.readConversationArchive) refuse(CANCELLED);
    };
    // What is left in `summary` goes back to the agent beside the saved path, as in `{ path:
    // "a.md", messageCount: 2 }`; the text and the files don't.
    const { bodyMarkdown, assets, assetDirectory, ...summary } = await read();
    // Spares the work on files if the conversation was stopped during the read. `save` asks again,
    // since its own work takes time too.
    requireCurrent();
    const note = { title, parentPath, bodyMarkdown, assets, assetDirectory };
    return { ...(await save(host, note, requireCurrent)), ...summary };
  },
  failure: failsWith("WORKBENCH_WIKI_ARCHIVE_FAILED"),
};

const receivePersonalWikiFileImportRequest: ReverseRequest = {
  method: CORVANE_IMPORT_PERSONAL_WIKI_FILE_METHOD,
  ...saving,
  refusals: { invalid: IMPORT_INVALID, foreign: MISMATCH },
  async serve(call) {
    requireKeys(call, "sourcePath", "fileName", "parentPath", "shown");
    const { workspaceId, wiki, cwd } = requireWiki(call, UNAVAILABLE);
    const { sourcePath, fileName, parentPath, shown } = call.params;
    const source = readProtocolString(sourcePath, 4096, IMPORT_INVALID).trim();
    if (source === "" || /[\r\n]/.test(source)) refuse(IMPORT_INVALID);
    // The path is resolved against the conversation's folder; `/etc/passwd` is denied here, before
    // the wiki is called.
    const file = await resolveWorkbenchResource(cwd, source);
    // `fileName` is left out when the agent gave none. As an undefined entry it would override the
    // file's own name in the last call below.
    const place = {
      ...(fileName !== undefined && { fileName: readPersonalWikiFileName(fileName) }),
      parentPath: readPersonalWikiParentPath(parentPath),
    };
    // Without `shown` there is nothing to compare, so the wiki gets the file itself and no copy
    // has to outlive the call.
    if (shown === undefined)
      return wiki.importWorkbenchWikiFile(workspaceId, { sourcePath: file.path, ...place });
    await using copies = await shownFiles();
    const { path } = await copies.take(file, shown);
    // The wiki reads from the path that `take` returned, under the name of the file asked for. A
    // name from the agent comes later in the spread and wins. The `await` keeps the copy until the
    // import is done.
    return await wiki.importWorkbenchWikiFile(workspaceId, {
      sourcePath: path,
      fileName: file.name,
      ...place,
    });
  },
  failure: failsWith("Wiki 产物导入失败"),
};

export const personalWikiTools: readonly ReverseRequest[] = [
  receivePersonalWikiDirectoryListRequest,
  receivePersonalWikiEntryListRequest,
  receivePersonalWikiDocumentReadRequest,
  receivePersonalWikiNoteWriteRequest,
  receivePersonalWikiConversationArchiveRequest,
  receivePersonalWikiFileImportRequest,
];
