/*
 * Shows one onboarding question, as checkboxes or as radio buttons, and collects the choice in
 * local state until a button sends it. `onAnswer` gets the choice together with the command; the
 * page doesn't move on by itself, but waits for `progress` to bring another step. Logging out runs
 * through the same mutation, so its failure appears in the same place as that of an answer.
 */
import {
  CLOUD_WAITLIST_PURPOSES,
  type CloudWaitlistPurpose,
  type OnboardingProgress,
  type OnboardingStep,
} from "@corvane/client-sdk/identity/onboarding.ts";
import type { Translate } from "@corvane/localization";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { FormError } from "../components/forms/FormError.tsx";
import { RadioGroup } from "../components/forms/RadioGroup.tsx";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { useMutation } from "../data/useMutation.ts";
import { StartLayout } from "../start/StartLayout.tsx";
import { StartPanel } from "../start/StartPanel.tsx";

interface Answers {
  /**
   * The question that the other fields belong to. It is compared with the current step to tell
   * whether they still count.
   */
  readonly step: OnboardingStep;
  /**
   * Option values. A question with a single choice has at most one here, since each choice
   * replaces the list.
   */
  readonly selection: string[];
  /** What someone on the cloud waitlist agrees to. */
  readonly purposes: CloudWaitlistPurpose[];
}

export interface OnboardingAnswer extends Answers {
  /**
   * Skipping sends the current selection along as well, so the receiver has to go by the command
   * and not by whether the selection is empty.
   */
  readonly command: "answer" | "skip" | "complete";
}

interface ProductOnboardingPageProps {
  readonly progress: OnboardingProgress;
  /**
   * Its paragraph is rendered even without a notice, because screen readers announce a change
   * within a status region more reliably than a region that appears with its text.
   */
  readonly notice?: "onboarding.notice.saved" | "onboarding.notice.skipped" | undefined;
  readonly translate: Translate;
  readonly onAnswer: (answer: OnboardingAnswer) => Promise<void>;
  readonly onLogout: () => Promise<void>;
  readonly resolveError: (failure: unknown) => string;
}

/** `list` with or without the value. */
const toggled = <Value,>(list: readonly Value[], value: Value, isIn: boolean): Value[] =>
  isIn ? [...list, value] : list.filter((each) => each !== value);

/** The account's first questions, one at a time. */
export function ProductOnboardingPage({
  progress: { step, options, multiple, canSkip, position, questions },
  notice,
  translate: t,
  onAnswer,
  onLogout,
  resolveError,
}: ProductOnboardingPageProps) {
  // The state isn't reset when `step` changes; the comparison below does that while rendering. If
  // the state holds step A with one option and `progress` moves to B, `chosen` is empty at once,
  // without a render that shows A's option under B. The first choice for B then overwrites the
  // state.
  const [answers, setAnswers] = useState<Answers>({ step, selection: [], purposes: [] });
  // What was chosen for one question says nothing about the next.
  const chosen = answers.step === step ? answers : { step, selection: [], purposes: [] };
  const { selection, purposes } = chosen;
  // The closing step needs no selection: its primary button is enabled with an empty one and sends
  // "complete" where the others send "answer".
  const isLast = step === "COMPLETE";
  const choices = options.map(({ value }) => ({ value, label: t(`onboarding.option.${value}`) }));

  // Builds on `chosen` and not on `answers`, so that the first choice after a change of step
  // stores the new step and drops the old fields.
  const choose = (fields: Partial<Answers>) => setAnswers({ ...chosen, ...fields });
  // The command is the mutation's input, and the pending input tells which button is busy: "skip"
  // marks the skip button, "answer" and "complete" the primary one. A logout marks neither.
  const {
    mutate: answer,
    pendingInputs: [running],
    failure,
  } = useMutation(
    (command: OnboardingAnswer["command"] | "logout") =>
      command === "logout" ? onLogout() : onAnswer({ ...chosen, command }),
    { inlineError: true },
  );

  return (
    <StartLayout
      panel={
        <StartPanel className="animate-appear">
          {!isLast && (
            <p className="text-sm text-muted">
              {t("personalization.progress", { step: position, steps: questions })}
            </p>
          )}
          <h2 className="mt-1 text-xl font-semibold">{t(`onboarding.step.${step}`)}</h2>
          <div className="my-6 grid gap-3">
            {multiple ? (
              choices.map(({ value, label }) => (
                <Checkbox
                  key={value}
                  checked={selection.includes(value)}
                  onCheckedChange={(checked) => choose({ selection: toggled(selection, value, checked) })}
                >
                  {label}
                </Checkbox>
              ))
            ) : (
              <RadioGroup
                aria-label={t(`onboarding.step.${step}`)}
                value={selection[0]}
                onValueChange={(value) => choose({ selection: [value] })}
                choices={choices}
              />
            )}
            {selection.includes("CLOUD_WAITLIST") && (
              <div className="grid gap-3 border-t border-line pt-4">
                {CLOUD_WAITLIST_PURPOSES.map((purpose) => (
                  <Checkbox
                    key={purpose}
                    checked={purposes.includes(purpose)}
                    onCheckedChange={(checked) => choose({ purposes: toggled(purposes, purpose, checked) })}
                  >
                    {t(`onboarding.purpose.${purpose}`)}
                  </Checkbox>
                ))}
              </div>
            )}
          </div>
          <p role="status" className="text-sm text-success-ink">
            {notice && t(notice)}
          </p>
          <div className="mt-auto flex gap-3 pt-3">
            {canSkip && (
              <Button size="large" busy={running === "skip"} onClick={() => answer("skip")}>
                {t("personalization.skip")}
              </Button>
            )}
            <Button
              tone="primary"
              size="large"
              className="grow"
              busy={running === "answer" || running === "complete"}
              disabled={!isLast && selection.length === 0}
              onClick={() => answer(isLast ? "complete" : "answer")}
            >
              {t(isLast ? "personalization.enter" : "personalization.next")}
            </Button>
          </div>
          <FormError text={failure && resolveError(failure.error)} className="mt-3" />
        </StartPanel>
      }
    >
      <TextButton className="mt-3" onClick={() => answer("logout")}>
        {t("onboarding.logout")}
      </TextButton>
    </StartLayout>
  );
}
