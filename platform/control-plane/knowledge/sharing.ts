/*
 * Lets members share knowledge documents with each other, lists these shares and ends them. Lists
 * read their rows through `select` and turn them into answers with `collaborationView`. Sharing
 * checks the recipients, writes the shares, sends the notice and records the audit entry in one
 * transaction, and then answers with the document's whole list. Rights come from
 * `requireDocument`, except where being the sender or the recipient is enough.
 */
import type { KnowledgeCollaboration } from "@corvane/client-sdk/knowledge/records.ts";
import { recordAudit } from "../governance/services.ts";
import { newId } from "../ids.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { allRows, fragment, type Fragment, type Row } from "../storage/fragments.ts";
import { pageByNumber, type NumberedPageRequest } from "../storage/paging.ts";
import { findAppearance } from "../workspaces/membership.ts";
import { requireDocument } from "./access.ts";
import { noticeOf } from "./notices.ts";
import { documents, invalidInput, notFound } from "./store.ts";
import { actorOf } from "./views.ts";

function collaborationView(plane: ControlPlane, caller: WorkspaceCaller) {
  return (row: Row): KnowledgeCollaboration => {
    // One lookup for each row, so title and extension are those of now and not those of the time
    // of sharing.
    const { title, extension } = documents.get(plane, caller, row["document_id"] as string);
    return {
      id: row["id"] as string,
      documentId: row["document_id"] as string,
      title,
      extension,
      sharedBy: actorOf(plane, caller, row["shared_by"] as string),
      sharedWith: actorOf(plane, caller, row["actor_id"] as string),
      canEdit: row["can_edit"] === 1,
      createdAt: row["created_at"] as string,
    };
  };
}

/**
 * Shares of a deleted document stay in the table, but the join hides them while `deletedAt` is
 * set. Shares made together can have the same time, so the id settles their order and numbered
 * pages agree with each other.
 */
const select = ({ workspaceId }: WorkspaceCaller, condition: Fragment) =>
  fragment`SELECT knowledge_shares.* FROM knowledge_shares
    JOIN knowledge_documents AS documents
      ON documents.workspace_id = knowledge_shares.workspace_id AND documents.id = document_id
    WHERE knowledge_shares.workspace_id = ${workspaceId} AND documents.data ->> 'deletedAt' IS NULL
      AND ${condition} ORDER BY knowledge_shares.created_at DESC, knowledge_shares.id`;

export function listCollaborations(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  direction: string,
  request: NumberedPageRequest,
) {
  // Whatever isn't "sent" lists what the caller has received.
  const mine =
    direction === "sent"
      ? fragment`knowledge_shares.shared_by = ${caller.actorId}`
      : fragment`knowledge_shares.actor_id = ${caller.actorId}`;
  const page = pageByNumber(plane, select(caller, mine), request);
  return { ...page, items: page.items.map(collaborationView(plane, caller)) };
}

/** For the two whom it concerns, and for nobody else. */
export function getCollaboration(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
): KnowledgeCollaboration {
  const [row] = allRows(plane, select(caller, fragment`knowledge_shares.id = ${id}`));
  const isConcerned = row?.["actor_id"] === caller.actorId || row?.["shared_by"] === caller.actorId;
  // A share between others gets the same answer as a missing one, so the caller can't learn that
  // it exists.
  if (!row || !isConcerned) throw notFound();
  return collaborationView(plane, caller)(row);
}

export function listShares(plane: ControlPlane, caller: WorkspaceCaller, documentId: string) {
  const { id } = requireDocument(plane, caller, documentId, "edit");
  const rows = allRows(plane, select(caller, fragment`knowledge_shares.document_id = ${id}`));
  return { items: rows.map(collaborationView(plane, caller)) };
}

export function shareDocument(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  documentId: string,
  { actorIds, canEdit }: { readonly actorIds: readonly string[]; readonly canEdit: boolean },
) {
  const { workspaceId, actorId } = caller;
  plane.transaction(() => {
    const document = requireDocument(plane, caller, documentId, "edit");
    // Duplicates, the caller and the owner drop out silently: with caller C and owner O, [A, A, C,
    // O, B] becomes [A, B].
    const recipients = [...new Set(actorIds)].filter((id) => id !== actorId && id !== document.ownerId);
    // One unknown recipient refuses the whole request, before a row is written.
    if (recipients.some((id) => !findAppearance(plane, workspaceId, id))) throw invalidInput();
    // This filter also writes. If the update changes no row, there was no share yet and one is
    // inserted. If A already has the document and B doesn't, A's row gets the new `can_edit` but
    // keeps its id, sender and time, B gets a row, and `added` is [B].
    const added = recipients.filter((recipient) => {
      const { changes } = plane.sql.run`UPDATE knowledge_shares SET can_edit = ${Number(canEdit)}
        WHERE workspace_id = ${workspaceId} AND document_id = ${document.id} AND actor_id = ${recipient}`;
      if (changes > 0) return false;
      plane.sql
        .run`INSERT INTO knowledge_shares (id, actor_id, shared_by, can_edit, created_at, workspace_id, document_id)
        VALUES (${newId()}, ${recipient}, ${actorId}, ${Number(canEdit)}, ${new Date(plane.now()).toISOString()},
          ${workspaceId}, ${document.id})`;
      return true;
    });
    const { displayName: name } = actorOf(plane, caller, actorId);
    // Only new recipients get the notice, not those whose right to edit was merely set again.
    plane.service(notifier).notify({
      ...noticeOf(caller, document),
      recipientIds: added,
      kind: "INVITATION",
      title: (translate) => translate("knowledgeNotice.shared", { name, title: document.title }),
      completed: true,
    });
    // Counts `recipients` and not `added`, so updated shares are in the number too.
    recordAudit(plane, caller, {
      action: "knowledge-document.shared",
      targetType: "knowledge-document",
      targetId: document.id,
      targetDisplayName: document.title,
      payload: { members: recipients.length, canEdit },
    });
  });
  return listShares(plane, caller, documentId);
}

/** Who has shared it ends it, and who has got it can leave. Open previews end with it. */
export function endCollaboration(plane: ControlPlane, caller: WorkspaceCaller, id: string): void {
  plane.transaction(() => {
    // Reads the table without `select`, so that a recipient can also leave a share whose document
    // is deleted.
    const row = plane.sql.get`SELECT document_id, actor_id FROM knowledge_shares
      WHERE id = ${id} AND workspace_id = ${caller.workspaceId}`;
    if (!row) throw notFound();
    // Leaving needs no right to the document. Anyone else, including the one who shared it, must
    // be able to edit it.
    if (row["actor_id"] !== caller.actorId)
      requireDocument(plane, caller, row["document_id"] as string, "edit");
    plane.sql.run`DELETE FROM knowledge_shares WHERE id = ${id}`;
  });
}
