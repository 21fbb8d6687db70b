import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";

/**
 * `knownTo` narrows what a member finds to what an employee has been given to know; the searches take it as their
 * filter:
 *
 *     const filter = knownTo(plane, member, employeeId);
 *     const { items } = await retrieveEvidence(plane, member, question, { page: 1, pageSize: 8 }, filter);
 */
export { requireLibrary, type Reader } from "./access.ts";
export { filtersOf } from "./documentList.ts";
export { addFileToLibrary, requireDocumentFile } from "./documentFiles.ts";
export { findReadableFolder } from "./folders.ts";
export { listLibraries } from "./libraries.ts";
export { retrieveEvidence } from "./search.ts";
export { knownTo } from "./workers.ts";

/** What libraries have decided about documents that members submitted. */
export interface DocumentReviews {
  authorOf(scope: WorkspaceScope, documentId: string): string | undefined;
  isReadable(reader: WorkspaceCaller, documentId: string): boolean;
  /** Undefined unless there is a decision and the reader may see the document. */
  find(
    reader: WorkspaceCaller,
    documentId: string,
  ): { readonly title: string; readonly published: boolean; readonly note: string } | undefined;
}

export const documentReviews = serviceKey<DocumentReviews>("document reviews");
