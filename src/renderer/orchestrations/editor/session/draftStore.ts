import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { GraphDraft, GraphDraftStore } from "./queue.ts";

const PREFIX = "cvn.orchestration.draft.v1:";

export interface DraftOwner {
  readonly actorId: string;
  readonly workspaceId: string;
  readonly orchestrationId: string;
}

const isDraft = (value: unknown): value is GraphDraft =>
  isRecord(value) && Number.isSafeInteger(value["acceptedVersion"]) && Array.isArray(value["commands"]);

/**
 * Unsent edits survive a reload of the page. They can hold passwords, so they stay in the session's storage, which
 * ends with the window, and nobody else who signs in here gets them.
 */
export function graphDraftStore({ actorId, workspaceId, orchestrationId }: DraftOwner) {
  const key = `${PREFIX}${actorId}:${workspaceId}:${orchestrationId}`;
  const archiveKey = `${key}:archived`;
  const write = (target: string, draft: GraphDraft) => {
    try {
      sessionStorage.setItem(target, JSON.stringify(draft));
    } catch {
      // A full storage only means that a reload would lose them.
    }
  };
  const read = (target: string): GraphDraft | undefined => {
    const draft = parseJson(sessionStorage.getItem(target) ?? "");
    return isDraft(draft) ? draft : undefined;
  };
  return {
    save: (draft: GraphDraft) => write(key, draft),
    clear: () => sessionStorage.removeItem(key),
    archive: (draft: GraphDraft) => write(archiveKey, draft),
    load: () => read(key),
    loadArchived: () => read(archiveKey),
    clearArchived: () => sessionStorage.removeItem(archiveKey),
  } satisfies GraphDraftStore & Record<string, unknown>;
}

export type GraphDrafts = ReturnType<typeof graphDraftStore>;
