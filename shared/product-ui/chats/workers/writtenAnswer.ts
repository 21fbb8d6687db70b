import type { PendingAnswer } from "@corvane/client-sdk/conversations/records.ts";
import { DISCARDED_TEXT, type ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { useEffect, useRef, useState } from "react";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useWorkersScreen, type AnswerStep } from "./screen.ts";

export type Written = NonNullable<PendingAnswer["written"]>;

/** Undefined if messages are missing in between. */
export function withMessages(written: Written, messages: readonly ExecutionMessage[]): Written | undefined {
  let { text, seq } = written;
  for (const message of messages) {
    if (message.seq <= seq) continue;
    if (message.seq !== seq + 1) return undefined;
    seq = message.seq;
    if (message.kind === "TEXT") text += message.content;
    // What an agent says before a step isn't its answer, nor is what has broken off. A question stands among the messages.
    else if (["TOOL_CALL", "HUMAN_RESOLVED"].includes(message.kind) || message.tool === DISCARDED_TEXT)
      text = "";
  }
  return { text, seq };
}

/** What the agent is doing and what it says, as both come in. Give each answer a component of its own. */
export function useWrittenAnswer({ attemptId, written, progress }: PendingAnswer, refresh: () => void) {
  const { followAnswer } = useWorkersScreen();
  const latest = useRef(written);
  const [received, setReceived] = useState<Written>();
  const [step, setStep] = useState<AnswerStep>();
  const onGap = useStableCallback(refresh);
  const onMessages = useStableCallback((messages: readonly ExecutionMessage[]) => {
    const known = latest.current && written && latest.current.seq > written.seq ? latest.current : written;
    // An older platform doesn't tell what was written before.
    if (!known) return;
    const next = withMessages(known, messages);
    if (!next) return refresh();
    latest.current = next;
    setReceived(next);
  });
  useEffect(
    () => (attemptId ? followAnswer(attemptId, { onMessages, onStep: setStep, onGap }) : undefined),
    [attemptId, followAnswer, onMessages, onGap],
  );
  const shown = received && received.seq > (written?.seq ?? 0) ? received : written;
  const last = progress.at(-1);
  // Waiting for an approval is told only with the conversation.
  return { text: shown?.text ?? "", step: step && step.sequence >= (last?.sequence ?? 0) ? step : last };
}
