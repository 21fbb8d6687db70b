/*
 * Lets agents list, read and write in the active wiki of a workspace. Each call opens the
 * repository first and passes that same record to the port. Listings and reads open it again
 * afterwards and reject if the answer would belong to another wiki, while writes stay with the
 * folder they began in and then tell the index what was added. Results carry the repository's id
 * and name, and an agent can send the id back with its next list or read request to stay with that
 * wiki.
 */
import { createHash } from "node:crypto";
import path from "node:path";
import { partEnd } from "@corvane/client-sdk/text/shorten.ts";
import {
  parseWorkbenchWikiListRequest,
  parseWorkbenchWikiListResult,
  parseWorkbenchWikiReadRequest,
  WIKI_READ_CHUNK_CHARS,
  type WorkbenchWikiDocumentChunk,
  type WorkbenchWikiEntryListing,
  type WorkbenchWikiListRequest,
  type WorkbenchWikiReadRequest,
} from "@corvane/client-sdk/personalWiki/agentTools.ts";
import type {
  PersonalWikiDirectoryQuery,
  PersonalWikiDocument,
  WorkbenchWikiDirectoryListing,
} from "../../shared/personalWiki/records.ts";
import { checkedNote, localEntryName, localParentPath, localRelativePath } from "./inputs.ts";
import type { NewWikiArchive, NewWikiNote, PersonalWikiRepositoryPort } from "./ports.ts";
import { SCOPE_DENIED, type OpenedWikiRepository, type PersonalWikiRepositories } from "./repositories.ts";

export interface WorkbenchWikiWriteResult extends Pick<PersonalWikiDocument, "path" | "title" | "size"> {
  readonly repositoryId: string;
  readonly repositoryName: string;
}

const LIST_SCOPE_CHANGED = "WIKI_LIST_SCOPE_CHANGED";
const READ_SCOPE_CHANGED = "WIKI_READ_SCOPE_CHANGED";

/**
 * The index scope holds the member and the workspace, so the same folder under another member
 * isn't the same repository. The name isn't compared.
 */
const isSameRepository = (
  { repository: one }: OpenedWikiRepository,
  { repository: other }: OpenedWikiRepository,
) => one.id === other.id && one.path === other.path && one.indexScope === other.indexScope;

const named = ({ repository }: OpenedWikiRepository) => ({
  repositoryId: repository.id,
  repositoryName: repository.name,
});

