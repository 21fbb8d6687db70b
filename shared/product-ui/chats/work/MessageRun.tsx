/*
 * Draws the work that a chat message has started, in two separate forms. MessageRun looks up the
 * message's run in RoomRuns and hands it to Run, which shows its state, its controls and whatever
 * it asks of its owner. Steps is mounted only while unfolded and reads a settled run in full
 * through useEndedRun; Run uses the same query for runs that broke off, to learn whether there is
 * anything to unfold. Commands go back through runs.command under the source message's id, and
 * changes arrive by the subscription. MessageProgressLine stands apart and gets its state from
 * props.
 */
import type { ActionReaders } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import {
  executionStateLabel,
  isWaitingExecutionState,
  STANDSTILL_KEYS,
} from "@corvane/client-sdk/executions/status.ts";
import { isSettledExecution } from "@corvane/client-sdk/groupChats/executions.ts";
import type { MessageProgress } from "@corvane/client-sdk/groupChats/records.ts";
import { saidBeforeQuestion } from "@corvane/client-sdk/workbench/clarifications.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import { useCallback, useMemo, useState, useSyncExternalStore } from "react";
import type { MessageExecutionView } from "../../../../src/shared/groupChats/executions.ts";
import type { WorkbenchResourcePreview } from "../../../../src/shared/workbench/files.ts";
import { MemoryOfferCard } from "../../agents/memory/MemoryOfferCard.tsx";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { Dialog, DialogContent, DialogTitle } from "../../components/overlays/Dialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery, type Query } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ResourceScope } from "../../preview/resourceScope.tsx";
import type { PreviewTarget, ResourceActions } from "../../preview/types.ts";
import { lazyScreen } from "../../start/lazyScreen.tsx";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { WorkingNotice } from "../../transcript/notices.tsx";
import { Segment } from "../../transcript/Segment.tsx";
import { openQuestion } from "../../workbench/conversation/openQuestion.ts";
import { PermissionRequestCard } from "../../workbench/conversation/PermissionCard.tsx";
import { QuestionCard } from "../../workbench/conversation/QuestionCard.tsx";
import { chatErrors } from "../errors.ts";
import { CHATS, useRoomsScreen } from "../rooms/screen.ts";
import { useChatScope } from "../types.ts";
import { stepsOf, type RoomRuns, type RunCommand } from "./roomRuns.ts";

const PreviewPane = lazyScreen(
  async () => (await import("../../preview/PreviewPane.tsx")).PreviewPane,
  <LoadingState />,
);

interface MessageRunProps {
  readonly runs: RoomRuns;
  readonly messageId: string;
  readonly readers: ActionReaders;
}

/** Below a message: the work that it has started. */
export function MessageRun({ runs, messageId, readers }: MessageRunProps) {
  // React compares the results of find by identity, so find has to return the same object until
  // the run changes; a fresh one each time would render without end. The callback is kept for the
  // same runs and message.
  const view = useSyncExternalStore(
    runs.subscribe,
    useCallback(() => runs.find(messageId), [runs, messageId]),
  );
  // What answers an agent's question goes on below the message that has led to that.
  return view && view.state !== "continued" && <Run runs={runs} view={view} readers={readers} />;
}

