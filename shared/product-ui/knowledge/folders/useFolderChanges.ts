import type { KnowledgeFolderMutation } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { useMutation } from "../../data/useMutation.ts";
import { KNOWLEDGE, useKnowledge } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";

interface FolderChangesOptions {
  /** Somebody else has changed the folders; they are being read again. */
  readonly onConflict?: () => void;
}

/** What every write of folders has in common. */
export const foldersWrite = {
  invalidates: [
    [KNOWLEDGE, "folders"],
    [KNOWLEDGE, "documents"],
  ],
  errors: knowledgeErrors,
} as const;

export function useFolderWrite(libraryId: string) {
  const { api } = useKnowledge().client;
  return (mutation: KnowledgeFolderMutation) =>
    libraryId === PERSONAL_LIBRARY
      ? api.changePersonalKnowledgeFolders(mutation)
      : api.changeKnowledgeLibraryFolders(libraryId, mutation);
}

/** One change of a library's folders at a time; another one meanwhile is refused. */
export const useFolderChanges = (libraryId: string, { onConflict }: FolderChangesOptions = {}) =>
  useMutation(useFolderWrite(libraryId), {
    ...foldersWrite,
    onError: (error) => failureText(error).startsWith("conflict") && onConflict?.(),
  });
