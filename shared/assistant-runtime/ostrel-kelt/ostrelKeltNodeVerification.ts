import type { WorkflowAction } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { workflowData, workflowText } from "./ostrelKeltWorkflowLog.ts";

export interface NodeTask {
  readonly requestId: string;
  readonly workflowId: string;
  readonly nodeId: string;
}

/** Reads the rules of a node from the platform. */
export type ReadNodeRules = (query: object) => Promise<unknown>;

export interface NodeVerification {
  readonly blocked: boolean;
  readonly needsConfirmation: boolean;
  /** The platform's question. */
  readonly text: string;
}

/** What the node's own rules say of an action. An answer that says nothing clear blocks it. */
export async function verifyOstrelKeltNode(
  { requestId, workflowId, nodeId }: NodeTask,
  action: WorkflowAction,
  userId: string,
  read: ReadNodeRules,
): Promise<NodeVerification> {
  const rules = workflowData(await read({ requestId, workflowId, nodeId, action, userId }));
  const { canOperate, confirmation } = rules;
  const text = workflowText(confirmation);
  return { blocked: canOperate !== true, needsConfirmation: text !== "", text };
}
