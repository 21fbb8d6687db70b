import { isSettledExecution } from "@corvane/client-sdk/groupChats/executions.ts";
import type { MessageProgress } from "@corvane/client-sdk/groupChats/records.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import { useCallback, useMemo, useState, useSyncExternalStore } from "react";
import type { MessageExecutionView } from "../../../../src/shared/groupChats/executions.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ResourceScope } from "../../preview/resourceScope.tsx";
import type { ResourceActions } from "../../preview/types.ts";
import { WorkingNotice } from "../../transcript/notices.tsx";
import { Segment } from "../../transcript/Segment.tsx";
import { openQuestion } from "../../workbench/conversation/openQuestion.ts";
import { PermissionRequestCard } from "../../workbench/conversation/PermissionCard.tsx";
import { QuestionCard } from "../../workbench/conversation/QuestionCard.tsx";
import { CHATS, useRoomsScreen } from "../rooms/screen.ts";
import { useChatScope } from "../types.ts";
import type { RoomRuns, RunCommand } from "./roomRuns.ts";

interface MessageRunProps {
  readonly runs: RoomRuns;
  readonly messageId: string;
}

/** Below a message: the work that it has started. */
export function MessageRun({ runs, messageId }: MessageRunProps) {
  const view = useSyncExternalStore(
    runs.subscribe,
    useCallback(() => runs.find(messageId), [runs, messageId]),
  );
  return view && <Run runs={runs} view={view} />;
}

/** The message itself stands above, with what it was told about the chat. */
const stepsOf = ({ history, observerExecution }: MessageExecutionView): readonly StructuredHistoryEntry[] =>
  (history ?? observerExecution?.entries ?? []).filter(({ kind }) => kind !== "user-message");

/** The files of the run lie in a folder that only the host knows. */
function useRunResources(runs: RoomRuns, view: MessageExecutionView) {
  const { workError, viewer } = useRoomsScreen();
  const { sourceMessageId, actorId, session } = view;
  const isOwn = actorId === viewer.id;
  const path = session?.directory;
  return useMemo(() => {
    const run = (action: "open" | "save") => (_directory: unknown, file: string) =>
      runs.command(sourceMessageId, { action, path: file });
    const actions: ResourceActions = isOwn
      ? { openResource: run("open"), saveResource: run("save"), errorMessage: workError }
      : {};
    const directory =
      isOwn && path !== undefined
        ? { path, authorizationId: sourceMessageId, binding: "conversation" as const }
        : undefined;
    return { actions, directory };
  }, [runs, sourceMessageId, isOwn, path, workError]);
}

function Steps({ runs, view }: { readonly runs: RoomRuns; readonly view: MessageExecutionView }) {
  const t = useTranslate();
  const { workError } = useRoomsScreen();
  const isSettled = isSettledExecution(view.state);
  const shown = useQuery({
    key: [CHATS, "run", view.sourceMessageId, view.revision],
    enabled: isSettled,
    load: () => runs.show(view.sourceMessageId),
  });
  const whole = isSettled ? shown.data : view;
  const entries = useMemo(() => (whole ? stepsOf(whole) : []), [whole]);
  const resources = useRunResources(runs, whole ?? view);
  if (isSettled && shown.error !== undefined && !shown.data)
    return <p className="text-sm text-muted">{workError(shown.error)}</p>;
  if (!whole) return <Spinner className="my-1 text-muted" />;
  if (entries.length === 0) return <p className="text-sm text-muted">{t("common.noResults")}</p>;
  return (
    <ResourceScope {...resources}>
      <div className="border-l-2 border-line pl-3">
        <Segment
          entries={entries}
          live={!isSettled}
          files={NO_FILES}
          linked={null}
          focusedSequence={undefined}
        />
      </div>
    </ResourceScope>
  );
}

const NO_FILES: readonly never[] = [];

