/*
 * Loads one page of the member's pending to-dos and adds form summaries to some of them. The
 * signed-in member is checked before the first request and again after the last, so a result
 * loaded across a change of account or workspace is thrown away. A form that cannot be read leaves
 * its to-do without a summary and does not fail the list.
 */
import { settleTodayBriefSource } from "@corvane/client-sdk/todayHome/brief/collection/settle.ts";
import { todayBriefTodoFormSummary } from "@corvane/client-sdk/todayHome/brief/collection/todos.ts";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import type { VisibleTodo } from "../../../shared/todayHome/briefRequests.ts";
import type { DesktopShellDependencies } from "../../dependencies.ts";
import { identityChanged } from "../../identity/ownerAccess.ts";
import { requireService, unavailable } from "../../requestRows.ts";

const FIRST_PAGE = { status: "PENDING", query: "", page: 1, pageSize: 10 } as const;
/** A slow office platform must not hold the brief up. */
const WITH_FORM = 6;
/**
 * Applies to each form. They are requested together, so the waits overlap instead of adding up to
 * 6 × 4 s.
 */
const FORM_LIMIT_MS = 4000;

/** The member's pending to-dos of other systems, the first ones with what their forms say. */
export async function loadVisibleTodos(
  dependencies: DesktopShellDependencies,
  workspaceId: string,
  expectedActorId: string,
): Promise<{ items: VisibleTodo[]; total: number }> {
  const identity = requireService(dependencies, "identity");
  const requireMember = (state: DesktopAuthState) => {
    if (!state.authenticated || state.actorId !== expectedActorId || state.currentWorkspaceId !== workspaceId)
      throw identityChanged();
    return state;
  };
  const before = requireMember(await identity.status());
  if (!before.workspaces.some(({ id }) => id === workspaceId)) throw identityChanged();
  const settings = await requireService(dependencies, "productSettings").load();
  if (!settings.listExternalTodosForAgent) unavailable();
  const { items, total } = await settings.listExternalTodosForAgent(workspaceId, FIRST_PAGE);
  const described = await Promise.all(
    items.map(async (item, index): Promise<VisibleTodo> => {
      // The index counts all items of the page, so to-dos of other providers among the first six
      // use up places too.
      if (item.providerType !== "OSTREL_KELT" || index >= WITH_FORM) return item;
      const detail = await settleTodayBriefSource(
        () => settings.getExternalTodoWorkflowDetail(workspaceId, item.id, false, false),
        FORM_LIMIT_MS,
      );
      return detail.ok ? { ...item, briefFormSummary: todayBriefTodoFormSummary(detail.value) } : item;
    }),
  );
  // Actor and workspace may match again after a switch and back; the version must be unchanged as
  // well.
  if (requireMember(await identity.status()).selectionVersion !== before.selectionVersion)
    throw identityChanged();
  return { items: described, total };
}
