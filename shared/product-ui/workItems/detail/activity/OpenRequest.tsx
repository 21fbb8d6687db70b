import { interventionPrompt } from "@corvane/client-sdk/executions/intervention.ts";
import {
  readApprovalRequestMessage,
  readHumanRequest,
} from "@corvane/client-sdk/executions/messageReaders.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { AsyncView } from "../../../components/feedback/AsyncView.tsx";
import { SkeletonRows } from "../../../components/feedback/Skeleton.tsx";
import { useQuery } from "../../../data/useQuery.ts";
import { ExecutionApprovalCard } from "../../../executions/ExecutionApprovalCard.tsx";
import { HumanRequestReplyForm } from "../../../executions/HumanRequestReplyForm.tsx";
import { itemDraftKey } from "../drafts.ts";
import { useWorkItemPorts } from "../ports.ts";
import { useDetailScope } from "../scope.ts";
import type { Run } from "./executionFeed.ts";

type ApprovalRequest = NonNullable<ReturnType<typeof readApprovalRequestMessage>>;

function Approval({ run, request }: { readonly run: Run; readonly request: ApprovalRequest }) {
  const { approval, approvalFiles, approve, deny, reauthorizeApproval } = useWorkItemPorts().executions;
  const scope = useDetailScope();
  const { viewerId, runs } = scope;
  // An older control plane sends it as an event, which is the same for everybody and doesn't say who may decide.
  const { data } = useQuery({
    key: ["executionApprovals", request.approvalId],
    load: () => approval(request.approvalId),
  });
  const viewerCanRespond = data?.viewerCanRespond ?? run.requesterId === viewerId;
  return (
    <ExecutionApprovalCard
      readers="task"
      draftKey={itemDraftKey(scope, `refusal:${request.approvalId}`)}
      request={{ ...request, viewerCanRespond }}
      loadFiles={approvalFiles}
      {...{ approve, deny, reauthorizeApproval }}
      onResolved={runs.refresh}
    />
  );
}

function Question({ run, requestId }: { readonly run: Run; readonly requestId: string }) {
  const { humanRequest, humanReplyAttachments, loadDraft, saveDraft, resolveHumanRequest } =
    useWorkItemPorts().executions;
  const scope = useDetailScope();
  const query = useQuery({ key: ["executionHumanRequests", requestId], load: () => humanRequest(requestId) });
  return (
    <AsyncView query={query} skeleton={<SkeletonRows count={2} />}>
      {(request) => (
        <HumanRequestReplyForm
          request={request}
          intervention={interventionPrompt(run)}
          attachments={humanReplyAttachments}
          filesKey={itemDraftKey(scope, `request:${requestId}`)}
          loadDraft={loadDraft}
          saveDraft={saveDraft}
          resolveHumanRequest={(...answer) => resolveHumanRequest(...answer).then(scope.runs.refresh)}
        />
      )}
    </AsyncView>
  );
}

/** What a waiting run asked for last. */
export function OpenRequest({ run, log }: { readonly run: Run; readonly log: readonly ExecutionMessage[] }) {
  const last = log.findLast(({ kind }) => kind.startsWith("APPROVAL_") || kind.startsWith("HUMAN_"));
  if (!last) return undefined;
  const approval = readApprovalRequestMessage(last);
  if (approval) return <Approval key={approval.approvalId} run={run} request={approval} />;
  const question = readHumanRequest(last);
  return question && <Question key={question.requestId} run={run} requestId={question.requestId} />;
}
