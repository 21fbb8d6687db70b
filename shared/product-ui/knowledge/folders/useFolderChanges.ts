import type { KnowledgeFolderMutation } from "@corvane/client-sdk/controlPlane/operations/knowledge.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { useMutation } from "../../data/useMutation.ts";
import { KNOWLEDGE, useKnowledge } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";

interface FolderChangesOptions {
  /** Somebody else has changed the folders; they are being read again. */
  readonly onConflict?: () => void;
  /** The caller shows `errorText` itself. */
  readonly inlineError?: boolean;
}

/** One change of a library's folders at a time; another one meanwhile is refused. */
export function useFolderChanges(libraryId: string, { onConflict, ...options }: FolderChangesOptions = {}) {
  const { api } = useKnowledge().client;
  return useMutation(
    (mutation: KnowledgeFolderMutation) =>
      libraryId === PERSONAL_LIBRARY
        ? api.changePersonalKnowledgeFolders(mutation)
        : api.changeKnowledgeLibraryFolders(libraryId, mutation),
    {
      ...options,
      invalidates: [
        [KNOWLEDGE, "folders"],
        [KNOWLEDGE, "documents"],
      ],
      errors: knowledgeErrors,
      onError: (error) => failureText(error).startsWith("conflict") && onConflict?.(),
    },
  );
}
