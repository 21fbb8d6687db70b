/*
 * Draws the orchestrations that one message has started as a list with one card each. The first
 * run's fields sit directly in the message's progress and further runs in its `others`, so both
 * are flattened into one array. Each card keeps its own open flag and mounts the run's details
 * only while that is set.
 */
import type { MessageProgress } from "@corvane/client-sdk/groupChats/records.ts";
import ListTree from "lucide-react/icons/list-tree";
import Workflow from "lucide-react/icons/workflow";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { OrchestrationStateBadge } from "../../executions/ExecutionStateBadge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { OrchestrationRunDetails } from "../../orchestrations/runs/lazyRunDetails.ts";
import { useChatScope, type ChatMessage } from "../types.ts";

type Run = Omit<MessageProgress, "others">;

function RunCard({ run, message }: { readonly run: Run; readonly message: ChatMessage }) {
  const t = useTranslate();
  const { viewerId } = useChatScope();
  const [isOpen, setOpen] = useState(false);
  // The badge prefers `executionState` and falls back to `state` when that is null or undefined.
  // Without an `attemptId` there is no details button, since the details are looked up by it.
  const { state, executionState, targetId, attemptId } = run;
  // Without a mention of the target, the `{}` leaves the name undefined and the card shows just
  // its icon and state.
  const { name } = message.mentions.find(({ id }) => id === targetId) ?? {};
  return (
    <li className="flex min-h-9 items-center gap-2 rounded-lg border border-line bg-surface px-3 py-1">
      <Workflow aria-hidden="true" className="size-4 shrink-0 text-muted" />
      <span className="min-w-0 grow truncate">{name}</span>
      <OrchestrationStateBadge state={executionState ?? state} />
      {/* Others may not read it. */}
      {message.senderId === viewerId && attemptId && (
        <IconButton
          size="compact"
          icon={ListTree}
          label={t("orchestration.run.details")}
          onClick={() => setOpen(true)}
        />
      )}
      {isOpen && attemptId && <OrchestrationRunDetails runId={attemptId} onClose={() => setOpen(false)} />}
    </li>
  );
}

/** Below the message that has started orchestrations: how each of them is going. */
export function OrchestrationRunCards({
  progress: { others, ...first },
  message,
}: {
  readonly progress: MessageProgress;
  readonly message: ChatMessage;
}) {
  const t = useTranslate();
  // Two entries in `others` give three cards, the progress's own run first.
  return (
    <ul aria-label={t("quickActions.orchestrations")} className="mt-1 grid max-w-md gap-1.5">
      {[first, ...(others ?? [])].map((run) => (
        <RunCard key={run.attemptId} {...{ run, message }} />
      ))}
    </ul>
  );
}
