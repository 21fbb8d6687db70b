import { useEffect, useId, useRef, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { FormError } from "../components/forms/FormError.tsx";
import { BackButton } from "../start/BackButton.tsx";
import type { Submission } from "./loginContext.ts";

/** What the user should know before the step, in the place of its introduction. */
export interface Notice {
  readonly tone: "success" | "warning";
  readonly text: string;
}

const noticeTones = { success: "text-success-ink", warning: "text-warning-ink" };

interface LoginStepProps {
  readonly title: string;
  readonly intro?: string;
  readonly notice?: Notice | undefined;
  readonly back?: { readonly label: string; readonly onBack: () => void };
  readonly submitLabel: string;
  readonly submission: Submission;
  readonly onSubmit: () => Promise<unknown>;
  readonly children: ReactNode;
  /** Help with this step, below its button. */
  readonly help?: ReactNode;
  /** The other way in, at the panel's end. */
  readonly otherWay?: { readonly label: string; readonly onChoose: () => void } | undefined;
}

/**
 * One thing that the user fills in and sends. What went wrong stands at its field, or below the button
 * when no field can mend it; in either place it moves nothing.
 */
export function LoginStep({
  title,
  intro,
  notice,
  back,
  submitLabel,
  submission: { run, running, failure },
  onSubmit,
  children,
  help,
  otherWay,
}: LoginStepProps) {
  const titleId = useId();
  const form = useRef<HTMLFormElement>(null);
  useEffect(() => {
    if (!failure?.field) return;
    const input = form.current?.querySelector<HTMLInputElement>("input[aria-invalid=true]");
    input?.focus();
    // Nobody mends a password letter by letter.
    if (failure.field === "password") input?.select();
  }, [failure]);

  return (
    <form
      ref={form}
      noValidate
      aria-labelledby={titleId}
      className="flex grow flex-col animate-appear"
      onKeyDown={(event) => {
        // The key that sent the step before may still be held.
        if (event.key === "Enter" && event.repeat) event.preventDefault();
      }}
      onSubmit={(event) => {
        event.preventDefault();
        void run(onSubmit);
      }}
    >
      {back && <BackButton label={back.label} onBack={back.onBack} />}
      <h2 id={titleId} className="text-xl font-semibold">
        {title}
      </h2>
      {notice ? (
        <p role="alert" className={`mt-1 ${noticeTones[notice.tone]}`}>
          {notice.text}
        </p>
      ) : (
        intro !== undefined && <p className="mt-1 text-muted">{intro}</p>
      )}
      <div className="mt-5">{children}</div>
      <Button type="submit" tone="primary" size="large" busy={running === "submit"} className="mt-1 w-full">
        {submitLabel}
      </Button>
      {help}
      <div className="my-3">
        <FormError text={failure && !failure.field ? failure.text : undefined} />
      </div>
      {otherWay && (
        <Button size="large" className="mt-auto w-full" onClick={otherWay.onChoose}>
          {otherWay.label}
        </Button>
      )}
    </form>
  );
}
