/*
 * Lists, creates, changes and deletes the libraries of a workspace, and takes a member out of
 * their lists of readers and editors. Creating, changing and deleting each run in one transaction
 * that checks the caller's right, writes and records an audit entry, so a failure in any step
 * undoes the others. Input for a new or changed library passes through the same checks of people
 * and name. Member names for choosing people come from here too.
 */
import type { KnowledgeLibraryInput } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import type { KnowledgeLibrary, KnowledgePage } from "@corvane/client-sdk/knowledge/records.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, requireVersion, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { parseCount, parsePageSize } from "../storage/paging.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { findAppearance, hasRole, listMemberNames } from "../workspaces/membership.ts";
import { libraryRights, requireLibrary, type Reader } from "./access.ts";
import { tellOfWaiting } from "./lifecycle.ts";
import { accessDenied, documents, folders, invalidInput, libraries, type Library } from "./store.ts";
import { libraryView } from "./views.ts";

/**
 * Holds for listMembers only, and there only when no ids are asked for.
 */
const MAX_LISTED = 100;

/**
 * Creating a library has no existing library whose rights could be asked, so the role alone
 * decides.
 */
export function requireManager({ role }: Reader): void {
  if (!hasRole(role, "ADMIN")) throw accessDenied();
}

/**
 * Filters and sorts all libraries in memory and cuts out the page last, so total counts every
 * match and not just those on the page.
 */
export function listLibraries(
  plane: ControlPlane,
  reader: Reader,
  request: {
    readonly query?: string;
    readonly page?: string | number;
    readonly pageSize?: string | number;
    readonly ids?: readonly string[] | undefined;
  },
): KnowledgePage<KnowledgeLibrary> {
  const text = (request.query ?? "").trim().toLowerCase();
  const page = parseCount(request.page, "page") || 1;
  const pageSize = parsePageSize(request.pageSize);
  // Without ids every readable library may match, while an empty list of ids matches none. The
  // line break between name and description keeps a search from matching across the two: "Sales"
  // and "Guides" are not found by "salesguides".
  const found = libraries
    .list(plane, reader)
    .filter(
      (library) =>
        libraryRights(reader, library).read &&
        (request.ids?.includes(library.id) ?? true) &&
        `${library.name}\n${library.description}`.toLowerCase().includes(text),
    )
    .toSorted((one, other) => one.name.localeCompare(other.name));
  // Page 3 with 20 per page takes positions 40 to 59. A page past the end is empty, but total
  // still tells how many there are.
  const items = found
    .slice((page - 1) * pageSize, page * pageSize)
    .map((library) => libraryView(plane, reader, library));
  return { items, total: found.length, page, pageSize };
}

/**
 * Turns input into the fields to store, or throws. On a change, except is the id of the library
 * itself, which would otherwise clash with its own name.
 */
function checkedFields(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { maximumFileMb, ...input }: KnowledgeLibraryInput,
  except?: string,
) {
  const isMember = (id: string) => findAppearance(plane, caller.workspaceId, id) !== undefined;
  // Duplicates and people who are not members of the workspace are dropped without an error.
  const members = (ids: readonly string[]) => [...new Set(ids)].filter(isMember);
  const [readerIds, editorIds, reviewerIds] = [input.readerIds, input.editorIds, input.reviewerIds].map(
    members,
  );
  // Whoever reviews must be able to read. In a library not open to the workspace, with reader A
  // and editor B, reviewers A and C are refused because of C. An empty list of reviewers passes.
  const mayRead = (id: string) =>
    input.visibility === "workspace" || readerIds?.includes(id) || editorIds?.includes(id);
  if (!reviewerIds?.every(mayRead)) throw new ApiError(422, "libraryReviewerInvalid");
  // Case is ignored, so "HR" and "hr" count as the same name.
  const isTaken = libraries
    .list(plane, caller)
    .some(({ id, name }) => id !== except && name.toLowerCase() === input.name.toLowerCase());
  if (isTaken) throw new ApiError(409, "libraryNameTaken");
  // A missing size limit is written as null. An update may carry just some of the fields, as in
  // withdrawFromLibraries, so null states outright that there is no limit.
  return {
    ...input,
    readerIds: readerIds ?? [],
    editorIds: editorIds ?? [],
    reviewerIds,
    maximumFileMb: maximumFileMb ?? null,
  };
}

const audit = (plane: ControlPlane, caller: WorkspaceCaller, action: string, { id, name }: Library) =>
  recordAudit(plane, caller, {
    action: `knowledge-library.${action}`,
    targetType: "knowledge-library",
    targetId: id,
    targetDisplayName: name,
  });

