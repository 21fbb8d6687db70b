import { OrchestrationApiError } from "../apiErrors.ts";
import type { OrchestrationBuildResponse, PlanNode } from "./build.ts";

/** Tells of news of a build. `next` resolves once there has been any since the revision. */
export interface BuildChangeFeed {
  readonly revision: () => number;
  readonly next: (revision: number) => Promise<void>;
  /** Returns the function that ends it. */
  readonly listen: () => () => void;
}

export interface GenerationRecovery {
  readonly submit: () => Promise<OrchestrationBuildResponse>;
  readonly read?: (() => Promise<OrchestrationBuildResponse | undefined>) | undefined;
  readonly requestId: string;
  /** Throws once the user has cancelled, or asked for something else. */
  readonly requireCurrent: () => void;
  readonly onProgress: (response: OrchestrationBuildResponse) => void;
  readonly isRecoverable: (failure: unknown) => boolean;
  readonly feed?: BuildChangeFeed | undefined;
  readonly wait?: (() => Promise<void>) | undefined;
}

/** The answer to a build, also when the connection breaks while the server works on it. */
export async function submitWithGenerationRecovery({
  submit,
  read,
  requestId,
  requireCurrent,
  onProgress,
  isRecoverable,
  feed,
  wait,
}: GenerationRecovery): Promise<OrchestrationBuildResponse> {
  const stopListening = feed?.listen();
  const pauseSince = (revision: number) => (feed ? feed.next(revision) : wait?.());
  try {
    return await submit();
  } catch (failure) {
    if (!read || !isRecoverable(failure) || !(feed || wait)) throw failure;
    for (;;) {
      requireCurrent();
      const revision = feed?.revision() ?? 0;
      let response: OrchestrationBuildResponse | undefined;
      try {
        response = await read();
      } catch (readFailure) {
        if (!isRecoverable(readFailure)) throw readFailure;
        requireCurrent();
        await pauseSince(revision);
        continue;
      }
      requireCurrent();
      if (response?.clientRequestId !== requestId) throw failure;
      if (response.status !== "GENERATING") return response;
      onProgress(response);
      await pauseSince(revision);
    }
  } finally {
    stopListening?.();
  }
}

type Proposal = Pick<
  OrchestrationBuildResponse,
  "planId" | "baseVersion" | "contractDigest" | "proposalRevision"
>;

/** A proposal that was read again must be the same one, perhaps with more of its open places filled. */
export async function verifyBuildProposalResponse(
  expected: Proposal,
  read: () => Promise<OrchestrationBuildResponse>,
): Promise<OrchestrationBuildResponse> {
  const response = await read();
  const isSame =
    response.planId === expected.planId &&
    response.baseVersion === expected.baseVersion &&
    response.contractDigest === expected.contractDigest &&
    Number.isSafeInteger(response.proposalRevision) &&
    response.proposalRevision >= expected.proposalRevision &&
    (response.status === "READY" || response.status === "NEEDS_INPUT");
  if (isSame) return response;
  const code = "ORCHESTRATION_BUILD_RESPONSE_MISMATCH";
  throw new OrchestrationApiError({
    code,
    message: code,
    status: 502,
    details: {
      stage: "BINDING_RECOVERY",
      issueCode: "BINDING_RECOVERY_MISMATCH",
      path: "proposalRevision",
    },
  });
}

/** The planned nodes whose ids are known, from the graph or from the proposal's commands. */
export function identifyPlanNodes({
  plan,
  commands,
}: {
  readonly plan: { readonly nodes: readonly PlanNode[] };
  readonly commands: OrchestrationBuildResponse["commands"];
}): (PlanNode & { readonly nodeId: string })[] {
  const planned = plan.nodes.filter(
    ({ action, componentKey }) => action === "ADD" && componentKey !== "native.group",
  );
  const added = commands.flatMap((command) => (command.type === "ADD_NODE" ? [command.node] : []));
  const match =
    planned.length === added.length &&
    planned.every(({ componentKey }, index) => componentKey === added[index]?.componentKey);
  return plan.nodes.flatMap((node) => {
    const index = planned.indexOf(node);
    const nodeId = node.existingNodeId ?? (match && index >= 0 ? added[index]?.id : undefined);
    return nodeId === undefined ? [] : [{ ...node, nodeId }];
  });
}