/** The files of the run lie in a folder that only the host knows. */
function useRunResources(runs: RoomRuns, view: MessageExecutionView) {
  const { workError, viewer, toPreview } = useRoomsScreen();
  const { sourceMessageId, actorId, session } = view;
  const isOwn = actorId === viewer.id;
  const path = session?.directory;
  // Kept in one memo because the result is spread into both ResourceScope and PreviewPane; their
  // props change only when the run's owner, folder or source does.
  return useMemo(() => {
    // The directory argument is ignored: the command carries just the message id, the action and
    // the file.
    const run = (action: "open" | "save") => (_directory: unknown, file: string) =>
      runs.command(sourceMessageId, { action, path: file });
    // For someone else's run the actions stay empty and the directory undefined, so nothing below
    // can send a file command through them.
    const actions: ResourceActions = isOwn
      ? {
          openResource: run("open"),
          saveResource: run("save"),
          // A missing preview and a null one both end as null, so toPreview is called only with a
          // real one.
          async previewResource(_directory, file) {
            const result = await runs.command(sourceMessageId, { action: "preview", path: file });
            const { preview } = result as { readonly preview?: WorkbenchResourcePreview | null };
            return preview ? toPreview(preview) : null;
          },
          errorMessage: workError,
        }
      : {};
    // Needs an own run and a known path; before the session has a directory there is none to
    // offer. The source message's id serves as the authorization.
    const directory =
      isOwn && path !== undefined
        ? { path, authorizationId: sourceMessageId, binding: "conversation" as const }
        : undefined;
    return { actions, directory };
  }, [runs, sourceMessageId, isOwn, path, workError, toPreview]);
}

/** A finished run with what lists leave out. */
const useEndedRun = (
  runs: RoomRuns,
  { sourceMessageId, revision }: MessageExecutionView,
  enabled: boolean,
): Query<MessageExecutionView | undefined> =>
  useQuery({
    key: [CHATS, "run", sourceMessageId, revision],
    enabled,
    staleMs: Infinity,
    // The revision is part of the key, so a changed run is read anew, while the infinite staleMs
    // lets one revision be reused for as long as it is cached.
    load: () => runs.show(sourceMessageId),
  });

function Steps({ runs, view }: { readonly runs: RoomRuns; readonly view: MessageExecutionView }) {
  const t = useTranslate();
  const { workError } = useRoomsScreen();
  const isSettled = isSettledExecution(view.state);
  const shown = useEndedRun(runs, view, isSettled);
  // A run still at work is drawn from the live view. A settled one stays undefined until its full
  // form has been read, because the view from the list may lack steps.
  const whole = isSettled ? shown.data : view;
  const entries = useMemo(() => (whole ? stepsOf(whole) : []), [whole]);
  // Falls back to the view while the full run is loading, since hooks have to run before the
  // returns below.
  const resources = useRunResources(runs, whole ?? view);
  const [previewed, setPreviewed] = useState<PreviewTarget>();
  // An error takes the place of the steps only when there is nothing to show; with data at hand
  // the steps stay.
  if (isSettled && shown.error !== undefined && !shown.data)
    return <p className="text-sm text-muted">{workError(shown.error)}</p>;
  // The failed read has returned above, so a missing run here is one still being loaded.
  if (!whole) return <Spinner className="my-1 text-muted" />;
  if (entries.length === 0) return <p className="text-sm text-muted">{t("common.noResults")}</p>;
  return (
    <ResourceScope {...resources} onPreview={setPreviewed}>
      <div className="border-l-2 border-line pl-3">
        <Segment
          entries={entries}
          live={!isSettled}
          files={NO_FILES}
          linked={null}
          focusedSequence={undefined}
        />
      </div>
      {previewed && (
        <Dialog open onOpenChange={() => setPreviewed(undefined)}>
          {/* The pane has a button of its own to close it. */}
          <DialogContent
            size="full"
            aria-describedby={undefined}
            className="overflow-hidden [&>button]:hidden"
          >
            <DialogTitle className="sr-only">
              {"url" in previewed ? previewed.url : previewed.path}
            </DialogTitle>
            <PreviewPane target={previewed} {...resources} onClose={() => setPreviewed(undefined)} />
          </DialogContent>
        </Dialog>
      )}
    </ResourceScope>
  );
}

/**
 * One array for all renders, so Segment doesn't get a new files prop each time. It may stand below
 * Steps because it is read only when Steps renders, after the module has been evaluated.
 */
const NO_FILES: readonly never[] = [];

interface RunProps extends Pick<MessageRunProps, "runs" | "readers"> {
  readonly view: MessageExecutionView;
}

