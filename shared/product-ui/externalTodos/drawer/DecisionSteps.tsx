/*
 * Renders the panel that asks for whatever an action still needs before it is sent. DecisionSteps
 * picks a component by step.kind, and each one wraps its control in Frame, which owns the title,
 * the focus, the Escape key and the two buttons. The pick lives in local state and is turned into
 * a partial workflow operation, which Frame hands to decision.proceed on submit. Cancelling goes
 * through decision.cancel, and decision.isSending holds both ways out while a request runs.
 */
import type {
  ExternalTodoWorkflowOperation,
  WorkflowTarget,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { useRef, useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { SkeletonRows } from "../../components/feedback/Skeleton.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { isComposing } from "../../components/forms/composition.ts";
import { RadioGroup } from "../../components/forms/RadioGroup.tsx";
import { useOncePer } from "../../data/useOncePer.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DecisionButton } from "../../permissions/DecisionButton.tsx";
import { useReading } from "../../permissions/useReading.ts";
import { EXTERNAL_TODOS_KEY, type ExternalTodoSource } from "../source.ts";
import { useActionLabel } from "./actionLabel.ts";
import type { Decision, DecisionStep } from "./useDecision.ts";

interface FrameProps {
  readonly decision: Decision;
  readonly title: string;
  readonly isDangerous?: boolean;
  /**
   * True while the answer is not yet usable. It disables the submit button only, so cancelling
   * stays possible.
   */
  readonly isIncomplete?: boolean;
  /**
   * The part of the operation this step fills in, passed on to decision.proceed. A plain question
   * leaves it out, and proceed then gets undefined.
   */
  readonly choices?: Partial<ExternalTodoWorkflowOperation>;
  readonly submitLabel: string;
  readonly children?: ReactNode;
}

function Frame({
  decision,
  title,
  isDangerous = false,
  isIncomplete = false,
  choices,
  submitLabel,
  children,
}: FrameProps) {
  const t = useTranslate();
  const root = useRef<HTMLElement>(null);
  // Focus has to be inside the section, or its onKeyDown would not hear Escape; tabIndex -1 lets a
  // script focus it without adding a tab stop. The key is a constant, so a later render brings no
  // new value that could pull focus out of a control.
  useOncePer(true, () => root.current?.focus());
  const reading = useReading(title);
  return (
    <section
      ref={root}
      tabIndex={-1}
      aria-label={title}
      data-slot="decision-step"
      className="grid gap-2.5 rounded-lg border border-line bg-canvas px-3.5 py-3 outline-none"
      onKeyDown={(event) => {
        // An Escape already handled by a control inside, or one that belongs to an input method's
        // composition, must not cancel the step as well.
        if (event.key !== "Escape" || event.defaultPrevented || isComposing(event)) return;
        // It would close the to-do too.
        event.preventDefault();
        // The key is consumed above even while sending, so Escape then does nothing at all instead
        // of reaching the drawer around the step.
        if (!decision.isSending) decision.cancel();
      }}
    >
      <h3 className="font-medium wrap-anywhere">{title}</h3>
      {children}
      <div ref={reading.end} className="-mt-2.5 h-px" />
      <div className="flex justify-end gap-2">
        <Button disabled={decision.isSending} onClick={() => decision.cancel()}>
          {t("common.cancel")}
        </Button>
        <DecisionButton
          reading={reading}
          tone={isDangerous ? "danger" : "primary"}
          busy={decision.isSending}
          disabled={isIncomplete}
          onClick={() => decision.proceed(choices)}
        >
          {submitLabel}
        </DecisionButton>
      </div>
    </section>
  );
}

interface StepProps {
  readonly decision: Decision;
  readonly submitLabel: string;
}

/**
 * One flat string per radio button. The "node:" prefix keeps a node whose id happens to be "end"
 * or "start" apart from the fixed choices.
 */
type RejectChoice = "previous" | "start" | "end" | `node:${string}`;

/**
 * Turns the chosen radio value into operation fields. Only a node choice carries an id: "node:42"
 * loses its five-character prefix and gives rejectType 2 with rejectNodeId "42". Only the prefix
 * is cut, so an id that contains a colon itself survives whole.
 */
function rejectOperation(choice: RejectChoice): Partial<ExternalTodoWorkflowOperation> {
  if (choice === "previous") return { rejectType: 0 };
  if (choice === "start") return { rejectType: 1 };
  if (choice === "end") return { rejectType: 3 };
  return { rejectType: 2, rejectNodeId: choice.slice("node:".length) };
}

function RejectStep({
  todoId,
  source,
  ...step
}: StepProps & { readonly todoId: string; readonly source: ExternalTodoSource }) {
  const t = useTranslate();
  // A choice is preset, so completeness cannot be read from it; the Frame below waits for
  // targets.data instead. An empty list of nodes is still data, and leaves the three fixed choices
  // to submit.
  const [choice, setChoice] = useState<RejectChoice>("start");
  // The to-do's id is part of the key, so that the targets of one to-do are not taken for those of
  // another.
  const targets = useQuery({
    key: [EXTERNAL_TODOS_KEY, "rejectTargets", todoId],
    load: () => source.loadRejectTargets(todoId),
  });
  return (
    <Frame
      {...step}
      title={t("externalTodos.reject.title")}
      isDangerous
      isIncomplete={!targets.data}
      choices={rejectOperation(choice)}
    >
      <AsyncView
        query={targets}
        errors={{ fallback: "externalTodos.reject.failed" }}
        skeleton={<SkeletonRows count={3} className="h-7" />}
      >
        {(nodes) => (
          <RadioGroup<RejectChoice>
            aria-label={t("externalTodos.reject.title")}
            value={choice}
            onValueChange={setChoice}
            choices={[
              { value: "start", label: t("externalTodos.reject.start") },
              { value: "previous", label: t("externalTodos.reject.previous") },
              ...nodes.map(({ id, name }) => ({
                value: `node:${id}` as const,
                label: t("externalTodos.reject.node", { name }),
              })),
              { value: "end", label: t("externalTodos.reject.end") },
            ]}
          />
        )}
      </AsyncView>
    </Frame>
  );
}

/**
 * Needs at least one person: an empty selection keeps submit disabled, and so does an empty people
 * list, since nothing can then be picked.
 */
function RecipientStep({ people, ...step }: StepProps & { readonly people: readonly WorkflowTarget[] }) {
  const t = useTranslate();
  const [recipientIds, setRecipientIds] = useState<string[]>([]);
  return (
    <Frame
      {...step}
      title={t("externalTodos.recipients")}
      isIncomplete={recipientIds.length === 0}
      choices={{ recipientIds }}
    >
      <Combobox
        multiple
        aria-label={t("externalTodos.recipients")}
        choices={people.map(({ id, name }) => ({ value: id, label: name }))}
        value={recipientIds}
        onValueChange={setRecipientIds}
      />
    </Frame>
  );
}

function TargetStep({ targets, ...step }: StepProps & { readonly targets: readonly WorkflowTarget[] }) {
  const t = useTranslate();
  // Nothing is preselected, so the member has to pick even when there is a single target. With no
  // targets it stays undefined, a text replaces the radio group, and only cancelling is left. The
  // choices prop is left out until a target exists, so no operation with an undefined
  // submitTargetId is built.
  const [target, setTarget] = useState<string>();
  return (
    <Frame
      {...step}
      title={t("externalTodos.nextStep")}
      isIncomplete={target === undefined}
      {...(target !== undefined && { choices: { submitTargetId: target } })}
    >
      {targets.length === 0 ? (
        <p className="text-muted">{t("externalTodos.noNextStep")}</p>
      ) : (
        <RadioGroup
          aria-label={t("externalTodos.nextStep")}
          value={target}
          onValueChange={setTarget}
          choices={targets.map(({ id, name }) => ({ value: id, label: name }))}
        />
      )}
    </Frame>
  );
}

interface DecisionStepsProps {
  readonly todoId: string;
  readonly source: ExternalTodoSource;
  readonly decision: Decision;
  readonly step: DecisionStep;
}

/** What an action asks, unfolded above the actions. */
export function DecisionSteps({ todoId, source, decision, step }: DecisionStepsProps) {
  // The hook runs before the switch, so its order stays the same whichever kind of step is shown.
  const submitLabel = useActionLabel()(step.option);
  const shared = { decision, submitLabel };
  // A reject step loads its nodes through source, while the other kinds already carry what they
  // show. A missing recipients list counts as empty.
  switch (step.kind) {
    case "reject":
      return <RejectStep {...shared} todoId={todoId} source={source} />;
    case "recipients":
      return <RecipientStep {...shared} people={step.option.recipients ?? []} />;
    case "target":
      return <TargetStep {...shared} targets={step.targets} />;
    case "question":
      return <Frame {...shared} title={step.text} />;
  }
}
