/*
 * Keeps the folders of the knowledge libraries: reads them, checks where a folder may stand and
 * applies one change at a time. A tree is stored as flat rows that point to their parent, with
 * null for the top level, and a number gives each row's order among its siblings. changeFolders
 * loads all folders of the library inside a transaction, checks version, place and name against
 * that list, writes, and then answers with a freshly read list. Personal folders of all members
 * share one library id and are told apart by their owner.
 */
import type { KnowledgeFolderMutation } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import { PERSONAL_LIBRARY, type KnowledgeFolderList } from "@corvane/client-sdk/knowledge/records.ts";
import { ApiError, requireVersion, type ControlPlane } from "../module.ts";
import { libraryRights, requireLibrary, type Reader } from "./access.ts";
import { allRows, fragment } from "../storage/fragments.ts";
import { field } from "../storage/records.ts";
import { documents, folders, invalidInput, libraries, type Folder } from "./store.ts";

/**
 * Levels of folders, counted from the top. It also bounds the walk up to the top in folderPath.
 */
const MAX_DEPTH = 8;
/**
 * Counted for a whole library with all levels, and in the personal library for each owner.
 */
const MAX_FOLDERS = 1000;

/**
 * Folders of a team's library have no owner. In the personal library the owner is what separates
 * one member's folders from another's.
 */
const ownerOf = ({ actorId }: Reader, libraryId: string) => (libraryId === PERSONAL_LIBRARY ? actorId : null);

/** In the order in which they are shown below each parent. */
export const foldersOf = (plane: ControlPlane, reader: Reader, libraryId: string): Folder[] =>
  folders
    .list(plane, reader, { where: { libraryId, ownerId: ownerOf(reader, libraryId) } })
    .toSorted((one, other) => one.place - other.place);

/** The folder and all that are in it. */
export function withSubfolders(all: readonly Folder[], id: string): string[] {
  // With b in a and c in b, the set grows from a to a, b, c. As an id that was found before isn't
  // visited again, the walk ends even if parents formed a circle.
  const found = new Set([id]);
  // A set also visits what is added while it is walked.
  for (const parent of found) for (const each of all) if (each.parentId === parent) found.add(each.id);
  return [...found];
}

/**
 * Walks from the folder up to the top and puts each name in front, so the path reads from the top
 * down. A parent that isn't in the map ends the walk, and the path then begins below it.
 */
export function folderPath(all: ReadonlyMap<string, Folder>, id: string | null): string[] {
  const path: string[] = [];
  for (let next = id; next !== null && path.length < MAX_DEPTH;) {
    const folder = all.get(next);
    if (!folder) break;
    path.unshift(folder.name);
    next = folder.parentId;
  }
  return path;
}

/** The id of a folder that is in this library, or null. */
export function requireFolder(
  plane: ControlPlane,
  reader: Reader,
  libraryId: string,
  id: string | null,
): string | null {
  if (id === null) return null;
  const folder = folders.get(plane, reader, id);
  // A folder of another library, or of another owner, is refused, so nothing can be filed in a
  // tree to which it doesn't belong.
  if (folder.libraryId !== libraryId || folder.ownerId !== ownerOf(reader, libraryId))
    throw new ApiError(409, "uploadTargetChanged");
  return folder.id;
}

export function listFolders(plane: ControlPlane, reader: Reader, libraryId: string): KnowledgeFolderList {
  // The personal library isn't checked here, as the queries below are limited to the reader's own
  // folders and documents.
  if (libraryId !== PERSONAL_LIBRARY) requireLibrary(plane, reader, libraryId);
  // One grouped query counts for all folders. It leaves out deleted documents and counts those
  // directly in a folder, not those in its subfolders. Documents outside any folder form a group
  // of their own, which no folder looks up.
  const counts = new Map(
    allRows(
      plane,
      fragment`SELECT ${field("folderId")} AS folder, count(*) AS documents FROM knowledge_documents
        WHERE workspace_id = ${reader.workspaceId} AND ${field("deletedAt")} IS NULL
          AND ${field("libraryId")} = ${libraryId}
          AND (${libraryId} <> ${PERSONAL_LIBRARY} OR ${field("ownerId")} = ${reader.actorId})
        GROUP BY folder`,
    ).map((row) => [row["folder"], row["documents"]]),
  );
  return {
    items: foldersOf(plane, reader, libraryId).map(({ id, version, name, parentId }) => ({
      id,
      version,
      name,
      parentId,
      documentCount: Number(counts.get(id) ?? 0),
    })),
  };
}

/** With its library, if that is a team's library which the reader may read. */
export function findReadableFolder(plane: ControlPlane, reader: Reader, folderId: string) {
  const folder = folders.find(plane, reader, folderId);
  const library = folder && libraries.find(plane, reader, folder.libraryId);
  return library && libraryRights(reader, library).read ? { folder, library } : undefined;
}

/**
 * The list may hold folders of all levels, as only those with the same parent are compared. The
 * exception is the folder being changed itself, so "Tax" can be renamed to "tax".
 */
function requireFreeName(
  siblings: readonly Folder[],
  parentId: string | null,
  name: string,
  except?: string,
): void {
  const isTaken = siblings.some(
    (each) =>
      each.parentId === parentId &&
      each.id !== except &&
      each.name.toLowerCase() === name.trim().toLowerCase(),
  );
  if (isTaken) throw new ApiError(409, "folderNameTaken");
}