function Run({ runs, view, readers }: RunProps) {
  const t = useTranslate();
  const { viewer, workError, draftPrefix } = useRoomsScreen();
  const [isOpen, setOpen] = useState(false);
  const { sourceMessageId, state, session, permissions = [], deliveryError, recoverable } = view;
  const isOwn = view.actorId === viewer.id;
  const isSettled = isSettledExecution(state);
  // One that could not begin has no steps.
  const hasBrokenOff = state === "failed" || state === "cancelled";
  // Read even while folded, but only for failed or cancelled runs. Steps asks under the same key
  // and can use this result when it is opened.
  const { data: brokenOff, isPending } = useEndedRun(runs, view, hasBrokenOff);
  const command = useMutation((next: RunCommand) => runs.command(sourceMessageId, next), {
    errors: workError,
  });
  // For the cards, which need to know the outcome: a failure shows a toast and resolves to false
  // instead of rejecting. The stop and retry buttons use the mutation above, which also tells
  // whether it is pending.
  const act = (next: RunCommand) =>
    runs.command(sourceMessageId, next).then(
      () => true,
      (failure: unknown) => {
        productToast.error(workError(failure));
        return false;
      },
    );
  // Requests are answered one at a time. With three open, the first gets the card and waiting is
  // 2.
  const [request] = permissions;
  const steps = stepsOf(view);
  // For a broken off run the button waits for the read and then depends on its steps. If that read
  // failed the button still appears, and unfolding shows the error. Any other settled run has the
  // button without a check, and one at work gets it with its first step.
  const hasSteps = hasBrokenOff
    ? !isPending && (!brokenOff || stepsOf(brokenOff).length > 0)
    : isSettled || steps.length > 0;
  // Only the owner gets a question to answer, and only while the session itself waits for input.
  // For everyone else this stays undefined.
  const question =
    isOwn && !isSettled && session?.state === "waiting_input"
      ? openQuestion({ entries: steps, hasMoreAfter: false })
      : undefined;
  // What was said before the question comes from the same steps that unfolding draws, so it is
  // shown only while they are folded.
  const leadUp = question && !isOpen && saidBeforeQuestion(steps);
  const [resolving, setResolving] = useState<string>();
  // The first history entry gives the start, otherwise the first step. With neither, the line
  // shows a spinner instead of a running time.
  const since = view.history?.[0]?.at ?? steps[0]?.at;
  const isWaiting = state === "waiting_input" || question !== undefined;
  // The only run at work is stopped beside the send button.
  const steered = useSyncExternalStore(runs.subscribe, runs.steered);
  // The stop button is left out here only when the steered run is this one and asks nothing. While
  // it asks, the button stays below the message.
  const isStoppedBelow = steered?.sourceMessageId === sourceMessageId && !steered.asks;

  // The order of the cases in the state line decides what is said when several hold. Settled comes
  // first, and a completed run then has no label at all; waiting and permission requests come
  // before away and queued, so a queued run with an open request reads as asking. Being away is
  // told only to others, never to the owner.
  return (
    <div data-slot="message-run" data-state={state} className="mt-1 flex max-w-180 flex-col gap-1.5">
      <div className="flex min-h-7 flex-wrap items-center gap-x-2 text-sm text-muted">
        {isSettled ? (
          hasBrokenOff && (
            <span className={cn(state === "failed" && "text-danger-ink")}>
              {t(`groupChat.execution.${state}`)}
              {isOwn && brokenOff?.failure !== undefined && ` · ${workError(brokenOff.failure)}`}
            </span>
          )
        ) : isWaiting || request ? (
          // Only that computer knows what is asked.
          t(`groupChat.execution.${!isOwn ? "waiting" : session ? "asking" : "askingElsewhere"}`)
        ) : view.isAway && !isOwn ? (
          <span title={t("work.execution.computerAway")}>{t("work.execution.state.computerAway")}</span>
        ) : view.isQueued ? (
          t("groupChat.execution.queued")
        ) : since === undefined ? (
          <span className="flex items-center gap-2">
            <Spinner />
            {t("groupChat.processing")}
          </span>
        ) : (
          <WorkingNotice segment={steps} since={since} folded={!isOpen} />
        )}
        {hasSteps && (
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
        {isOwn && !isSettled && !isStoppedBelow && (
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
          readers={readers}
          resolving={resolving}
          onDecide={(option) => {
            // Set before the command is sent, so the card knows which option is being decided.
            // Since act doesn't reject, finally clears it after a refusal too, and the request can
            // be answered again.
            setResolving(option.id);
            const { requestId } = request;
            void act({ action: "permission", requestId, optionId: option.id }).finally(() =>
              setResolving(undefined),
            );
          }}
        />
      )}
      {view.memoryOffers?.map((offer) => (
        <MemoryOfferCard
          key={offer.sourceSequence}
          offer={offer}
          onAnswer={(statements) =>
            runs.command(sourceMessageId, {
              action: "answerMemoryOffer",
              sourceSequence: offer.sourceSequence,
              statements,
            })
          }
        />
      ))}
      {leadUp && <AgentMarkdown text={leadUp} readOnly />}
      {question && (
        <QuestionCard
          key={question.sequence}
          entry={question}
          draftKey={`answer:${draftPrefix}:${sourceMessageId}:${question.sequence}`}
          onAnswer={(answer) => act({ action: "answer", ...answer })}
        />
      )}
    </div>
  );
}

/** Below the message that has set several agents a goal: the control plane runs them. */
export function MessageProgressLine({
  state,
  executionState,
  attemptId,
  isOwn,
  onStop,
  onContinue,
}: Pick<MessageProgress, "state" | "executionState" | "attemptId"> & {
  readonly isOwn: boolean;
  /** For whoever may. */
  readonly onStop: (() => Promise<unknown>) | undefined;
  /**
   * Shown only to the owner, and only when the run ended at its limit; passing the handler alone
   * isn't enough.
   */
  readonly onContinue: (() => void) | undefined;
}) {
  const t = useTranslate();
  // Without onStop the mutation would do nothing, but then its button isn't drawn either.
  const stop = useMutation(async () => onStop?.(), { errors: chatErrors });
  // Throws outside a ChatScopeProvider, even for a completed message, because the hook runs before
  // the return below.
  const { openRun } = useChatScope();
  if (state === "COMPLETED") return undefined;
  const isRunning = state === "STREAMING";
  // A special case of FAILED: it keeps the danger colour but gets its own words and may be
  // continued.
  const isLimitReached = state === "FAILED" && executionState === "BUDGET_EXHAUSTED";
  // Used only while the state is STREAMING. A standstill or waiting state then replaces the
  // general processing text, and any other execution state leaves that text in place.
  const waitsFor =
    executionState !== undefined &&
    (STANDSTILL_KEYS.has(executionState) || isWaitingExecutionState(executionState))
      ? executionStateLabel(executionState, t)
      : undefined;
  // Whatever is neither completed, streaming nor failed reads as cancelled. While streaming the
  // value is computed too, but not shown.
  const end = isLimitReached ? "limitReached" : state === "FAILED" ? "failed" : "cancelled";
  return (
    <p
      className={cn(
        "mt-1 flex items-center gap-2 text-sm text-muted",
        state === "FAILED" && "text-danger-ink",
      )}
    >
      {isRunning && <Spinner />}
      {isRunning ? (waitsFor ?? t("groupChat.processing")) : t(`groupChat.execution.${end}`)}
      {/* Others may not read it. */}
      {isOwn && attemptId && (
        <Button tone="ghost" size="compact" onClick={() => openRun(attemptId)}>
          {t("groupChat.execution.details")}
        </Button>
      )}
      {isRunning && onStop && (
        <Button tone="ghost" size="compact" busy={stop.isPending} onClick={() => stop.mutate()}>
          {t("groupChat.execution.stop")}
        </Button>
      )}
      {isOwn && isLimitReached && onContinue && (
        <Button size="compact" onClick={onContinue}>
          {t("groupChat.execution.continue")}
        </Button>
      )}
    </p>
  );
}
