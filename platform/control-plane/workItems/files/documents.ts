import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { isKnowledgeReference } from "@corvane/client-sdk/workItems/commentBlocks.ts";
import { copyFile, listFiles } from "../../files/fileStore.ts";
import { digestsOfDocument, hasNewerDocument, requireDocumentFile } from "../../knowledge/services.ts";
import { unlessRefused, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import type { StoredComment } from "../collaboration/commentStore.ts";
import { readersOfTask } from "../readers.ts";
import { COMMENT_FILE_OWNER, type WorkItem } from "../services.ts";

/** By their references. */
export type ReferencedDocuments = ReadonlyMap<string, FileRecord>;

export const referencesIn = ({ blocks }: Pick<StoredComment, "blocks">): string[] =>
  blocks.filter(isKnowledgeReference).map(({ text }) => text);

const documentIdOf = (reference: string): string => reference.split(":", 1)[0] ?? "";

/** Whether its file was added again since, so that an agent has an earlier one. */
export const isOutdatedReference = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  reference: string,
): boolean => hasNewerDocument(plane, caller, documentIdOf(reference), "member");

/** Only what all who read the item may read, since its agents answer them. */
function findDocumentFile(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  reference: string,
): FileRecord | undefined {
  const readers = readersOfTask(plane, item.id) ?? "everybody";
  return unlessRefused(() => requireDocumentFile(plane, caller, documentIdOf(reference), readers));
}

/** Nobody else may read one that no comment has. */
const ownCopies = (plane: ControlPlane, caller: WorkspaceCaller, item: WorkItem): FileRecord[] =>
  listFiles(plane, item, { type: COMMENT_FILE_OWNER, id: item.id }).filter(
    ({ ownerAccountId }) => ownerAccountId === caller.actorId,
  );

/** The ids of the copies that were made of the document's other versions. */
export function earlierCopies(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  [reference, current]: readonly [string, FileRecord],
): string[] {
  const digests = digestsOfDocument(plane, caller, documentIdOf(reference));
  return ownCopies(plane, caller, item).flatMap(({ id, sha256 }) =>
    sha256 !== current.sha256 && digests.includes(sha256) ? id : [],
  );
}

/**
 * The documents of the knowledge centre to which these comments refer, as whoever works on the item is given them: as
 * copies, since a document's own file is reached through it alone. The item doesn't list them.
 */
export function copyReferencedDocuments(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  comments: readonly StoredComment[],
): ReferencedDocuments {
  const references = new Set(comments.flatMap(referencesIn));
  if (references.size === 0) return new Map();
  const owner = { type: COMMENT_FILE_OWNER, id: item.id };
  const copies = ownCopies(plane, caller, item);
  return new Map(
    [...references].flatMap((reference) => {
      const file = findDocumentFile(plane, caller, item, reference);
      if (!file) return [];
      const earlier = copies.find(
        ({ fileName, sha256 }) => fileName === file.fileName && sha256 === file.sha256,
      );
      const copy = earlier ?? copyFile(plane, caller, owner, file);
      if (!earlier) copies.push(copy);
      return [[reference, copy] as const];
    }),
  );
}