/** What agents do with the wiki that is open, and where pages can save to. */
export function workbenchWikiTools(
  { open, refreshIndex }: Pick<PersonalWikiRepositories, "open" | "refreshIndex">,
  port: PersonalWikiRepositoryPort,
) {
  /**
   * The open wiki, for something that takes a while. The user may go on to another wiki meanwhile, whose
   * content must not pass for that of the first; `stillOpen` tells.
   */
  async function choose(workspaceId: string, repositoryId: string | undefined, changedCode: string) {
    // Opened without an id, this is the active folder, even when the request names one; the named
    // id is only compared with it. A request that goes on with wiki A after the user has selected
    // B is thus refused and not answered from B.
    const chosen = await open(workspaceId);
    if (repositoryId !== undefined && repositoryId !== chosen.repository.id) throw new Error(changedCode);
    return {
      ...chosen,
      // Call it after the slow work and before the result is returned; a check made earlier would
      // miss a switch during the work. If no folder is left at all, the rejection comes from open
      // and has its code, not changedCode.
      stillOpen: async () => {
        if (!isSameRepository(chosen, await open(workspaceId))) throw new Error(changedCode);
      },
    };
  }

  async function written(
    chosen: OpenedWikiRepository,
    { path: file, title, size }: PersonalWikiDocument,
  ): Promise<WorkbenchWikiWriteResult> {
    // This waits a short time at most and swallows index failures, so a saved note is reported as
    // saved even when the index lags.
    await refreshIndex(chosen.repository, file);
    return { ...named(chosen), path: file, title, size };
  }

  return {
    /** Rejects where nothing could be saved. */
    async requireWorkbenchWikiFolder(workspaceId: string, parentPath: string): Promise<void> {
      await port.requireFolder((await open(workspaceId)).repository, localParentPath(parentPath));
    },

    async listWorkbenchWikiDirectories(
      workspaceId: string,
      { search, page, pageSize }: PersonalWikiDirectoryQuery = {},
    ): Promise<WorkbenchWikiDirectoryListing> {
      const chosen = await choose(workspaceId, undefined, SCOPE_DENIED);
      // Optional fields are left out when undefined and not passed on as undefined keys.
      const found = await port.queryIndex(chosen.repository, {
        kind: "entries",
        directoriesOnly: true,
        waitForReady: true,
        locale: chosen.locale,
        ...(search !== undefined && { search }),
        ...(page !== undefined && { page }),
        ...(pageSize !== undefined && { pageSize }),
      });
      await chosen.stillOpen();
      // One directory is put in front of those found, and the total counts it: 3 found on a single
      // page make 4 listed and a total of 4. The listing is complete only if the index also
      // skipped nothing.
      return {
        ...named(chosen),
        directories: ["", ...found.entries.map((entry) => entry.path)],
        totalDirectoryCount: found.total + 1,
        page: found.page,
        pageSize: found.pageSize,
        complete: found.complete && found.index.skipped === 0,
        indexState: found.index.state,
        skipped: found.index.skipped,
      };
    },

    async listWorkbenchWikiEntries(
      workspaceId: string,
      request: WorkbenchWikiListRequest,
    ): Promise<WorkbenchWikiEntryListing> {
      // The repository id is split off for the comparison in choose, so it doesn't go into the
      // index query.
      const { repositoryId, ...query } = parseWorkbenchWikiListRequest(request);
      const chosen = await choose(workspaceId, repositoryId, LIST_SCOPE_CHANGED);
      // The request's fields are spread first, so the fixed ones below win over anything of the
      // same name.
      const found = await port.queryIndex(chosen.repository, {
        ...query,
        kind: "entries",
        scopedToDirectory: true,
        waitForReady: true,
        locale: chosen.locale,
      });
      await chosen.stillOpen();
      const { page, pageSize, total, complete, index } = found;
      // The count for this listing is preferred, even when it is 0; the count for the whole index
      // is used only when there is none.
      const skipped = found.listingSkipped ?? index.skipped;
      // The result goes through the shared parser before it is returned. With page 2, a page size
      // of 50 and a total of 120, 100 is below 120 and nextPage is 3; on page 3, 150 isn't, and
      // the field is left out.
      return parseWorkbenchWikiListResult({
        ...named(chosen),
        path: query.path,
        entries: found.entries.map((entry) => ({ path: entry.path, name: entry.name, kind: entry.kind })),
        page,
        pageSize,
        total,
        ...(page * pageSize < total && { nextPage: page + 1 }),
        complete: complete && index.state === "READY" && skipped === 0,
        indexState: index.state,
        skipped,
      });
    },

    async readWorkbenchWikiDocument(
      workspaceId: string,
      request: WorkbenchWikiReadRequest,
    ): Promise<WorkbenchWikiDocumentChunk> {
      const asked = parseWorkbenchWikiReadRequest(request);
      const chosen = await choose(workspaceId, asked.repositoryId, READ_SCOPE_CHANGED);
      const { bodyMarkdown: body } = await port.readDocument(
        chosen.repository,
        localRelativePath(asked.path),
      );
      await chosen.stillOpen();
      // A long document is read in several calls. The hash of the whole body ties them together:
      // an agent that sends back the version of its first chunk is refused once the text has
      // changed, so it can't join parts of two texts.
      const version = createHash("sha256").update(body).digest("hex");
      if (asked.version !== undefined && asked.version !== version)
        throw new Error("WIKI_READ_VERSION_CHANGED");
      const { offset = 0 } = asked;
      // An offset equal to the length is allowed, or an empty document couldn't be read from 0.
      if (offset > body.length) throw new Error("WIKI_READ_INVALID");
      // The path is returned beside the content, so its length is taken off the chunk's budget.
      // Offsets count UTF-16 units of the string, not bytes.
      const end = partEnd(body, offset, WIKI_READ_CHUNK_CHARS - asked.path.length);
      const complete = end === body.length;
      return {
        ...named(chosen),
        path: asked.path,
        content: body.slice(offset, end),
        offset,
        totalCharacters: body.length,
        version,
        complete,
        ...(!complete && { nextOffset: end }),
      };
    },

    async writeWorkbenchWikiNote(workspaceId: string, note: NewWikiNote): Promise<WorkbenchWikiWriteResult> {
      // There is no check afterwards whether the wiki is still open: the note is already in the
      // chosen folder, and the result names that one.
      const chosen = await open(workspaceId);
      return written(chosen, await port.addReply(chosen.repository, checkedNote(note)));
    },

    /** The caller has checked that the assets may be read. */
    async writeWorkbenchWikiArchive(
      workspaceId: string,
      { assetDirectory, assets, ...note }: NewWikiArchive,
    ): Promise<WorkbenchWikiWriteResult> {
      const chosen = await open(workspaceId);
      // The asset fields are split off so that checkedNote sees only the note, and are put back
      // unchanged.
      const archive = { ...checkedNote(note), assetDirectory, assets };
      return written(chosen, await port.addConversationArchive(chosen.repository, archive));
    },

    /** The caller has checked that the file may be read. */
    async importWorkbenchWikiFile(
      workspaceId: string,
      input: { readonly sourcePath: string; readonly fileName?: string; readonly parentPath: string },
    ) {
      const chosen = await open(workspaceId);
      // Only an undefined name falls back to that of the source file; an empty one still goes to
      // localEntryName.
      const { sourcePath, fileName = path.basename(sourcePath), parentPath } = input;
      const added = await port.addFile(chosen.repository, {
        sourcePath,
        name: localEntryName(fileName, "FILE"),
        parentPath: localParentPath(parentPath),
        locale: chosen.locale,
        workspaceId,
      });
      // The path comes from the port's answer and not from the input, so the index is told of the
      // file that was really added.
      await refreshIndex(chosen.repository, added.path);
      return { ...named(chosen), path: added.path };
    },
  };
}

export type WorkbenchWikiTools = ReturnType<typeof workbenchWikiTools>;
