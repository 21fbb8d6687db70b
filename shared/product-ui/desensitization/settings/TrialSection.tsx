import { askGovernance } from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { DesensitizationApi } from "./api.ts";
import { redactionErrors } from "./errors.ts";
import { splitMatchedText } from "./matchedText.ts";

const MAX_LENGTH = 10_000;

interface Trial {
  readonly input: string;
  readonly text: string;
  readonly matches: readonly { readonly start: number; readonly end: number }[];
}

export function TrialSection({ api }: { readonly api: DesensitizationApi }) {
  const t = useTranslate();
  const [input, setInput] = useState("");
  const [trial, setTrial] = useState<Trial>();
  const run = useMutation(
    async (text: string) => ({ input: text, ...(await askGovernance(api.governance, "test", { text })) }),
    { errors: redactionErrors, inlineError: true, onSuccess: setTrial },
  );
  return (
    <Section title={t("desensitization.test.title")} description={t("desensitization.test.hint")}>
      <div className="rounded-lg border border-line bg-surface p-4">
        <Textarea
          autoGrow
          aria-label={t("desensitization.test.input")}
          placeholder={t("desensitization.test.input")}
          maxLength={MAX_LENGTH}
          value={input}
          onValueChange={setInput}
        />
        <div className="mt-3 flex items-center gap-3">
          <Button busy={run.isPending} disabled={input.trim() === ""} onClick={() => run.mutate(input)}>
            {t("desensitization.test.run")}
          </Button>
          <p role="status" className="text-sm text-muted">
            {trial && !run.isPending && t("desensitization.test.found", { count: trial.matches.length })}
          </p>
        </div>
        <FormError text={run.errorText} className="pt-2" />
        {trial && (
          <div className="mt-3 grid gap-4 border-t border-line pt-3 sm:grid-cols-2">
            <p className="min-w-0 wrap-anywhere whitespace-pre-wrap">
              {splitMatchedText(trial.input, trial.matches).map(({ text, matched }, index) =>
                matched ? (
                  <mark key={index} className="rounded-xs bg-warning-soft text-warning-ink">
                    {text}
                  </mark>
                ) : (
                  text
                ),
              )}
            </p>
            <p
              aria-label={t("desensitization.test.result")}
              className="min-w-0 wrap-anywhere whitespace-pre-wrap"
            >
              {trial.text}
            </p>
          </div>
        )}
      </div>
    </Section>
  );
}
