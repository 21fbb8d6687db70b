/*
 * Shows one step of a proposal as a row that opens into a form. The row keeps no state: whether it
 * is open and what the step contains come from the parent, and every action is reported back with
 * the step's index. The form deals only in partial changes and knows nothing of the index, which
 * the row adds on the way up.
 */
import {
  WORKFLOW_RECORDER_INPUT_POLICIES,
  type WorkflowRecorderAnalysisStep,
} from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import ArrowDown from "lucide-react/icons/arrow-down";
import ArrowUp from "lucide-react/icons/arrow-up";
import ChevronRight from "lucide-react/icons/chevron-right";
import Trash2 from "lucide-react/icons/trash-2";
import { memo } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { LinesField } from "./LinesField.tsx";

/** Below it a step wants a second look. */
const UNSURE = 0.6;

interface StepFormProps {
  readonly step: WorkflowRecorderAnalysisStep;
  /**
   * Gets only the fields that changed; the parent merges them into the step.
   */
  readonly onChange: (changes: Partial<WorkflowRecorderAnalysisStep>) => void;
}

/**
 * The assumptions field appears only while there are some, so emptying its text, which yields an
 * empty list, also removes the field. The runtime question is shown only for the policy "ask";
 * choosing another policy hides it but leaves its text in the step, so it is there again when
 * "ask" is chosen once more.
 */
function StepForm({ step, onChange }: StepFormProps) {
  const t = useTranslate();
  return (
    <>
      <Field label={t("workflowRecorder.review.stepTitle")}>
        <Input maxLength={200} value={step.title} onValueChange={(title) => onChange({ title })} />
      </Field>
      <Field label={t("workflowRecorder.review.instruction")}>
        <Textarea
          autoGrow
          maxLength={4000}
          value={step.instruction}
          onValueChange={(instruction) => onChange({ instruction })}
        />
      </Field>
      <Field label={t("workflowRecorder.review.expectedResult")}>
        <Textarea
          autoGrow
          rows={1}
          maxLength={4000}
          value={step.expectedResult}
          onValueChange={(expectedResult) => onChange({ expectedResult })}
        />
      </Field>
      {step.assumptions.length > 0 && (
        <LinesField
          label={t("workflowRecorder.review.assumptions")}
          lines={step.assumptions}
          onChange={(assumptions) => onChange({ assumptions })}
        />
      )}
      <Field label={t("workflowRecorder.review.inputPolicy")}>
        <Select
          value={step.inputPolicy}
          onValueChange={(inputPolicy) => onChange({ inputPolicy })}
          choices={WORKFLOW_RECORDER_INPUT_POLICIES.map((value) => ({
            value,
            label: t(`workflowRecorder.review.inputPolicy.${value}`),
          }))}
        />
      </Field>
      {step.inputPolicy === "ask" && (
        <Field label={t("workflowRecorder.review.runtimeQuestion")}>
          <Input
            maxLength={4000}
            placeholder={t("workflowRecorder.skill.askValue")}
            value={step.runtimeQuestion ?? ""}
            onValueChange={(runtimeQuestion) => onChange({ runtimeQuestion })}
          />
        </Field>
      )}
      <label className="flex items-center justify-between gap-4 font-medium">
        {t("workflowRecorder.review.requiresConfirmation")}
        <Switch
          aria-label={t("workflowRecorder.review.requiresConfirmation")}
          checked={step.requiresConfirmation}
          onCheckedChange={(requiresConfirmation) => onChange({ requiresConfirmation })}
        />
      </label>
    </>
  );
}

/** What a closed step says below its name: what is done, and what the user is asked. */
function summaryOf({ title, instruction, inputPolicy, runtimeQuestion }: WorkflowRecorderAnalysisStep) {
  // The set drops a question that equals the instruction, which also keeps the texts unique for
  // their use as React keys.
  const texts = new Set([instruction, inputPolicy === "ask" ? (runtimeQuestion ?? "") : ""]);
  // With the title and the instruction both "Enter name", the policy "ask" and the question "Which
  // name?", only "Which name?" is left.
  return [...texts].filter((text) => text !== "" && text !== title);
}

interface StepEditorProps {
  readonly step: WorkflowRecorderAnalysisStep;
  readonly index: number;
  /**
   * The form is mounted only while this is true, so a long list does not carry a form for every
   * step.
   */
  readonly isOpen: boolean;
  readonly isLast: boolean;
  /**
   * Disables removal, so that the last remaining step cannot be taken away here.
   */
  readonly isOnly: boolean;
  /** These keep their identity, as a proposal may have thousands of steps. */
  readonly onToggle: (index: number) => void;
  /**
   * The index is an argument so that one function can serve all rows. A closure made for each row
   * would be new on every render and defeat the memo.
   */
  readonly onChange: (index: number, changes: Partial<WorkflowRecorderAnalysisStep>) => void;
  readonly onMove: (index: number, to: number) => void;
  readonly onRemove: (index: number) => void;
}

/**
 * Memoized so that typing in one step does not render the rest: the other rows get the same step
 * object, index, flags and callbacks as before. A new prop has to stay equal between renders as
 * well, or this gain is lost.
 */
export const StepEditor = memo(function StepEditor({
  step,
  index,
  isOpen,
  isLast,
  isOnly,
  onToggle,
  onChange,
  onMove,
  onRemove,
}: StepEditorProps) {
  const t = useTranslate();
  // Closed rows use content-visibility, so the browser can skip layout and paint for those off
  // screen, counting 60px for a row it has not measured yet. The open row is exempt, being much
  // taller. The unsure badge needs a confidence strictly below the limit: 0.59 shows it, 0.6 does
  // not.
  return (
    <li className={cn(!isOpen && "[contain-intrinsic-size:auto_60px] [content-visibility:auto]")}>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex w-full gap-3 px-4 py-3 text-left hover:bg-fill/60 focus-visible:-outline-offset-2"
        onClick={() => onToggle(index)}
      >
        <span className="w-5 shrink-0 text-right text-muted tabular-nums">{index + 1}</span>
        <span className="min-w-0 grow">
          <span className="flex flex-wrap items-center gap-2">
            <span className="min-w-0 font-medium break-words">{step.title}</span>
            {step.origin === "inferred" && <Badge>{t("workflowRecorder.review.inferred")}</Badge>}
            {step.confidence < UNSURE && <Badge tone="warning">{t("workflowRecorder.review.unsure")}</Badge>}
          </span>
          {!isOpen &&
            summaryOf(step).map((text) => (
              <span key={text} className="line-clamp-2 text-sm text-muted">
                {text}
              </span>
            ))}
        </span>
        <ChevronRight
          aria-hidden="true"
          className={cn("mt-0.5 size-4 shrink-0 text-muted transition-transform", isOpen && "rotate-90")}
        />
      </button>
      {isOpen && (
        <div className="px-4 pt-1 pb-4 pl-12">
          <StepForm step={step} onChange={(changes) => onChange(index, changes)} />
          <div className="-mr-1.5 mt-2 flex justify-end gap-1">
            <IconButton
              icon={ArrowUp}
              label={t("workflowRecorder.review.moveUp")}
              disabled={index === 0}
              onClick={() => onMove(index, index - 1)}
            />
            <IconButton
              icon={ArrowDown}
              label={t("workflowRecorder.review.moveDown")}
              disabled={isLast}
              onClick={() => onMove(index, index + 1)}
            />
            <IconButton
              icon={Trash2}
              label={t("workflowRecorder.review.removeStep")}
              disabled={isOnly}
              onClick={() => onRemove(index)}
            />
          </div>
        </div>
      )}
    </li>
  );
});