/**
 * Checks that a new or moved folder may stand below this parent. A new one has no id yet and so
 * can't be put into itself. The top level is open to any folder.
 */
function requirePlace(all: readonly Folder[], id: string | undefined, parentId: string | null): void {
  if (parentId === null) return;
  const byId = new Map(all.map((folder) => [folder.id, folder]));
  if (!byId.has(parentId)) throw new ApiError(409, "uploadTargetChanged");
  // A folder in itself could never be reached again.
  if (id !== undefined && withSubfolders(all, id).includes(parentId)) throw invalidInput();
  // The path of the parent includes the parent. Below one on level 7 the folder stands on level 8,
  // which is allowed; below one on level 8 it is refused.
  if (folderPath(byId, parentId).length >= MAX_DEPTH) throw new ApiError(422, "folderTooDeep");
}

/** The new places, each with its folder. Between its neighbours the moved one usually finds room by itself. */
function placesBeside(
  all: readonly Folder[],
  moved: Folder,
  target: Folder,
  position: "before" | "after",
): readonly (readonly [Folder, number])[] {
  // Without the moved folder in the list, the index below is the very gap into which it goes. The
  // target must be among these siblings, which the caller has checked.
  const siblings = all.filter(({ id, parentId }) => parentId === target.parentId && id !== moved.id);
  const index = siblings.findIndex(({ id }) => id === target.id) + (position === "before" ? 0 : 1);
  const [previous, next] = [siblings[index - 1]?.place, siblings[index]?.place];
  // The middle between both neighbours: 2 and 3 give 2.5. At an end, the missing neighbour is
  // taken as two away, so before a first place of 1 comes 0, and after a last place of 5 comes 6.
  const place = ((previous ?? Number(next) - 2) + (next ?? Number(previous) + 2)) / 2;
  // A middle that equals a neighbour means that the numbers are too close to be halved again. Then
  // all siblings are numbered anew from 0, with the moved one in its new position.
  if (place !== previous && place !== next) return [[moved, place]];
  // After some fifty moves to the same spot there is no number left between them.
  return siblings.toSpliced(index, 0, moved).map((folder, order) => [folder, order]);
}

/** The caller has been allowed to change the library's folders. */
export function changeFolders(
  plane: ControlPlane,
  reader: Reader,
  libraryId: string,
  mutation: KnowledgeFolderMutation,
): KnowledgeFolderList {
  plane.transaction(() => {
    const all = foldersOf(plane, reader, libraryId);
    const get = (id: string, version: number) => {
      const found = all.find((folder) => folder.id === id) ?? folders.get(plane, reader, "");
      // The client names the version that it has seen. If somebody has changed the folder since,
      // the change is refused as a conflict.
      requireVersion(`"${version}"`, found.version, "conflict");
      return found;
    };
    // One above the highest place in the whole library, not just below one parent, so a new or
    // moved folder comes last wherever it goes. In an empty library it is 1.
    const nextPlace = Math.max(0, ...all.map(({ place }) => place)) + 1;
    if (mutation.action === "create") {
      const { name, parentId } = mutation;
      if (all.length >= MAX_FOLDERS) throw new ApiError(422, "folderLimitReached");
      requirePlace(all, undefined, parentId);
      requireFreeName(all, parentId, name);
      folders.create(plane, reader, "KnowledgeFolderCreated", {
        libraryId,
        ownerId: ownerOf(reader, libraryId),
        name,
        parentId,
        place: nextPlace,
      });
      return;
    }
    const folder = get(mutation.id, mutation.version);
    // get has compared the version already, within this same transaction.
    const write = { id: folder.id, tag: null, eventType: "KnowledgeFolderChanged" };
    switch (mutation.action) {
      case "rename":
        requireFreeName(all, folder.parentId, mutation.name, folder.id);
        folders.update(plane, reader, write, { name: mutation.name });
        return;
      case "move":
        requirePlace(all, folder.id, mutation.parentId);
        requireFreeName(all, mutation.parentId, folder.name, folder.id);
        folders.update(plane, reader, write, { parentId: mutation.parentId, place: nextPlace });
        return;
      case "reorder": {
        const target = get(mutation.targetId, mutation.targetVersion);
        // Reordering stays below one parent. Getting to another one takes "move", which checks
        // depth and name.
        if (target.id === folder.id || target.parentId !== folder.parentId) throw invalidInput();
        // Mostly a single write for the moved folder; after a renumbering, one for each sibling.
        for (const [{ id }, place] of placesBeside(all, folder, target, mutation.position))
          folders.update(plane, reader, { ...write, id }, { place });
        return;
      }
      case "delete": {
        // Subfolders and documents both keep a folder from being deleted, but documents that are
        // themselves deleted don't count.
        const isEmpty =
          all.every(({ parentId }) => parentId !== folder.id) &&
          documents.count(plane, reader, { where: { folderId: folder.id, deletedAt: null } }) === 0;
        if (!isEmpty) throw new ApiError(409, "folderNotEmpty");
        folders.remove(plane, reader, write);
      }
    }
  });
  // Read after the transaction, so the list has the new versions that the client needs for its
  // next change.
  return listFolders(plane, reader, libraryId);
}
