import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";

/** What libraries have decided about documents that members submitted. */
export interface DocumentReviews {
  authorOf(scope: WorkspaceScope, documentId: string): string | undefined;
  /** Undefined unless there is a decision and the reader may see the document. */
  find(
    reader: WorkspaceCaller,
    documentId: string,
  ): { readonly title: string; readonly published: boolean; readonly note: string } | undefined;
}

export const documentReviews = serviceKey<DocumentReviews>("document reviews");
