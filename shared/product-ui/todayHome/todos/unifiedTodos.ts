import { formSnapshot } from "@corvane/client-sdk/externalTodos/formText.ts";
import {
  isUsableAuthorization,
  TODO_PENDING,
  type AuthorizedExternalTodoPage,
  type ExternalTodo,
  type ExternalTodoAuthorization,
  type ExternalTodoQuery,
} from "@corvane/client-sdk/externalTodos/records.ts";
import type { ExternalTodoWorkflowDetail } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { HomeSubject } from "../types.ts";
import type { UnifiedTodoSource } from "./port.ts";

/** How the member's login at a system stands. A system that has never answered waits for one. */
export function unifiedTodoAuthorizationFor(
  { items, authorizations, applicationCounts }: AuthorizedExternalTodoPage,
  applicationId: string | undefined,
): ExternalTodoAuthorization | undefined {
  if (!applicationId) return undefined;
  const known = authorizations.find((each) => each.applicationId === applicationId);
  if (known) return known;
  const isOf = (each: { readonly applicationId: string }) => each.applicationId === applicationId;
  const isKelt = (each: Pick<ExternalTodo, "applicationId" | "providerType">) =>
    isOf(each) && each.providerType === "OSTREL_KELT";
  const named = applicationCounts.find(isOf) ?? items.find(isKelt);
  return named && (applicationCounts.some(isKelt) || items.some(isKelt))
    ? { applicationId, systemName: named.systemName, status: "AUTH_REQUIRED" }
    : undefined;
}

/** Shared by every home page of the window, by the key of their source. */
const pending = new Map<string, Promise<boolean>>();
const failed = new Set<string>();

/**
 * Brings the to-dos up to date, once at a time. Resolves to whether there was a login to do it with. After
 * a failure only a member's own request tries again; the first failure is silent.
 */
export function synchronizeUnifiedTodosOnce(
  source: Pick<UnifiedTodoSource, "key" | "loadPage" | "synchronize">,
  onStart?: () => void,
  isForced = false,
): Promise<boolean> | undefined {
  const { key, loadPage, synchronize } = source;
  if (!synchronize) return undefined;
  const running = pending.get(key);
  if (running) return running;
  if (!isForced && failed.has(key)) return undefined;

  async function run(synchronizeNow: () => Promise<unknown>): Promise<boolean> {
    try {
      const page = await loadPage({ status: "PENDING", page: 1, pageSize: 1, forceAuthorizationCheck: true });
      if (!page.authorizations.some(isUsableAuthorization)) return false;
      onStart?.();
      await synchronizeNow();
      failed.delete(key);
      return true;
    } catch (failure) {
      if (failed.has(key)) throw failure;
      failed.add(key);
      return false;
    }
  }
  const started = run(synchronize).finally(() => {
    if (pending.get(key) === started) pending.delete(key);
  });
  pending.set(key, started);
  return started;
}

export interface LoadedTodoPage {
  readonly page: AuthorizedExternalTodoPage;
  readonly query: ExternalTodoQuery;
}

/** The to-dos of one system: of the first one when the chosen one is gone. */
export async function loadUnifiedTodoPage(
  { loadPage }: Pick<UnifiedTodoSource, "loadPage">,
  query: ExternalTodoQuery,
  isCurrent: () => boolean = () => true,
): Promise<LoadedTodoPage | undefined> {
  let page = await loadPage(query);
  if (!isCurrent()) return undefined;
  const ids = page.applicationCounts.map(({ applicationId }) => applicationId);
  const shown = ids.find((id) => id === query.applicationId) ?? ids[0];
  if (shown !== query.applicationId) {
    const { applicationId: _gone, ...others } = query;
    const next = shown === undefined ? others : { ...others, applicationId: shown };
    page = await loadPage({ ...next, page: 1, forceAuthorizationCheck: false });
    if (!isCurrent()) return undefined;
  }
  const { applicationId: _id, forceAuthorizationCheck: _force, ...rest } = query;
  return {
    page,
    query: {
      ...rest,
      ...(shown !== undefined && { applicationId: shown }),
      page: page.page,
      pageSize: page.pageSize,
    },
  };
}

/** For the companion's conversation about a to-do. */
export function todoSubject(todo: ExternalTodo, detail?: ExternalTodoWorkflowDetail): HomeSubject {
  const { id, title, isRemark, systemName, nodeName, initiatorName, dueAt } = todo;
  return {
    id,
    title,
    readOnly: isRemark !== TODO_PENDING,
    // Without the form the companion reads the to-do itself.
    snapshot:
      detail?.form &&
      present({ id, title, systemName, nodeName, initiatorName, dueAt, ...formSnapshot(detail.form) }),
  };
}
