/*
 * Finds the tool call that a node of a run is holding and asks the viewer to allow or refuse it.
 * ToolConsent reads the run's held calls and picks the node's own, and Question makes a card of it
 * and sends the answer together with the call's attempt. That answer invalidates the key under
 * which the list was read.
 */
import type { HeldLocalMcpCall } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { toolCallCard } from "@corvane/client-sdk/toolCalls/toolCallCard.ts";
import { useMutation } from "../../../data/useMutation.ts";
import { useQuery } from "../../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../../i18n/useTranslate.ts";
import { ActionCardFrame } from "../../../permissions/ActionCardFrame.tsx";
import { failureSentence } from "../../commands/mutationError.ts";
import { useOrchestrationsScreen } from "../../context.ts";

interface ToolConsentProps {
  readonly runId: string;
  readonly nodeId: string;
}

/** What a colleague's version wants to do on the computer of whoever has started it. Nobody else may say yes. */
export function ToolConsent({ runId, nodeId }: ToolConsentProps) {
  const { api } = useOrchestrationsScreen();
  // The key names only the run, so its nodes share one list and each picks its call afterwards.
  const held = useQuery({
    key: ["orchestrationRuns", "heldCalls", runId],
    load: () => api.loadHeldToolCalls(runId),
    staleMs: 0,
  });
  // Undefined while the list loads and when this node holds nothing, and then nothing is drawn.
  const call = held.data?.find((each) => each.nodeId === nodeId);
  return call && <Question key={`${nodeId}:${call.attempt}`} runId={runId} call={call} />;
}

function Question({ runId, call }: Pick<ToolConsentProps, "runId"> & { readonly call: HeldLocalMcpCall }) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api } = useOrchestrationsScreen();
  const { nodeId, attempt, server, serverName, tool, arguments: given, readers } = call;
  const decision = useMutation((allowed: boolean) => api.decideToolCall(runId, nodeId, attempt, allowed), {
    invalidates: [["orchestrationRuns", "heldCalls", runId]],
    errors: failureSentence,
  });
  // Server files with tool read gives the name mcp__files__read; the line of origin shows
  // serverName instead.
  const card = toolCallCard(
    { id: nodeId, title: tool, kind: "other", name: `mcp__${server}__${tool}`, input: JSON.stringify(given) },
    t,
    locale,
  );
  // Both buttons share one mutation: busy marks the answer that was sent, while disabled blocks
  // both until it settles.
  const answer = (allowed: boolean, label: string) => ({
    label,
    grants: allowed,
    busy: decision.pendingInputs.includes(allowed),
    disabled: decision.isPending,
    onChoose: () => decision.mutate(allowed),
  });
  return (
    <ActionCardFrame
      slot="tool-consent"
      card={card}
      origin={[serverName || undefined, t("orchestration.run.toolConsent")]}
      readers={readers}
      refusals={[answer(false, t("desktop.workbench.permission.reject_once"))]}
      act={answer(true, card.act)}
    />
  );
}