export const createLibrary = (plane: ControlPlane, caller: WorkspaceCaller, input: KnowledgeLibraryInput) =>
  plane.transaction(() => {
    requireManager(caller);
    const fields = checkedFields(plane, caller, input);
    const library = libraries.create(plane, caller, "KnowledgeLibraryCreated", fields);
    audit(plane, caller, "created", library);
    return libraryView(plane, caller, library);
  });

export const updateLibrary = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  { version, ...input }: KnowledgeLibraryInput & { readonly version: number },
) =>
  plane.transaction(() => {
    requireLibrary(plane, caller, id, "manage");
    // The tag carries the version that the caller last saw. Where this file has no such version to
    // go by, it passes null.
    const write = { id, tag: `"${version}"`, eventType: "KnowledgeLibraryChanged" };
    const library = libraries.update(plane, caller, write, checkedFields(plane, caller, input, id));
    // Comes after the update and gets its result, so it works with the reviewers as they are now.
    tellOfWaiting(plane, caller, library);
    audit(plane, caller, "changed", library);
    return libraryView(plane, caller, library);
  });

/**
 * Who reviews stays listed, so that administrators hear of what waits for them, and so does the only editor of
 * an open library, which everybody could write to otherwise.
 */
export function withdrawFromLibraries(plane: ControlPlane, scope: WorkspaceScope, actorId: string): void {
  const without = (ids: readonly string[]) => ids.filter((id) => id !== actorId);
  for (const { id, visibility, ...library } of libraries.list(plane, scope)) {
    const [readerIds, editorIds] = [without(library.readerIds), without(library.editorIds)];
    // A list that got shorter must have contained the member. Libraries that never listed them are
    // not written.
    const isListed =
      readerIds.length < library.readerIds.length || editorIds.length < library.editorIds.length;
    // For a workspace library with A as sole editor, removing A would leave no editor, so A stays;
    // with A and B, A goes. When either reason holds, the library is left as it is, entries as
    // reader included.
    const isNeeded =
      library.reviewerIds.includes(actorId) || (visibility === "workspace" && editorIds.length === 0);
    if (isListed && !isNeeded)
      libraries.update(
        plane,
        scope,
        { id, tag: null, eventType: "KnowledgeLibraryChanged" },
        { readerIds, editorIds },
      );
  }
}

/** Only an empty library goes, so that no document does without having been looked at. */
export const deleteLibrary = (plane: ControlPlane, caller: WorkspaceCaller, id: string, version: number) =>
  plane.transaction(() => {
    // The record is kept in hand because the audit entry needs its name after the library has been
    // removed.
    const library = requireLibrary(plane, caller, id, "manage");
    // Compared by hand, since the removal below passes no tag.
    requireVersion(`"${version}"`, library.version, "conflict");
    if (documents.count(plane, caller, { where: { libraryId: id } }) > 0)
      throw new ApiError(409, "libraryNotEmpty");
    // Folders go first, so that none is left pointing to a library that no longer exists.
    for (const folder of folders.list(plane, caller, { where: { libraryId: id } }))
      folders.remove(plane, caller, { id: folder.id, tag: null, eventType: "KnowledgeFolderRemoved" });
    libraries.remove(plane, caller, { id, tag: null, eventType: "KnowledgeLibraryRemoved" });
    audit(plane, caller, "deleted", library);
  });

export function listMembers(
  plane: ControlPlane,
  { workspaceId }: WorkspaceCaller,
  {
    view,
    actorIds,
    query = "",
  }: {
    readonly view: "reviewerMemberships" | "members";
    readonly actorIds?: readonly string[] | undefined;
    readonly query?: string | undefined;
  },
) {
  // Asking about reviewers makes sense only for given people, so ids are required for that view.
  if (view === "reviewerMemberships" && !actorIds) throw invalidInput();
  const text = query.trim().toLowerCase();
  // Roles are read in one query and looked up by id below, instead of one query per member.
  const roles = new Map(
    plane.sql.all`SELECT actor_id, role FROM memberships WHERE workspace_id = ${workspaceId}`.map((row) => [
      row["actor_id"],
      row["role"],
    ]),
  );
  // Given ids are answered in full, since slice with an undefined end keeps everything. Otherwise
  // the list stops at 100, counted after filtering, so a search also finds members beyond the
  // first hundred.
  return {
    items: listMemberNames(plane, workspaceId)
      .filter(
        ({ id, name }) =>
          (actorIds?.includes(id) ?? true) &&
          name.toLowerCase().includes(text) &&
          // A viewer changes nothing, and so decides on nothing.
          (view === "members" || roles.get(id) !== "VIEWER"),
      )
      .slice(0, actorIds ? undefined : MAX_LISTED)
      .map(({ id, name: displayName }) => ({ id, displayName })),
  };
}
