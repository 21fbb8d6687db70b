import type { ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import type {
  ExternalTodoActionResult,
  ExternalTodoWorkflowDetail,
  ExternalTodoWorkflowOperation,
  WorkflowLogPage,
  WorkflowTarget,
} from "@corvane/client-sdk/externalTodos/workflow.ts";

/** What the drawer reads of one to-do, and does with it. */
export interface ExternalTodoSource {
  /** Tenant, workspace and member. */
  readonly key: string;
  readonly loadTodo: (todoId: string) => Promise<ExternalTodo>;
  readonly loadDetail: (todoId: string) => Promise<ExternalTodoWorkflowDetail>;
  readonly loadWorkflowLog: (
    todoId: string,
    query: { readonly page: number; readonly pageSize: 10 | 20 | 50 | 100 },
  ) => Promise<WorkflowLogPage>;
  readonly loadRejectTargets: (todoId: string) => Promise<readonly WorkflowTarget[]>;
  readonly process: (
    todoId: string,
    operation: ExternalTodoWorkflowOperation,
  ) => Promise<ExternalTodoActionResult>;
  /** Shows the to-do in its own system. */
  readonly openSource: (todoId: string) => Promise<unknown>;
}

export const EXTERNAL_TODOS_KEY = "externalTodos";
