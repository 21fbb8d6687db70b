/*
 * Shows the conversation with the assistant beside the editor: its turns, the open proposal, what
 * stands in the way, and the field to write in. The panel reads the turns from the conversation's
 * store and the graph from the session's, and hands both to each turn. Actions go the other way,
 * as calls on the conversation, whose store then renders the panel anew. The store holds one draft
 * and one proposal for the whole conversation, so a turn has to know whether it is the last before
 * it offers the proposal.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { AssistantWorkspace } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import {
  refreshAppliedBindingBlocks,
  type AssistantTurn,
} from "@corvane/client-sdk/orchestrations/assistant/replies.ts";
import { codeText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationResources } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { settingsTabRoute } from "@corvane/client-sdk/productSettings/tabs.ts";
import { markdownToPlainText } from "@corvane/client-sdk/text/markdownText.ts";
import { isMessageKey } from "@corvane/localization/translator.ts";
import SquarePen from "lucide-react/icons/square-pen";
import X from "lucide-react/icons/x";
import { useEffect, useMemo, useRef } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { useSaidEntries } from "../../components/feedback/useSaidEntries.ts";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useStore } from "../../data/store.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { PanelHeader } from "../editor/panel/SidePanel.tsx";
import type { GraphSession } from "../editor/session/session.ts";
import { ASSISTANT_WORKSPACE, AssistantHistory } from "./AssistantHistory.tsx";
import { AssistantReplyArticle, ReplyBlocks } from "./AssistantReplyArticle.tsx";
import { Composer } from "./Composer.tsx";
import type { AssistantConversation } from "./conversation.ts";
import { Proposal } from "./Proposal.tsx";
import { Questions } from "./Questions.tsx";
import { Scenarios } from "./Scenarios.tsx";
import type { BuildAssistant } from "./useBuildAssistant.ts";
import { useOncePer } from "../../data/useOncePer.ts";

/** What keeps the assistant from working at all, with the way out of it. */
function Obstacle({ workspace }: { readonly workspace: AssistantWorkspace }) {
  const t = useTranslate();
  const { role, navigate, openModelSettings } = useOrchestrationsScreen();
  const { isEnabled, hasModel } = workspace;
  // Nothing is shown when the assistant can work. If it is both disabled and without a model,
  // being disabled is told first, since a model alone would not help.
  if (isEnabled && hasModel) return undefined;
  // Those who can manage the workspace get a button to the settings that solve it: the model
  // settings if the assistant is enabled, otherwise the orchestration settings. Others are told to
  // ask an administrator.
  const canManage = canManageWorkspace(role);
  return (
    <Alert tone="warning" className="mx-4 mt-3">
      <p>{t(isEnabled ? "orchestration.assistant.noModel" : "orchestration.assistant.disabled")}</p>
      {canManage ? (
        <Button
          size="compact"
          className="mt-2"
          onClick={() =>
            isEnabled ? openModelSettings() : navigate(settingsTabRoute("orchestration-settings"))
          }
        >
          {t("orchestration.assistant.openSettings")}
        </Button>
      ) : (
        <p>{t("orchestration.assistant.askAdministrator")}</p>
      )}
    </Alert>
  );
}

function Failure({ code, onRetry }: { readonly code: string; readonly onRetry: () => void }) {
  const t = useTranslate();
  const locale = useLocale();
  // A code with a message of its own in this locale shows that one. Any other goes through
  // codeText, which is also given the general text for a failed build.
  const key = `orchestration.build.failure.${code}`;
  return (
    <Alert
      action={
        <Button size="compact" onClick={onRetry}>
          {t("common.retry")}
        </Button>
      }
    >
      {isMessageKey(key, locale) ? t(key) : codeText(code, t, {}, t("orchestration.build.failed"))}
    </Alert>
  );
}

interface TurnProps {
  readonly turn: AssistantTurn;
  /**
   * The proposal, its staleness and the questions still to be answered belong to the last turn;
   * earlier ones show just what came of them.
   */
  readonly isLast: boolean;
  readonly assistant: BuildAssistant;
  readonly definition: OrchestrationDefinition;
  readonly resources: Partial<OrchestrationResources> | undefined;
  /**
   * Called when the user wants to change the proposal; the panel answers by focusing the field
   * below.
   */
  readonly onChange: () => void;
}

