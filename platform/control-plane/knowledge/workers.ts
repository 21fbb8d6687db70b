import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { assistantLearning } from "../account/services.ts";
import { agentDirectory, type Member } from "../agents/services.ts";
import type { Readers } from "../audiences/services.ts";
import type { ControlPlane } from "../module.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";
import { field, type WorkspaceScope } from "../storage/records.ts";
import { besides } from "./editions.ts";
import { foldersOf, withSubfolders } from "./folders.ts";
import { libraryRights, requireDocument } from "./access.ts";
import {
  accessDenied,
  documents,
  folders,
  libraries,
  notFound,
  type Library,
  type StoredDocument,
} from "./store.ts";

export const KNOWLEDGE_KINDS = ["library", "folder", "document"] as const;
export type KnowledgeKind = (typeof KNOWLEDGE_KINDS)[number];

/** What an employee has been given to know. Whoever changes it has been allowed to manage the employee. */
export const knowledgeOfEmployee = (
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceScope,
  employeeId: string,
  kind: KnowledgeKind,
): string[] =>
  sql.all`SELECT target_id FROM knowledge_of_employees
    WHERE workspace_id = ${workspaceId} AND worker_id = ${employeeId} AND kind = ${kind}`.map(
    (row) => row["target_id"] as string,
  );

export function setKnowledgeOfEmployee(
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceScope,
  employeeId: string,
  kind: KnowledgeKind,
  targetId: string,
  isKnown: boolean,
): void {
  if (isKnown)
    sql.run`INSERT OR IGNORE INTO knowledge_of_employees (workspace_id, worker_id, kind, target_id)
      VALUES (${workspaceId}, ${employeeId}, ${kind}, ${targetId})`;
  else
    sql.run`DELETE FROM knowledge_of_employees WHERE workspace_id = ${workspaceId}
      AND worker_id = ${employeeId} AND kind = ${kind} AND target_id = ${targetId}`;
}

export function forgetEmployee(
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceScope,
  employeeId: string,
): void {
  sql.run`DELETE FROM knowledge_of_employees WHERE workspace_id = ${workspaceId} AND worker_id = ${employeeId}`;
}

const isOneOf = (name: string, ids: readonly string[]) =>
  fragment`${field(name)} IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;

/** The employee for which a member's agent asks; an agent is the member's own tool and knows what they know. */
function employeeOf(plane: ControlPlane, member: Member, workerId: string): string | undefined {
  if (workerId === "") return undefined;
  const worker = plane.service(agentDirectory).find(member, workerId);
  if (!worker) throw accessDenied();
  return worker.workerKind === "DIGITAL_EMPLOYEE" ? worker.id : undefined;
}

/** Whether all who read an answer may read the library that it comes from. */
export const isOpenTo = (readers: Readers, library: Library): boolean =>
  library.visibility === "workspace" ||
  readers === "member" ||
  (readers !== "everybody" && readers.every((reader) => libraryRights(reader, library).read));

const openLibraries = (plane: ControlPlane, scope: WorkspaceScope, readers: Readers): string[] =>
  libraries.list(plane, scope).flatMap((library) => (isOpenTo(readers, library) ? [library.id] : []));

/**
 * Narrows what a member may read to what all readers may, to what the employee has been given to know, and to
 * these libraries.
 */
export function knownTo(
  plane: ControlPlane,
  member: Member,
  workerId: string,
  readers: Readers,
  libraryIds?: readonly string[],
): Fragment {
  const open =
    readers === "member"
      ? fragment`1`
      : fragment`${isOneOf("libraryId", openLibraries(plane, member, readers))} AND ${field("publishedRevision")} IS NOT NULL`;
  const asked = libraryIds ? fragment`${open} AND ${isOneOf("libraryId", libraryIds)}` : open;
  const employeeId = employeeOf(plane, member, workerId);
  if (employeeId === undefined) return asked;
  const known = (kind: KnowledgeKind) => knowledgeOfEmployee(plane, member, employeeId, kind);
  const below = (id: string) => {
    const folder = folders.find(plane, member, id);
    return folder ? withSubfolders(foldersOf(plane, member, folder.libraryId), id) : [];
  };
  const learned = plane
    .service(assistantLearning)(member, employeeId)
    .flatMap(({ folderId, includeChildren }) => (includeChildren ? below(folderId) : [folderId]));
  const withinFolders = [...known("folder").flatMap(below), ...learned];
  return fragment`${asked} AND ${field("libraryId")} <> ${PERSONAL_LIBRARY} AND (
    ${isOneOf("libraryId", known("library"))} OR ${isOneOf("folderId", withinFolders)} OR ${isOneOf("id", known("document"))})`;
}

/**
 * With what the employee's documents are compared, to say which of a title is the latest. One that was given to it alone may
 * have been added again since, which its list doesn't follow.
 */
export function comparedTo(...query: Parameters<typeof knownTo>): Fragment {
  const [plane, member, workerId, readers, libraryIds] = query;
  const known = knownTo(...query);
  const employeeId = employeeOf(plane, member, workerId);
  const ids = employeeId === undefined ? [] : knowledgeOfEmployee(plane, member, employeeId, "document");
  if (ids.length === 0) return known;
  const given = documents.list(plane, member, { filter: isOneOf("id", ids) });
  const open = knownTo(plane, member, "", readers, libraryIds);
  return fragment`((${known}) OR (${open} AND ${besides(given)}))`;
}

/** All when there is no employee, and nobody else reads the answer. */
export function librariesKnownTo(
  plane: ControlPlane,
  member: Member,
  workerId: string,
  readers: Readers,
): readonly string[] | undefined {
  const employeeId = employeeOf(plane, member, workerId);
  const open = readers === "member" ? undefined : openLibraries(plane, member, readers);
  if (employeeId === undefined) return open;
  const known = knowledgeOfEmployee(plane, member, employeeId, "library");
  return open ? known.filter((id) => open.includes(id)) : known;
}

export function requireKnown(
  plane: ControlPlane,
  member: Member,
  workerId: string,
  documentId: string,
  readers: Readers,
): StoredDocument {
  const document = requireDocument(plane, member, documentId);
  const filter = knownTo(plane, member, workerId, readers);
  if (documents.count(plane, member, { where: { id: documentId }, filter }) === 0) throw notFound();
  return document;
}