function Run({ runs, view }: { readonly runs: RoomRuns; readonly view: MessageExecutionView }) {
  const t = useTranslate();
  const { viewer, workError } = useRoomsScreen();
  const [isOpen, setOpen] = useState(false);
  const { sourceMessageId, state, session, permissions = [], deliveryError, recoverable } = view;
  const isOwn = view.actorId === viewer.id;
  const isSettled = isSettledExecution(state);
  const command = useMutation((next: RunCommand) => runs.command(sourceMessageId, next), {
    errors: workError,
  });
  const act = (next: RunCommand) =>
    runs
      .command(sourceMessageId, next)
      .catch((failure: unknown) => void productToast.error(workError(failure)));
  const [request] = permissions;
  const steps = stepsOf(view);
  const question =
    isOwn && !isSettled && session?.state === "waiting_input"
      ? openQuestion({ entries: steps, hasMoreAfter: false })
      : undefined;
  const [resolving, setResolving] = useState<string>();
  const since = view.history?.[0]?.at ?? steps[0]?.at;
  const isWaiting = state === "waiting_input" || question !== undefined;

  return (
    <div data-slot="message-run" data-state={state} className="mt-1 flex max-w-180 flex-col gap-1.5">
      <div className="flex min-h-7 flex-wrap items-center gap-x-2 text-sm text-muted">
        {isSettled ? (
          (state === "failed" || state === "cancelled") && (
            <span className={cn(state === "failed" && "text-danger-ink")}>
              {t(`groupChat.execution.${state}`)}
            </span>
          )
        ) : isWaiting || request ? (
          t(`groupChat.execution.${isOwn ? "asking" : "waiting"}`)
        ) : since === undefined ? (
          <span className="flex items-center gap-2">
            <Spinner />
            {t("groupChat.processing")}
          </span>
        ) : (
          <WorkingNotice segment={steps} since={since} />
        )}
        {(isSettled || steps.length > 0) && (
          <button
            type="button"
            aria-expanded={isOpen}
            className="flex h-7 items-center gap-0.5 rounded-md hover:text-ink"
            onClick={() => setOpen(!isOpen)}
          >
            {t(`groupChat.execution.${isOpen ? "hideSteps" : "showSteps"}`)}
            <ChevronRight
              aria-hidden="true"
              className={cn("size-3.5 transition-transform", isOpen && "rotate-90")}
            />
          </button>
        )}
        {isOwn && !isSettled && (
          <Button size="compact" tone="ghost" onClick={() => command.mutate({ action: "stop" })}>
            {t("groupChat.execution.stop")}
          </Button>
        )}
        {recoverable && (
          <Button
            size="compact"
            busy={command.isPending}
            onClick={() => command.mutate({ action: "recover" })}
          >
            {t("common.retry")}
          </Button>
        )}
      </div>
      {isOpen && <Steps runs={runs} view={view} />}
      {deliveryError !== undefined && session && isSettledExecution(session.state) && (
        <Alert tone="info">{t("groupChat.execution.delivering")}</Alert>
      )}
      {request && (
        <PermissionRequestCard
          key={request.requestId}
          request={request}
          waiting={permissions.length - 1}
          resolving={resolving}
          onDecide={(option) => {
            setResolving(option.id);
            const { requestId } = request;
            void act({ action: "permission", requestId, optionId: option.id }).finally(() =>
              setResolving(undefined),
            );
          }}
        />
      )}
      {question && (
        <QuestionCard
          key={question.sequence}
          entry={question}
          onAnswer={(text) => act({ action: "answer", text })}
        />
      )}
    </div>
  );
}

/** Below the message that has set several agents a goal: the control plane runs them. */
export function MessageProgressLine({
  state,
  attemptId,
  isOwn,
}: Pick<MessageProgress, "state" | "attemptId"> & { readonly isOwn: boolean }) {
  const t = useTranslate();
  const { openRun } = useChatScope();
  if (state === "COMPLETED") return undefined;
  const isRunning = state === "STREAMING";
  return (
    <p
      className={cn(
        "mt-1 flex items-center gap-2 text-sm text-muted",
        state === "FAILED" && "text-danger-ink",
      )}
    >
      {isRunning && <Spinner />}
      {t(
        isRunning
          ? "groupChat.processing"
          : `groupChat.execution.${state === "FAILED" ? "failed" : "cancelled"}`,
      )}
      {/* Others may not read it. */}
      {isOwn && attemptId && (
        <Button tone="ghost" size="compact" onClick={() => openRun(attemptId)}>
          {t("groupChat.execution.details")}
        </Button>
      )}
    </p>
  );
}
