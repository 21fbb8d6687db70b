import type { AutoApprovalDesktopView } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import type {
  AuthorizedExternalTodoPage,
  ExternalTodo,
  ExternalTodoAuthorizationResult,
  ExternalTodoQuery,
} from "@corvane/client-sdk/externalTodos/records.ts";
import type { InvalidationSource } from "../../data/invalidation.ts";
import type { AutoApprovalSource } from "../../externalTodos/autoApproval/source.ts";
import type { ScreenPoint } from "../../externalTodos/LoginNotices.tsx";
import type { ExternalTodoSource } from "../../externalTodos/source.ts";

/** The member's to-dos of other systems. There is none until a system is connected. */
export interface UnifiedTodoSource {
  /** Tenant, workspace and member. */
  readonly key: string;
  /** What waits for the member, as it was last read. */
  readonly waiting: AuthorizedExternalTodoPage;
  readonly loadPage: (query: ExternalTodoQuery) => Promise<AuthorizedExternalTodoPage>;
  readonly synchronize?: () => Promise<unknown>;
  /** For the drawer in which a to-do is decided on. */
  readonly todos: ExternalTodoSource;
  readonly autoApproval: AutoApprovalSource;
  /** The desktop of an automatic approval that waits for the member. */
  readonly cloudDesktopSource: {
    readonly pending: () => Promise<{ readonly requestId?: string }>;
    readonly connect: (requestId: string | undefined) => Promise<AutoApprovalDesktopView>;
  };
  /** Shows the to-do in its own system. */
  readonly openSource: (todoId: string) => Promise<unknown>;
  readonly authorize: (
    applicationId: string,
    origin: ScreenPoint,
  ) => Promise<ExternalTodoAuthorizationResult>;
  readonly requestSuggestion: (todoId: string) => Promise<ExternalTodo>;
  readonly onChanged: InvalidationSource;
}
