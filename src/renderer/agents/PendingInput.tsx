/*
 * Lets the user answer what a waiting execution has asked for. PendingInput picks one message from
 * the list and shows either a question or an approval. A question is loaded by its id before its
 * form appears, whereas the approval card works from the message itself. Answers go back through
 * the work item service of the workspace bridge.
 */
import {
  readApprovalRequestMessage,
  readHumanRequest,
} from "@corvane/client-sdk/executions/messageReaders.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { AsyncView } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ExecutionApprovalCard } from "@corvane/product-ui/executions/ExecutionApprovalCard.tsx";
import { HumanRequestReplyForm } from "@corvane/product-ui/executions/HumanRequestReplyForm.tsx";
import { useAccount, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";

/**
 * The form knows nothing of work items, so each callback puts the work item's id before the form's
 * own arguments.
 */
function Question({ requestId, workItemId }: Readonly<Record<"requestId" | "workItemId", string>>) {
  const { workItems } = useWorkspaceBridge();
  const query = useQuery({
    key: ["execution-question", requestId],
    load: () => workItems.loadExecutionHumanRequest(workItemId, requestId),
  });
  return (
    <AsyncView query={query}>
      {(request) => (
        <HumanRequestReplyForm
          request={request}
          loadDraft={(...input) => workItems.loadExecutionHumanRequestDraft(workItemId, ...input)}
          saveDraft={(...input) => workItems.saveExecutionHumanRequestDraft(workItemId, ...input)}
          resolveHumanRequest={(...input) => workItems.resolveExecutionHumanRequest(workItemId, ...input)}
        />
      )}
    </AsyncView>
  );
}

/** The service returns this refusal instead of throwing it. */
async function decided(decision: Promise<string | undefined>): Promise<void> {
  // Without this a refused decision would resolve like an accepted one, and the card could not
  // tell them apart. As an error it reaches the card as a rejected promise.
  const refusal = await decision;
  if (refusal) throw new Error(refusal);
}

interface PendingInputProps {
  readonly messages: readonly ExecutionMessage[];
  /** A test belongs to no work item. */
  readonly workItemId: string | undefined;
}

/** The latest approval or question of an execution that is waiting. */
export function PendingInput({ messages, workItemId = "" }: PendingInputProps) {
  const { workItems } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { id: workspaceId } = useWorkspace();
  // The last match in the list counts as the latest, so the messages must come oldest first.
  // Earlier requests are not considered, even if this one can't be read.
  const message = messages.findLast(({ kind }) => kind === "APPROVAL_REQUEST" || kind === "HUMAN_REQUEST");
  const question = message && readHumanRequest(message);
  const approval = message && readApprovalRequestMessage(message);
  if (question) return <Question requestId={question.requestId} workItemId={workItemId} />;
  // The key gives another approval a fresh card. The draft key names account, workspace and
  // approval, which keeps the refusal texts of different people and places apart. Without readers
  // of its own, an approval falls back to "task" only where there is a work item.
  return (
    approval && (
      <ExecutionApprovalCard
        key={approval.approvalId}
        draftKey={`refusal:${actorId}:${workspaceId}:${approval.approvalId}`}
        readers={approval.readers ?? (workItemId === "" ? undefined : "task")}
        request={approval}
        loadFiles={workItems.loadExecutionApprovalFiles}
        approve={(...input) => decided(workItems.approveExecution(...input))}
        deny={(...input) => decided(workItems.denyExecution(...input))}
        reauthorizeApproval={workItems.reauthorizeExecutionApproval}
      />
    )
  );
}
