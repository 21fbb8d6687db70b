import { createReadStream } from "node:fs";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type { Readers } from "../audiences/services.ts";
import { contentPath } from "../files/contentStore.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { latestOf } from "./editions.ts";
import { requireReadableRevision } from "./previews.ts";
import { revisionFile } from "./revisions.ts";
import { importSources, receiveSource } from "./uploads.ts";
import { knownTo, requireKnown } from "./workers.ts";

/** The file of the version that all readers see. It is reached through its document only: give nobody its id. */
export function requireDocumentFile(
  plane: ControlPlane,
  reader: WorkspaceCaller,
  documentId: string,
  readers: Readers,
): FileRecord {
  const document = requireKnown(plane, reader, "", documentId, readers);
  const published = readers === "member" ? undefined : (document.publishedRevision ?? undefined);
  return revisionFile(plane, document, requireReadableRevision(plane, reader, document, published));
}

/** By which copies of any of its versions are known. */
export const digestsOfDocument = (
  { sql }: ControlPlane,
  { workspaceId }: WorkspaceCaller,
  documentId: string,
): string[] =>
  sql.all`SELECT DISTINCT sha256 FROM knowledge_revisions JOIN files ON files.id = file_id
    WHERE knowledge_revisions.workspace_id = ${workspaceId} AND document_id = ${documentId}`.map((row) =>
    String(row["sha256"]),
  );

/** Whether its file was added again since, as another document. */
export function hasNewerDocument(
  plane: ControlPlane,
  reader: WorkspaceCaller,
  documentId: string,
  readers: Readers,
): boolean {
  const document = requireKnown(plane, reader, "", documentId, readers);
  return latestOf(plane, reader, document, knownTo(plane, reader, "", readers)).id !== document.id;
}

/** Adds a copy of a stored file as if the member had uploaded it, and submits it. */
export async function addFileToLibrary(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  file: FileRecord,
  { libraryId, folderId }: { readonly libraryId: string; readonly folderId: string | null },
): Promise<{ readonly documentId: string; readonly reviewerRequired: boolean }> {
  const target = { libraryId, maintenance: false };
  const content = createReadStream(contentPath(plane, file.id));
  const { sourceId } = await receiveSource(plane, caller, target, file.fileName, content, file.length);
  const { saved, failed } = importSources(plane, caller, {
    ...target,
    folderId,
    submit: true,
    items: [{ sourceId }],
  });
  const [added] = saved;
  if (!added) throw new ApiError(422, failed[0]?.code ?? "uploadFailed");
  return added;
}
