/*
 * Takes a member's decision on a to-do from the chosen action to its result. Choosing an action
 * either sends an operation at once or opens a step that asks for what is missing; proceeding adds
 * the answer and sends it, or opens the next step. The answer to a sent operation may itself open
 * another step, so the two can alternate several times. The form version is pinned when the form
 * is first read and goes along with the edits, until a finished or refused attempt has the to-do
 * read again. The error tables here word the failures of sending and of mere reading.
 */
import { readSubmitTargets } from "@corvane/client-sdk/externalTodos/actionOptions.ts";
import { TODO_PENDING, type ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import {
  UNKNOWN_OUTCOME,
  type ExternalTodoWorkflowDetail,
  type ExternalTodoWorkflowOperation,
  type WorkflowActionOption,
  type WorkflowTarget,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import type { MessageKey } from "@corvane/localization";
import { useState } from "react";
import { errorMessage, type ErrorTable, type ErrorTexts } from "../../data/errorMessage.ts";
import { useInvalidate } from "../../data/invalidation.ts";
import { useDraftMutation } from "../../data/useDraftMutation.ts";
import { EXTERNAL_TODOS_KEY, type ExternalTodoSource } from "../source.ts";
import { MAX_OPINION_LENGTH } from "./SignatureOpinion.tsx";

export const todoErrors: ErrorTable = {
  OSTREL_KELT_AUTH_REQUIRED: "externalTodos.error.signIn",
  OSTREL_KELT_AUTH_EXPIRED: "externalTodos.error.signIn",
  OSTREL_KELT_WORKFLOW_AUTH_REQUIRED: "externalTodos.error.signIn",
  OSTREL_KELT_PLATFORM_UNREACHABLE: "externalTodos.error.unreachable",
  OSTREL_KELT_NODE_VALIDATION_BLOCKED: "externalTodos.error.blocked",
  OSTREL_KELT_OPERATION_REJECTED: "externalTodos.error.refused",
  OSTREL_KELT_FORM_CHANGED: "externalTodos.error.formChanged",
  OSTREL_KELT_TODO_NOT_ACTIONABLE: "externalTodos.error.notActionable",
  OSTREL_KELT_TODO_NOT_PENDING: "externalTodos.error.notActionable",
  OSTREL_KELT_TODO_SYNC_FAILED: "externalTodos.error.notSynchronised",
  fallback: "externalTodos.error.failed",
};

/** For what is only read, so that nobody wonders whether something was sent. */
export const readingErrors =
  (system: string, fallback: MessageKey): ErrorTexts =>
  (failure, translate) =>
    failureCode(failure) === "OSTREL_KELT_PLATFORM_UNREACHABLE"
      ? translate("externalTodos.unreachable", { system })
      : errorMessage(failure, { fallback }, translate);

/** What the chosen action still has to know. */
export type DecisionStep =
  | { readonly kind: "reject" | "recipients"; readonly option: WorkflowActionOption }
  | {
      readonly kind: "question";
      readonly option: WorkflowActionOption;
      readonly text: string;
      /**
       * The complete operation to send on a yes, with the id of the confirmation already in it.
       */
      readonly confirmed: ExternalTodoWorkflowOperation;
    }
  | {
      readonly kind: "target";
      readonly option: WorkflowActionOption;
      readonly targets: readonly WorkflowTarget[];
      /**
       * What was sent before the targets were known; it is sent again with the choice added.
       */
      readonly operation: ExternalTodoWorkflowOperation;
    };

export type DecisionOutcome =
  | { readonly kind: "done"; readonly option: WorkflowActionOption }
  /** Somebody, or the member elsewhere, was quicker. */
  | { readonly kind: "handled" }
  /** It may have reached the platform. Only reading the to-do again settles that. */
  | { readonly kind: "unknown" };

interface DecisionOptions {
  readonly draftKey: string;
  readonly todo: ExternalTodo;
  readonly detail: ExternalTodoWorkflowDetail | undefined;
  /** What is shown may be from earlier. */
  readonly isLoading: boolean;
  readonly source: ExternalTodoSource;
  readonly opinion: string;
  readonly edits: Readonly<Record<string, string>>;
  /** The platform has acted. */
  readonly onSent: (isOver: boolean) => void;
  readonly onFormChanged: () => void;
}

type Attempt = {
  readonly option: WorkflowActionOption;
  readonly operation: ExternalTodoWorkflowOperation;
};

/** One decision on a to-do: what it asks first, that it is sent once, and what has come of it. */
export function useDecision({
  draftKey,
  todo,
  detail,
  isLoading,
  source,
  opinion,
  edits,
  onSent,
  onFormChanged,
}: DecisionOptions) {
  const [step, setStep] = useState<DecisionStep>();
  const [outcome, setOutcome] = useState<DecisionOutcome>();
  // Set by a choice that needs an opinion. It is reported only while the opinion is still blank,
  // so typing one takes the warning away without another choice.
  const [lacksOpinion, setLacksOpinion] = useState(false);
  const invalidate = useInvalidate();
  // Both the detail and the log are stale after an attempt, as the log is a query of its own.
  const reload = () =>
    invalidate([EXTERNAL_TODOS_KEY, "detail", todo.id], [EXTERNAL_TODOS_KEY, "log", todo.id]);
  // A form that changes while it is open has not been read again. The member decides on what they opened, and
  // the platform refuses that.
  const [opened, setOpened] = useState<string>();
  const version = detail?.form?.version;
  // Setting state while rendering is sound here because the condition no longer holds once a
  // version is pinned. Waiting for isLoading to end keeps an earlier, cached version from being
  // pinned.
  if (opened === undefined && version !== undefined && !isLoading) setOpened(version);
  const shown = opened ?? version;
  // The pin goes only after the reload has been awaited; dropped before, the old version could be
  // pinned again by the next render.
  const openAgain = async () => {
    await reload();
    setOpened(undefined);
  };

  // Choices are spread last, so what a step has gathered replaces the defaults. Edits travel only
  // with a form version, and that is the pinned one: if the member opened version "3" and "4" has
  // been loaded since, "3" is sent.
  const operationOf = (
    { id, action }: WorkflowActionOption,
    choices: Partial<ExternalTodoWorkflowOperation> = {},
  ): ExternalTodoWorkflowOperation => ({
    action,
    opinion: trimText(opinion),
    recipientIds: [],
    agentId: "",
    rejectType: 0,
    rejectNodeId: "",
    submitTargetId: "",
    ...(id !== "" && { actionId: id }),
    ...(shown !== undefined && { fieldValues: edits, formVersion: shown }),
    ...choices,
  });

  const send = useDraftMutation(
    draftKey,
    async ({ operation }: Attempt) => {
      // The host answers that a finished to-do is "completed", whoever has finished it and how.
      const { isRemark } = await source.loadTodo(todo.id);
      // Nothing is sent for a to-do that is no longer pending. The undefined result is what
      // onSuccess takes for "handled".
      return isRemark === TODO_PENDING ? source.process(todo.id, operation) : undefined;
    },
    {
      inlineError: true,
      errors: (failure, translate) =>
        failureCode(failure) === UNKNOWN_OUTCOME
          ? translate("externalTodos.unknownOutcome", { system: todo.systemName })
          : errorMessage(failure, todoErrors, translate),
      // The step is closed first, and only the question and target branches open one again. Those
      // two also return early, because the attempt is still going on and reading the form again
      // would unpin its version.
      onSuccess(result, { option, operation }) {
        setStep(undefined);
        if (!result) {
          setOutcome({ kind: "handled" });
          onSent(true);
        } else if (result.outcome === "CONFIRM" && result.confirmation) {
          const { id, text } = result.confirmation;
          // The answer may repeat the question the option itself carries or raise a different one,
          // and only the text tells them apart. If the option asks "Approve?" and the answer asks
          // "Over budget, go on?", the id goes into nodeConfirmationId, while a confirmationId
          // given earlier stays in the operation.
          const field = text === option.confirmation?.text ? "confirmationId" : "nodeConfirmationId";
          setStep({ kind: "question", option, text, confirmed: { ...operation, [field]: id } });
          return;
        } else if (result.completed) {
          setOutcome({ kind: "done", option });
          onSent(true);
        } else {
          // An answer that is neither complete nor a question may list targets to choose from.
          // Without any, the operation has gone through but the to-do isn't over, hence
          // onSent(false).
          const targets = readSubmitTargets(result);
          if (targets) return setStep({ kind: "target", option, targets, operation });
          onSent(false);
        }
        void openAgain();
      },
      onError(failure) {
        const code = failureCode(failure);
        // With the step closed, proceed does nothing, so the same operation can't be repeated from
        // there. The outcome also hides the error text, until checkAgain clears it.
        if (code === UNKNOWN_OUTCOME) {
          setStep(undefined);
          setOutcome({ kind: "unknown" });
        }
        // The open step may hold an operation built on the old version, so it is dropped before
        // the new version is pinned.
        if (code === "OSTREL_KELT_FORM_CHANGED") {
          setStep(undefined);
          void openAgain();
          onFormChanged();
        }
        // Whatever stopped it, the form may offer something else by now.
        else void reload();
      },
    },
  );

  return {
    step,
    outcome,
    lacksOpinion: lacksOpinion && opinion.trim() === "",
    isSending: send.isPending,
    error: outcome ? undefined : send.errorText,
    cancel() {
      send.reset();
      setStep(undefined);
    },
    choose(option: WorkflowActionOption) {
      // Its field says so.
      if (opinion.length > MAX_OPINION_LENGTH) return;
      send.reset();
      if (option.feedback === "REQUIRED" && opinion.trim() === "") return setLacksOpinion(true);
      setLacksOpinion(false);
      const { action, recipients, confirmation } = option;
      // The order matters: an option that rejects or needs recipients opens that step first, even
      // if it also has a confirmation. Its question then follows from proceed.
      if (action === "REJECT") return setStep({ kind: "reject", option });
      if (recipients) return setStep({ kind: "recipients", option });
      if (confirmation) {
        const confirmed = operationOf(option, { confirmationId: confirmation.id });
        return setStep({ kind: "question", option, text: confirmation.text, confirmed });
      }
      setStep(undefined);
      send.mutate({ option, operation: operationOf(option) });
    },
    /** Goes on from the step that is open. */
    proceed(choices: Partial<ExternalTodoWorkflowOperation> = {}) {
      // Question and target steps carry a finished operation, while the other two build theirs
      // now. For an option with recipients and a confirmation, proceed({ recipientIds: ["u1"] })
      // sends nothing yet but opens the question with "u1" kept in confirmed; the next proceed()
      // sends both.
      if (!step) return;
      const { option } = step;
      const confirmationId = option.confirmation?.id;
      if (step.kind === "question") send.mutate({ option, operation: { ...step.confirmed, ...choices } });
      else if (step.kind === "target") send.mutate({ option, operation: { ...step.operation, ...choices } });
      else if (option.confirmation && confirmationId !== undefined)
        setStep({
          kind: "question",
          option,
          text: option.confirmation.text,
          confirmed: operationOf(option, { ...choices, confirmationId }),
        });
      else send.mutate({ option, operation: operationOf(option, choices) });
    },
    /** Asks the platform what became of it; it settles a lost operation while it reads the form. */
    async checkAgain() {
      // The outcome stays on display until the reload is through, so the member isn't offered a
      // fresh decision on old data.
      await openAgain();
      setOutcome(undefined);
      onSent(false);
    },
  };
}

export type Decision = ReturnType<typeof useDecision>;
