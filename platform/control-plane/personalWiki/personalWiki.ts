/*
 * Stores wiki pages that belong to one member in one workspace and serves their listing, search,
 * reading, editing and deletion. Other modules add pages through an exported function and can
 * report which source files have been replaced, which marks pages as outdated when they are
 * listed. Each page is kept as one JSON text, and its update time doubles as its version. Adding,
 * changing and deleting a page each write an event for the owner in the same transaction.
 */
import { personalWikiOperations } from "@corvane/client-sdk/controlPlane/operations/personalWiki.ts";
import type { PersonalWikiPage } from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import { appendEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import { workspaceScopeOf } from "../workspaces/membership.ts";

/**
 * Both ids together own a page, so the same person has separate pages in each workspace.
 */
type Owner = Pick<WorkspaceCaller, "workspaceId" | "actorId">;

/** Provided by modules that make pages of files: which of these have been replaced since, and when. */
export const replacedFiles = serviceKey<
  (caller: WorkspaceCaller, fileIds: readonly string[]) => ReadonlyMap<string, string>
>("replaced files of wiki pages");

/**
 * SQLite assigns the position on insert, and listing sorts by it. The JSON in data holds the whole
 * page, while id and owner are repeated as columns for lookups, uniqueness and the cascades that
 * remove pages with their workspace or account.
 */
const migration = `
  CREATE TABLE personal_wiki_pages (
    position INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
    actor_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
    data TEXT NOT NULL
  ) STRICT;
  CREATE INDEX personal_wiki_pages_by_owner ON personal_wiki_pages (workspace_id, actor_id, position)`;

const pageOf = (row: Record<string, unknown>) => JSON.parse(row["data"] as string) as PersonalWikiPage;

/**
 * The owner is part of the condition, so this lookup is also the access check for reading,
 * updating and deleting.
 */
function readPage({ sql }: ControlPlane, { workspaceId, actorId }: Owner, id: string): PersonalWikiPage {
  const row = sql.get`SELECT data FROM personal_wiki_pages
    WHERE id = ${id} AND workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  if (!row) throw new ApiError(404, "PERSONAL_WIKI_PAGE_NOT_FOUND");
  return pageOf(row);
}

/** The owner's other windows and desktops show it. */
function announce(plane: ControlPlane, { workspaceId, actorId }: Owner, pageId: string): void {
  // The event carries the page's id but none of its content, and is the same for an added, changed
  // or deleted page. The aggregate version stays 0 because pages are versioned by time, not by
  // number.
  appendEvent(
    plane,
    { ...workspaceScopeOf(plane, workspaceId), targetUserId: actorId },
    {
      aggregateType: "personal_wiki_page",
      aggregateId: pageId,
      aggregateVersion: 0,
      eventType: "PersonalWikiPageChanged",
    },
  );
}

/** For modules that make pages of a member's files. Other members never see them. */
export function addPersonalWikiPage(
  plane: ControlPlane,
  owner: Owner,
  content: Omit<PersonalWikiPage, "id" | "updatedAt">,
): PersonalWikiPage {
  const { sql, now } = plane;
  const { workspaceId, actorId } = owner;
  // A repeated call with the same file, title and text returns the stored page, and writes neither
  // a second row nor an event. One file can still have several pages, as long as their title or
  // text differs.
  const row = sql.get`SELECT data FROM personal_wiki_pages
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND data ->> 'fileId' = ${content.fileId}
      AND data ->> 'title' = ${content.title} AND data ->> 'bodyMarkdown' = ${content.bodyMarkdown}`;
  // The response to the first attempt may have got lost.
  if (row) return pageOf(row);
  const page = { ...content, id: newId(), updatedAt: new Date(now()).toISOString() };
  // The page and its event are stored together or not at all.
  plane.transaction(() => {
    sql.run`INSERT INTO personal_wiki_pages (id, workspace_id, actor_id, data)
      VALUES (${page.id}, ${workspaceId}, ${actorId}, ${JSON.stringify(page)})`;
    announce(plane, owner, page.id);
  });
  return page;
}

export const personalWiki = controlPlaneModule({
  name: "personal wiki",
  operations: personalWikiOperations,
  migrations: { "create-pages": migration },
  handlers: (plane) => ({
    getPersonalWikiSnapshotV1: (caller, _tenantId, _workspaceId, query) => {
      const { workspaceId, actorId } = caller;
      const rows = plane.sql.all`SELECT data FROM personal_wiki_pages
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} ORDER BY position`;
      const wanted = query.trim().toLowerCase();
      const stored = rows.map(pageOf);
      const fileIds = stored.map(({ fileId }) => fileId);
      // Each provider gets all file ids at once and maps replaced ones to a time. The times are
      // compared as text, so they must have the ISO form of updatedAt. A file replaced at 10:00
      // makes a page from 09:00 outdated, but not one edited at 11:00, and a file missing from the
      // map changes nothing.
      const replaced = plane.services(replacedFiles).map((find) => find(caller, fileIds));
      // The owner may have corrected the page since.
      const isOutdated = ({ fileId, updatedAt }: PersonalWikiPage) =>
        replaced.some((times) => (times.get(fileId) ?? "") >= updatedAt);
      // The mark is put on a copy for this answer and is not written to the table.
      const pages = stored.map((page) => (isOutdated(page) ? { ...page, isOutdated: true } : page));
      // The line break keeps the title's end and the text's start apart: "Plan" followed by "ning"
      // is not found by "planning".
      const matches = ({ title, bodyMarkdown }: PersonalWikiPage) =>
        `${title}\n${bodyMarkdown}`.toLowerCase().includes(wanted);
      return { pages: wanted === "" ? pages : pages.filter(matches) };
    },

    getPersonalWikiPageV1: (caller, _tenantId, _workspaceId, pageId) => readPage(plane, caller, pageId),

    updatePersonalWikiPageV1: (caller, _tenantId, _workspaceId, pageId, { expectedUpdatedAt, ...change }) =>
      plane.transaction(() => {
        // Reading inside the transaction ties the version check to the write that follows.
        const page = readPage(plane, caller, pageId);
        // Comparing parsed times accepts another spelling of the same instant. Text that is no
        // date parses to NaN, which equals nothing, and so ends in the conflict too.
        if (Date.parse(page.updatedAt) !== Date.parse(expectedUpdatedAt))
          throw new ApiError(409, "PERSONAL_WIKI_PAGE_VERSION_CONFLICT");
        // The time is the page's version, so two changes within a millisecond need two of them.
        const time = Math.max(plane.now(), Date.parse(page.updatedAt) + 1);
        // The new time comes last so that nothing in the change can replace it. If page and clock
        // both stand at 5000, the page gets 5001.
        const updated = { ...page, ...change, updatedAt: new Date(time).toISOString() };
        // The id alone is enough here, because readPage has already confirmed the owner.
        plane.sql.run`UPDATE personal_wiki_pages SET data = ${JSON.stringify(updated)} WHERE id = ${pageId}`;
        announce(plane, caller, pageId);
        return updated;
      }),

    deletePersonalWikiPageV1: (caller, _tenantId, _workspaceId, pageId) =>
      plane.transaction(() => {
        // Called for its check alone: it throws for a page that is missing or belongs to another
        // member, before anything is deleted.
        readPage(plane, caller, pageId);
        plane.sql.run`DELETE FROM personal_wiki_pages WHERE id = ${pageId}`;
        announce(plane, caller, pageId);
      }),
  }),
});
