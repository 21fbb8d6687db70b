/*
 * Gathers functions of the knowledge modules in one place for importing, and defines the key under
 * which a plane offers an implementation of `DocumentReviews`. Callers depend on that interface
 * and not on the code behind it.
 */
import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";

export { requireLibrary } from "./access.ts";
export { filtersOf } from "./documentList.ts";
export {
  addFileToLibrary,
  digestsOfDocument,
  hasNewerDocument,
  requireDocumentFile,
} from "./documentFiles.ts";
export { findReadableFolder } from "./folders.ts";
export { listLibraries } from "./libraries.ts";
export { markParts, retrieveEvidence } from "./search.ts";
export { isOpenTo, knownTo } from "./workers.ts";

/** What libraries have decided about documents that members submitted. */
export interface DocumentReviews {
  /**
   * Takes a scope and no reader, so it can't check whether someone may see the document, as the
   * two methods below can.
   */
  authorOf(scope: WorkspaceScope, documentId: string): string | undefined;
  isReadable(reader: WorkspaceCaller, documentId: string): boolean;
  /** Undefined unless there is a decision and the reader may see the document. */
  find(
    reader: WorkspaceCaller,
    documentId: string,
  ):
    | {
        readonly title: string;
        readonly published: boolean;
        readonly note: string;
        readonly decidedBy: string | undefined;
      }
    | undefined;
}

export const documentReviews = serviceKey<DocumentReviews>("document reviews");