function Turn({ turn, isLast, assistant, definition, resources, onChange }: TurnProps) {
  const t = useTranslate();
  // showNode serves drafts and proposals, whose nodes may be in the preview alone; setUpNode
  // serves the blocks of a finished reply and the button for the next open place.
  const { conversation, preview, showNode, setUpNode } = assistant;
  const { status, prompt, questions, clarificationAnswers, sourceNames = [] } = turn;
  // These three are the same for each turn, as the store has one of each. The draft is shown under
  // a generating turn, and the other two matter where isOpenProposal holds.
  const draft = useStore(conversation.store, (state) => state.draft);
  const proposal = useStore(conversation.store, (state) => state.proposal);
  const isApplying = useStore(conversation.store, (state) => state.isApplying);
  // Asked anew when the user's graph or the proposal changes, so an edit made while the proposal
  // is open can mark it stale. Earlier turns skip the question.
  const isStale = useMemo(
    () => isLast && proposal !== undefined && conversation.isStaleFor(definition),
    [isLast, proposal, conversation, definition],
  );
  // As the graph is now, so that what has been set up since is ticked off.
  const [reply] = useMemo(
    () => (isLast ? refreshAppliedBindingBlocks([turn], definition, t) : [turn]).map((each) => each.reply),
    [isLast, turn, definition, t],
  );
  // The first place still to be filled that names a node. It is looked for in the refreshed reply,
  // so after one node is set up the button below leads on to the next.
  const open = reply?.blocks.find(({ kind, nodeId }) => kind === "PENDING" && nodeId !== undefined);
  // The status is checked as well as the proposal, because a turn that is applied or discarded
  // must no longer offer its buttons.
  const isOpenProposal = isLast && proposal !== undefined && (status === "ready" || status === "planned");
  // Questions can be answered once: as soon as the turn has an answer, the form gives way to the
  // list of answers.
  const isAsking = isLast && status === "clarifying" && clarificationAnswers.length === 0;
  // Pairs each question with what was answered, in the order of the questions. Written text wins
  // over a chosen option: an answer with no text and optionId "b" shows the text of option "b". A
  // question with neither is left out of the list.
  const answers = questions.flatMap(({ id, text, options }) => {
    const answer = clarificationAnswers.find(({ questionId }) => questionId === id);
    const told = answer?.text || options.find((option) => option.id === answer?.optionId)?.text;
    return told ? [{ id, text, told }] : [];
  });
  // While a turn is generating, the draft stands faded where the reply will be. A failed turn
  // shows the failure with a way to retry instead of its reply, and in the other states the reply
  // comes with whatever the status still allows.
  return (
    <li className="space-y-3">
      {(prompt || sourceNames.length > 0) && (
        <div className="ml-8 w-fit max-w-full justify-self-end rounded-lg bg-fill px-3 py-2 wrap-anywhere whitespace-pre-wrap">
          {prompt}
          {sourceNames.map((name) => (
            <span key={name} className="block truncate text-sm text-muted">
              {name}
            </span>
          ))}
        </div>
      )}
      {status === "generating" && (
        <div>
          <p role="status" className="flex items-center gap-2 text-muted">
            <Spinner />
            {t(
              draft?.blocks.length ? "orchestration.assistant.checking" : "orchestration.assistant.thinking",
            )}
          </p>
          {draft && draft.blocks.length > 0 && (
            <div className="mt-3 opacity-70">
              <AssistantReplyArticle phase={draft.phase} state={draft.state}>
                <ReplyBlocks reply={draft} withSteps onShow={showNode} />
              </AssistantReplyArticle>
            </div>
          )}
        </div>
      )}
      {reply && status !== "generating" && status !== "failed" && (
        <AssistantReplyArticle phase={reply.phase} state={reply.state}>
          <ReplyBlocks reply={reply} withSteps={status === "planned" || !turn.buildTask} onShow={setUpNode} />
          {isAsking && (
            <Questions
              id={turn.id}
              questions={questions}
              onAnswer={(given) => conversation.ask({ prompt: "", answers: given })}
            />
          )}
          {answers.length > 0 && (
            <dl className="space-y-2">
              {answers.map(({ id, text, told }) => (
                <div key={id}>
                  <dt className="text-muted">{text}</dt>
                  <dd className="font-medium">{told}</dd>
                </div>
              ))}
            </dl>
          )}
          {isOpenProposal && (
            <Proposal
              response={proposal.response}
              resources={resources}
              formerNodes={definition.nodes}
              nodes={preview?.definition.nodes ?? definition.nodes}
              isStale={isStale}
              isApplying={isApplying}
              onShow={showNode}
              onBind={({ slotId }, value) => void conversation.bind(slotId, value)}
              onAccept={() => void conversation.accept()}
              onChange={onChange}
              onDiscard={() => conversation.discard()}
              onAdapt={() => conversation.adapt()}
            />
          )}
          {(status === "applied" || status === "discarded") && (
            <p className="text-sm text-muted">
              {t(status === "applied" ? "orchestration.build.applied" : "orchestration.build.discarded")}
            </p>
          )}
          {status === "applied" && open?.nodeId !== undefined && (
            <Button onClick={() => setUpNode(open.nodeId ?? "")}>{t("orchestration.build.setUpNext")}</Button>
          )}
        </AssistantReplyArticle>
      )}
      {status === "failed" && <Failure code={turn.failure ?? ""} onRetry={() => conversation.retry()} />}
    </li>
  );
}

