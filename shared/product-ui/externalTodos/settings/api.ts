import type {
  autoApprovalRequests,
  unifiedTodoRequests,
} from "../../../../src/shared/externalTodos/requests.ts";
import type { InWorkspace } from "../../../../src/shared/ipc/contract.ts";
import type { AutoApprovalSource } from "../autoApproval/source.ts";

/** The administration of the to-do centre, as its screens use it. */
export type UnifiedTodoApi = InWorkspace<typeof unifiedTodoRequests> &
  AutoApprovalSource &
  Pick<InWorkspace<typeof autoApprovalRequests>, "getAutoApprovalAdmin" | "updateAutoApprovalAdmin">;
