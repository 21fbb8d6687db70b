import { PERSONAL_LIBRARY, type KnowledgeDeletedDocument } from "@corvane/client-sdk/knowledge/records.ts";
import { recordAudit } from "../governance/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { databaseReader } from "../storage/databaseReader.ts";
import { fragment } from "../storage/fragments.ts";
import type { NumberedPageRequest } from "../storage/paging.ts";
import { field } from "../storage/records.ts";
import { documentRights, libraryRights, type Reader } from "./access.ts";
import { ANY, toDocument } from "./documentList.ts";
import { discardDocument, noteHistory } from "./revisions.ts";
import {
  accessDenied,
  documents,
  folders,
  libraries,
  notFound,
  requireRowVersion,
  type StoredDocument,
} from "./store.ts";
import { actorOf } from "./views.ts";

const RETENTION_MS = 30 * 24 * 60 * 60_000;

export async function listDeleted(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  scope: string,
  libraryId: string,
  request: NumberedPageRequest,
) {
  const { actorId } = caller;
  const isPersonal = scope !== "team";
  const all = libraries.list(plane, caller);
  const names = new Map(all.map(({ id, name }) => [id, name]));
  const edited = all.filter((library) => libraryRights(caller, library).edit).map(({ id }) => id);
  const contributed = all.filter((library) => libraryRights(caller, library).contribute).map(({ id }) => id);
  const within = (ids: readonly string[]) =>
    fragment`${field("libraryId")} IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
  const visible = isPersonal
    ? fragment`${field("libraryId")} = ${PERSONAL_LIBRARY} AND ${field("ownerId")} = ${actorId}`
    : fragment`${within(edited)} OR (${within(contributed)} AND ${field("ownerId")} = ${actorId})`;
  const chosen = !isPersonal && libraryId !== "" ? fragment`${field("libraryId")} = ${libraryId}` : ANY;
  const page = await plane.service(databaseReader).page(
    fragment`SELECT data FROM knowledge_documents
      WHERE workspace_id = ${caller.workspaceId} AND ${field("deletedAt")} IS NOT NULL AND (${visible}) AND ${chosen}
      ORDER BY ${field("deletedAt")} DESC, position DESC`,
    request,
  );
  return {
    ...page,
    items: page.items.map(toDocument).map((document): KnowledgeDeletedDocument => ({
      id: document.id,
      rowVersion: document.version,
      title: document.title,
      extension: document.extension,
      libraryId: document.libraryId,
      libraryName: names.get(document.libraryId) ?? "",
      deletedBy: actorOf(plane, caller, document.deletedBy ?? document.ownerId),
      deletedAt: document.deletedAt ?? "",
      expiresAt: new Date(Date.parse(document.deletedAt ?? "") + RETENTION_MS).toISOString(),
    })),
  };
}

function requireDeleted(plane: ControlPlane, caller: Reader, id: string, rowVersion: number): StoredDocument {
  const document = documents.get(plane, caller, id);
  const rights = documentRights(plane, caller, document);
  if (document.deletedAt === null || !rights.read) throw notFound();
  if (!rights.remove) throw accessDenied();
  requireRowVersion(document, rowVersion);
  return document;
}

export const restoreDocument = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  rowVersion: number,
): StoredDocument =>
  plane.transaction(() => {
    const document = requireDeleted(plane, caller, id, rowVersion);
    const hasFolder = document.folderId !== null && folders.find(plane, caller, document.folderId);
    noteHistory(plane, caller, document, "restore-deleted");
    return documents.update(
      plane,
      caller,
      { id, tag: null, eventType: "KnowledgeDocumentRestored" },
      { deletedAt: null, deletedBy: null, ...(!hasFolder && { folderId: null }) },
    );
  });

/** Others may have restored or discarded some meanwhile; those don't count. */
export function changeDeleted(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  action: "restore" | "discard",
  items: readonly { readonly id: string; readonly rowVersion: number }[],
): { count: number } {
  let count = 0;
  for (const { id, rowVersion } of items) {
    try {
      if (action === "restore") restoreDocument(plane, caller, id, rowVersion);
      else
        plane.transaction(() => {
          const document = requireDeleted(plane, caller, id, rowVersion);
          discardDocument(plane, caller, document);
          if (document.libraryId === PERSONAL_LIBRARY) return;
          recordAudit(plane, caller, {
            action: "knowledge-document.discarded",
            targetType: "knowledge-document",
            targetId: id,
            targetDisplayName: document.title,
          });
        });
      count += 1;
    } catch (failure) {
      if (!(failure instanceof ApiError)) throw failure;
    }
  }
  return { count };
}

export function emptyRecycleBins(plane: ControlPlane): void {
  const before = new Date(plane.now() - RETENTION_MS).toISOString();
  const rows = plane.sql.all`SELECT data FROM workspaces CROSS JOIN knowledge_documents
    ON workspace_id = workspaces.id AND (data ->> '$.deletedAt') < ${before}`;
  for (const row of rows) {
    const document = JSON.parse(row["data"] as string) as StoredDocument;
    plane.transaction(() =>
      discardDocument(plane, { ...document, actorId: document.ownerId, role: "OWNER" }, document),
    );
  }
}
