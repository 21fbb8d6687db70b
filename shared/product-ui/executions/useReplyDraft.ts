import type { HumanAnswers } from "@corvane/client-sdk/executions/humanReplies.ts";
import type { WorkItemHumanRequestDraft } from "@corvane/client-sdk/workItems/executions.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";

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

/** Keeps half-written answers on the platform. That is a convenience, so its failures stay silent. */
export function useReplyDraft(requestId: string, port: ReplyDraftPort, enabled: boolean) {
  const [stored, setStored] = useState<Draft>({ answers: {} });
  const [edited, setEdited] = useState<Draft>();
  // Each save waits for the version that the one before it left.
  const version = useRef<Promise<number | undefined>>(Promise.resolve(undefined));

  const load = useEffectEvent(() => port.loadDraft(requestId).then(setStored, () => undefined));
  useEffect(() => {
    if (enabled) void load();
  }, [enabled]);

  const save = useEffectEvent(({ answers, activeQuestionId }: Draft) => {
    version.current = version.current
      .then(async (known) => {
        const expected = known ?? (await port.loadDraft(requestId)).version;
        return (await port.saveDraft(requestId, answers, activeQuestionId, expected)).version;
      })
      .catch(() => undefined);
  });
  useEffect(() => {
    if (!edited || !enabled) return;
    const timer = setTimeout(() => save(edited), SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [edited, enabled]);

  const draft = edited ?? stored;
  return [draft, (change: Partial<Draft>) => setEdited({ ...draft, ...change })] as const;
}
