/*
 * Holds the draft of a reply in two places: stored is what the platform has, edited is the local
 * copy that is written on each change. The draft returned is the local copy if there is one. After
 * a pause an edit is saved through the port, and the local copy is dropped once the platform has
 * taken it.
 */
import type { HumanAnswers } from "@corvane/client-sdk/executions/humanReplies.ts";
import type { WorkItemHumanRequestDraft } from "@corvane/client-sdk/workItems/executions.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import * as z from "zod/mini";
import { readDraft, useDraft, writeDraft } from "../data/drafts.ts";

const SAVE_DELAY_MS = 600;

export interface ReplyDraftPort {
  readonly loadDraft: (requestId: string) => Promise<WorkItemHumanRequestDraft>;
  readonly saveDraft: (
    requestId: string,
    answers: HumanAnswers,
    activeQuestionId: string | undefined,
    expectedVersion: number,
  ) => Promise<WorkItemHumanRequestDraft>;
}

type Draft = Omit<WorkItemHumanRequestDraft, "version">;

const draftSchema = z.lazy(() =>
  z.object({ answers: z.record(z.string(), z.unknown()), activeQuestionId: z.optional(z.string()) }),
);

/**
 * Keeps half-written answers on the platform, for the user's other devices. What it doesn't have yet, this machine keeps,
 * so failures stay silent. The key names the account and the workspace.
 */
export function useReplyDraft(key: string, requestId: string, port: ReplyDraftPort, enabled: boolean) {
  const [stored, setStored] = useState<Draft>({ answers: {} });
  const edited = useDraft<Draft>(key, draftSchema);
  // Each save waits for the version that the one before it left.
  const version = useRef<Promise<number | undefined>>(Promise.resolve(undefined));

  // A failed load leaves the empty answers in place.
  const load = useEffectEvent(() => port.loadDraft(requestId).then(setStored, () => undefined));
  useEffect(() => {
    if (enabled) void load();
  }, [enabled]);

  const save = useEffectEvent((draft: Draft) => {
    const { answers, activeQuestionId } = draft;
    // Chaining keeps saves in order, so two never compete with the same version.
    version.current = version.current
      .then(async (known) => {
        // The first save, or one after a failure, has no known version and asks for it.
        const expected = known ?? (await port.loadDraft(requestId)).version;
        const saved = await port.saveDraft(requestId, answers, activeQuestionId, expected);
        // Compares identity: if the user typed on during the save, the newer local draft must
        // survive.
        if (readDraft(key, draftSchema) === draft) {
          setStored(draft);
          writeDraft(key, undefined);
        }
        return saved.version;
      })
      .catch(() => undefined);
  });
  useEffect(() => {
    if (!edited || !enabled) return;
    // Each edit restarts the delay.
    const timer = setTimeout(() => save(edited), SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [edited, enabled]);

  const draft = edited ?? stored;
  return [draft, (change: Partial<Draft>) => writeDraft(key, { ...draft, ...change })] as const;
}
