import { isRecord, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { OrchestrationsApi } from "../../context.ts";
import type { GraphDraft } from "./queue.ts";
import type { ColleagueChange, RefusedEdits } from "./session.ts";

export interface SessionOwner {
  readonly actorId: string;
  readonly workspaceId: string;
  readonly orchestrationId: string;
}

/** What must not be lost with the page, or with the application. */
export interface StoredEdits {
  readonly draft?: GraphDraft;
  /** Put aside by their user, since they couldn't be saved. */
  readonly archived?: readonly GraphDraft[];
  /** By the node's id. */
  readonly held?: readonly (readonly [string, ValueRecord])[];
  readonly refused?: readonly RefusedEdits[];
  /** Not read yet. */
  readonly colleagueChange?: ColleagueChange;
}

export interface EditsStorage {
  readonly stored: StoredEdits | undefined;
  readonly keep: (edits: StoredEdits | undefined) => void;
}

type Api = Pick<OrchestrationsApi, "loadUnsentEdits" | "keepUnsentEdits">;

/** The host keeps them, sealed, for the member who has made them. */
export async function openEditsStorage(
  api: Api,
  { actorId, orchestrationId }: SessionOwner,
): Promise<EditsStorage> {
  // Without them, the graph opens all the same.
  const stored = parseJson((await api.loadUnsentEdits(orchestrationId).catch(() => undefined)) ?? "");
  let next: StoredEdits | "none" | undefined;
  let isKept = isRecord(stored);
  let isSending = false;
  /** Only the latest matters: each keystroke gives another one. */
  async function send(): Promise<void> {
    if (isSending) return;
    isSending = true;
    while (next !== undefined) {
      const text = next === "none" ? "" : JSON.stringify(next);
      next = undefined;
      await api.keepUnsentEdits(orchestrationId, actorId, text).catch(() => undefined);
    }
    isSending = false;
  }
  return {
    stored: isRecord(stored) ? stored : undefined,
    keep(edits) {
      if (!edits && !isKept) return;
      isKept = edits !== undefined;
      next = edits ?? "none";
      void send();
    },
  };
}