/** Loads the conversation when it is first looked at. */
function useConversation(conversation: AssistantConversation) {
  // The void keeps the effect from returning what load gives, which React would take for a cleanup
  // function. Another conversation object is loaded anew.
  useEffect(() => void conversation.load(), [conversation]);
  return {
    turns: useStore(conversation.store, (state) => state.turns),
    isLoading: useStore(conversation.store, (state) => state.isLoading),
    error: useStore(conversation.store, (state) => state.error),
    storageError: useStore(conversation.store, (state) => state.storageError),
  };
}

interface AssistantPanelProps {
  readonly assistant: BuildAssistant;
  /**
   * The session of the user's own graph, not that of a previewed proposal, so that staleness and
   * applied places are judged by what the user really has.
   */
  readonly session: GraphSession;
  readonly resources: Partial<OrchestrationResources> | undefined;
}

export function AssistantPanel({ assistant, session, resources }: AssistantPanelProps) {
  const definition = useStore(session.store, (state) => state.definition);
  const t = useTranslate();
  const locale = useLocale();
  const confirm = useConfirm();
  const { api } = useOrchestrationsScreen();
  const { conversation, setOpen, selectedNodeIds } = assistant;
  const { turns, isLoading, error, storageError } = useConversation(conversation);
  const field = useRef<HTMLTextAreaElement>(null);
  const end = useRef<HTMLDivElement>(null);
  // Asked under the key that comes with AssistantHistory, which is also handed the data. The
  // answer tells whether the assistant is enabled and has a model.
  const workspace = useQuery({
    key: ASSISTANT_WORKSPACE,
    load: () => api.assistantWorkspace({ type: "HISTORY" }, locale),
  });
  // Gives each turn's reply to be said as plain text, with the questions after the blocks. A
  // generating turn has no text yet, and while loading there is no list at all, which tells a
  // conversation still to come from an empty one. The text is a function, so the Markdown is
  // converted only when it is called.
  useSaidEntries(isLoading ? undefined : turns, ({ id, status, reply, questions }) => ({
    id,
    // Whose answer failed hears the alert.
    text:
      reply && status !== "generating" && status !== "failed"
        ? () => [...reply.blocks, ...questions].map(({ text }) => markdownToPlainText(text).text).join("\n")
        : undefined,
  }));
  const last = turns.at(-1);
  // The key changes with a new last turn, with that turn's status and with the end of loading, and
  // each brings the end of the list into view. A growing draft leaves the key as it is, so someone
  // reading further up isn't pulled down by it.
  useOncePer(`${last?.id} ${last?.status} ${isLoading}`, () => end.current?.scrollIntoView({ block: "end" }));
  // Focus moves to the field without the browser scrolling to it, which would work against the
  // scrolling above.
  useOncePer(isLoading, () => field.current?.focus({ preventScroll: true }));
  // Until the workspace is known there is no obstacle, so the field isn't disabled during that
  // time.
  const hasObstacle = workspace.data !== undefined && !(workspace.data.isEnabled && workspace.data.hasModel);
  // With a proposal open, the field's placeholder invites changes to it. Otherwise the placeholder
  // asks for a description if the graph has no nodes, and for a question if it has some.
  const isChange = last?.status === "ready" || last?.status === "planned";
  const clear = async () => {
    const isConfirmed = await confirm({
      title: t("orchestration.assistant.confirmClear"),
      description: t("orchestration.assistant.confirmClearHint"),
      confirmLabel: t("orchestration.assistant.clear"),
    });
    // Clearing waits for the confirmation; if that is declined, the conversation stays as it is.
    if (isConfirmed) await conversation.clear();
  };
  // The skeleton stands in while loading only if there are no turns; turns already there stay
  // visible. The scenarios appear once loading has ended with an empty list, so they don't flash
  // up before a stored conversation.
  return (
    <aside
      aria-label={t("orchestration.assistant.title")}
      className="flex w-90 shrink-0 flex-col border-l border-line bg-surface max-[1100px]:w-80"
      onKeyDown={(event) => {
        // Something inside the panel that has used Escape for itself and prevented its default
        // keeps the panel open.
        if (event.key === "Escape" && !event.defaultPrevented) setOpen(false);
      }}
    >
      <PanelHeader
        title={t("orchestration.assistant.title")}
        actions={
          <>
            <AssistantHistory workspace={workspace.data} />
            {turns.length > 0 && (
              <IconButton
                size="compact"
                icon={SquarePen}
                label={t("orchestration.assistant.clear")}
                onClick={() => void clear()}
              />
            )}
            <IconButton size="compact" icon={X} label={t("common.close")} onClick={() => setOpen(false)} />
          </>
        }
      />
      {workspace.data && <Obstacle workspace={workspace.data} />}
      <div className="min-h-0 grow overflow-y-auto px-4 py-3">
        {isLoading && turns.length === 0 ? (
          <div role="status" aria-label={t("common.loading")} className="space-y-3">
            <Skeleton className="ml-auto h-9 w-2/3" />
            <Skeleton className="h-20" />
          </div>
        ) : turns.length === 0 ? (
          <div className="space-y-5">
            <div>
              <p className="font-medium">{t("orchestration.assistant.emptyTitle")}</p>
              <p className="mt-1 text-muted">{t("orchestration.assistant.emptyHint")}</p>
            </div>
            <Scenarios
              onChoose={(prompt) => {
                // A scenario is put into the field but not sent, so it can be adapted first.
                conversation.write({ text: prompt });
                field.current?.focus();
              }}
            />
          </div>
        ) : (
          <ol className="space-y-5">
            {turns.map((turn) => (
              <Turn
                key={turn.id}
                turn={turn}
                isLast={turn === last}
                assistant={assistant}
                definition={definition}
                resources={resources}
                onChange={() => field.current?.focus()}
              />
            ))}
          </ol>
        )}
        {error && (
          <Alert tone="warning" className="mt-3">
            {error}
          </Alert>
        )}
        {storageError && (
          <Alert
            tone="warning"
            className="mt-3"
            action={
              <Button size="compact" onClick={() => conversation.reload()}>
                {t("orchestration.assistant.reload")}
              </Button>
            }
          >
            {storageError}
          </Alert>
        )}
        <div ref={end} />
      </div>
      <Composer
        orchestrationId={definition.id}
        conversation={conversation}
        isBusy={last?.status === "generating"}
        isDisabled={hasObstacle}
        field={field}
        placeholder={t(
          isChange
            ? "orchestration.assistant.changePlaceholder"
            : definition.nodes.length === 0
              ? "orchestration.assistant.describePlaceholder"
              : "orchestration.assistant.askPlaceholder",
        )}
        selectedNodeIds={selectedNodeIds}
      />
    </aside>
  );
}
