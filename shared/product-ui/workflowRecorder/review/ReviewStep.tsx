/*
 * Lets the user edit a proposed skill before it is published. The proposal itself is owned by the
 * parent: every edit builds a new analysis and hands it to onChange, and the fields show it once
 * it comes back as a prop. The only state kept here is which step is open, held as an index, so
 * operations that shift steps have to adjust it too.
 */
import {
  isWorkflowRecorderAnalysis,
  MAX_RECORDER_ANALYSIS_STEPS,
  type WorkflowRecorderAnalysis,
  type WorkflowRecorderAnalysisStep,
} from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import { isWorkflowRecorderReplay } from "@corvane/client-sdk/workflowRecorder/semanticReplay.ts";
import Plus from "lucide-react/icons/plus";
import { useCallback, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { LinesField } from "./LinesField.tsx";
import { StepEditor } from "./StepEditor.tsx";

interface ReviewStepProps {
  readonly analysis: WorkflowRecorderAnalysis;
  /**
   * Receives the whole analysis, not just the changed part, even while it is still incomplete.
   */
  readonly onChange: (analysis: WorkflowRecorderAnalysis) => void;
}

/** The proposed skill, edited in place. */
export function ReviewStep({ analysis, onChange }: ReviewStepProps) {
  const t = useTranslate();
  const { title, description, prerequisites, steps, successCriteria } = analysis;
  const [openStep, setOpenStep] = useState<number>();
  // Merges into the analysis of the current render. Two calls in one handler would both start from
  // the same analysis and the second would undo the first, so each handler puts its changes into a
  // single call.
  const change = (changes: Partial<WorkflowRecorderAnalysis>) => onChange({ ...analysis, ...changes });

  // Only the edited step becomes a new object. The others keep their identity, which lets their
  // memoized editors skip the render.
  const changeStep = useStableCallback((index: number, changes: Partial<WorkflowRecorderAnalysisStep>) =>
    change({ steps: steps.map((step, at) => (at === index ? { ...step, ...changes } : step)) }),
  );
  // The step is taken out first and then inserted at its new index. Moving index 0 to 1 in A, B, C
  // leaves B, C and then gives B, A, C; the open index becomes 1 and so stays with A.
  const moveStep = useStableCallback((index: number, to: number) => {
    const moved = steps[index];
    if (!moved) return;
    change({ steps: steps.toSpliced(index, 1).toSpliced(to, 0, moved) });
    setOpenStep(to);
  });
  // Closes the editor, as the open index would otherwise point at the step that moved up into the
  // gap.
  const removeStep = useStableCallback((index: number) => {
    change({ steps: steps.toSpliced(index, 1) });
    setOpenStep(undefined);
  });
  // The updater form reads the current open index itself, so the callback needs no dependencies
  // and never changes.
  const toggle = useCallback(
    (index: number) => setOpenStep((open) => (open === index ? undefined : index)),
    [],
  );
  // The new step counts as inferred and gets that badge, but its confidence of 1 keeps it clear of
  // the unsure one.
  function addStep(): void {
    const step: WorkflowRecorderAnalysisStep = {
      title: t("workflowRecorder.review.newStep"),
      instruction: "",
      expectedResult: "",
      evidenceRefs: [],
      assumptions: [],
      origin: "inferred",
      confidence: 1,
      inputPolicy: "none",
      runtimeQuestion: null,
      requiresConfirmation: false,
    };
    change({ steps: [...steps, step] });
    // This is still the length before the addition and so the index of the new step: with three
    // steps, the fourth opens at index 3.
    setOpenStep(steps.length);
  }

  // Neither notice blocks editing. Steps are keyed by position, so after a move the same editor
  // shows another step; this works because the fields take their values from the step.
  return (
    <PageBody narrow className="[&>div]:gap-3">
      {isWorkflowRecorderReplay(analysis) && (
        <Alert tone="warning">{t("workflowRecorder.review.replay")}</Alert>
      )}
      {!isWorkflowRecorderAnalysis(analysis) && (
        <Alert tone="info">{t("workflowRecorder.review.incomplete")}</Alert>
      )}
      <div>
        <Field label={t("workflowRecorder.review.name")}>
          <Input maxLength={200} value={title} onValueChange={(value) => change({ title: value })} />
        </Field>
        <Field label={t("workflowRecorder.review.description")}>
          <Textarea
            autoGrow
            maxLength={4000}
            value={description}
            onValueChange={(value) => change({ description: value })}
          />
        </Field>
        <LinesField
          label={t("workflowRecorder.review.prerequisites")}
          lines={prerequisites}
          onChange={(lines) => change({ prerequisites: lines })}
        />
      </div>
      <Section
        title={t("workflowRecorder.review.steps")}
        className="mb-3"
        actions={
          <Button
            size="compact"
            icon={Plus}
            disabled={steps.length >= MAX_RECORDER_ANALYSIS_STEPS}
            onClick={addStep}
          >
            {t("workflowRecorder.review.addStep")}
          </Button>
        }
      >
        <ol className="divide-y divide-line overflow-clip rounded-lg border border-line bg-surface">
          {steps.map((step, index) => (
            <StepEditor
              key={index}
              step={step}
              index={index}
              isOpen={index === openStep}
              isLast={index === steps.length - 1}
              isOnly={steps.length === 1}
              onToggle={toggle}
              onChange={changeStep}
              onMove={moveStep}
              onRemove={removeStep}
            />
          ))}
        </ol>
      </Section>
      <LinesField
        label={t("workflowRecorder.review.successCriteria")}
        lines={successCriteria}
        onChange={(lines) => change({ successCriteria: lines })}
      />
    </PageBody>
  );
}
