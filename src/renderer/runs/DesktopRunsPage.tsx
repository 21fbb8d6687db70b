/*
 * Shows the workspace's runs, or one execution when the route holds an attempt id. Both views load
 * through the bridge and are invalidated by realtime events: the list follows the workspace's
 * collection of executions, the detail its own execution. Their query keys share the `RUNS`
 * prefix, and both take their commands from `useRunControl`.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { isWaitingExecutionState } from "@corvane/client-sdk/executions/status.ts";
import { downloadContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { payloadString } from "@corvane/client-sdk/realtime/events.ts";
import { useCursorQuery, useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { ProductExecutionDetailPage } from "@corvane/product-ui/runs/ProductExecutionDetailPage.tsx";
import { ProductRunsPage } from "@corvane/product-ui/runs/ProductRunsPage.tsx";
import { RUNS, type RunControl } from "@corvane/product-ui/runs/RunCommandButton.tsx";
import { PendingInput } from "../agents/PendingInput.tsx";
import { useAccount, useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onScopeEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";
import { executionId, optionalReturnHref } from "./routes.ts";

const RELOAD_DELAY_MS = 150;

/**
 * Viewers get no control. The hooks run before that decision, so their order stays the same when
 * the role changes.
 */
function useRunControl(): RunControl | undefined {
  const { runs } = useWorkspaceBridge();
  const { actorId } = useAccount();
  const { role } = useWorkspace();
  if (role === "VIEWER") return undefined;
  return {
    actorId,
    changeRunState: runs.changeRunState,
    cancelExecution: runs.cancelExecution,
  };
}

function RunList() {
  const { runs } = useBridge();
  const { id } = useWorkspace();
  const { navigate } = useNavigation();
  // An event counts only if it concerns an execution and its payload names this workspace.
  const view = useCursorQuery({
    key: [RUNS, "list"],
    async load(cursor) {
      // Active runs come with the first page only; later pages bring just what lies before the
      // cursor.
      if (cursor !== undefined) return runs.loadEarlier(id, cursor);
      const { runs: active, executions, nextCursor } = await runs.load(id);
      // Active runs stand ahead of the executions, and the cursor continues the executions alone.
      return { items: [...active, ...executions], nextCursor };
    },
    invalidateOn: [
      onScopeEvents(
        id,
        { type: "execution_collection", id },
        (event) => event.aggregateType === "execution" && payloadString(event, "workspaceId") === id,
        RELOAD_DELAY_MS,
      ),
    ],
  });
  return (
    <ProductRunsPage
      view={view}
      control={useRunControl()}
      onOpen={(attemptId) => void navigate(`/runs/${attemptId}`)}
    />
  );
}

function ExecutionDetail({ attemptId }: { readonly attemptId: string }) {
  const { runs } = useBridge();
  const { id, slug } = useWorkspace();
  const { route } = useRoute();
  const { navigate } = useNavigation();
  const loaded = useQuery({
    key: [RUNS, "detail", attemptId],
    load: () => runs.detail(id, attemptId),
    invalidateOn: [onScopeEvents(id, { type: "execution", id: attemptId }, undefined, RELOAD_DELAY_MS)],
  });
  // With its conversation, all that it says was deleted.
  const isGone = failureCode(loaded.error) === "EXECUTION_NOT_FOUND";
  // A query can still hold data from an earlier load when a reload fails. Dropping it keeps
  // deleted content off the screen, while the error stays for the page to show.
  const detail = isGone ? { ...loaded, data: undefined } : loaded;
  // While loading, after a failed first load or once the execution is gone, there is no execution
  // and the messages are an empty list.
  const { execution, messages = [] } = detail.data ?? {};
  useTabTitle(execution?.workerName);
  // The input appears only while the execution waits for one. Going back uses the return address
  // in the route, if there is one, and otherwise the list.
  return (
    <ProductExecutionDetailPage
      detail={detail}
      control={useRunControl()}
      pendingInput={
        execution &&
        isWaitingExecutionState(execution.state) && (
          <PendingInput messages={messages} workItemId={execution.workItemId ?? undefined} />
        )
      }
      downloadUrl={(file) => downloadContentUrl(id, file.id, file.fileName)}
      onOpenWorkItem={(workItemId) => void navigate(`/issues/${workItemId}`)}
      onBack={() => void navigate(optionalReturnHref(route, slug) ?? "/runs")}
    />
  );
}

export function DesktopRunsPage() {
  const attemptId = executionId(useRoute().route);
  // The key gives each attempt its own instance, so no state carries over from one execution to
  // the next.
  return attemptId === undefined ? <RunList /> : <ExecutionDetail key={attemptId} attemptId={attemptId} />;
}
