/*
 * Asks for a six-digit code and hands it to the caller's onVerify, either through the form's
 * button or as soon as the sixth digit is in. Both ways go through verify and the submission,
 * which supplies the failure and the running state. The digits live here, while the challenge
 * comes from the caller, who can replace it after a resend.
 */
import { useRef, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { CodeInput } from "../components/forms/CodeInput.tsx";
import { Field } from "../components/forms/Field.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useLogin, type Submission } from "./loginContext.ts";
import { LoginStep } from "./LoginStep.tsx";
import { ResendCode } from "./ResendCode.tsx";

const CODE = /^\d{6}$/;

interface Challenge {
  readonly challengeId: string;
  readonly resendAt: string;
  /**
   * When present, the code is shown on the page with a button that enters it as if it had been
   * typed.
   */
  readonly developmentCode?: string;
  readonly isPassedOn?: true;
}

interface CodeStepProps {
  /** Absent when the service keeps an account's address to itself. */
  readonly address: string | undefined;
  readonly challenge: Challenge;
  readonly submission: Submission;
  readonly submitLabel: string;
  readonly onVerify: (code: string) => Promise<void>;
  readonly onResend: () => Promise<void>;
  readonly back: { readonly label: string; readonly onBack: () => void };
}

/** The six digits that came by e-mail. They are sent as soon as the last one is there. */
export function CodeStep({
  address,
  challenge,
  submission,
  submitLabel,
  onVerify,
  onResend,
  back,
}: CodeStepProps) {
  const { translate: t, describe } = useLogin();
  const [code, setCode] = useState("");
  const input = useRef<HTMLInputElement>(null);
  const { failure, running, run } = submission;

  const verify = async (digits: string) => {
    // The form's button can send an incomplete code such as "123", so the check in enter doesn't
    // cover this path.
    if (!CODE.test(digits)) throw new Error("DESKTOP_AUTH_PROOF_INVALID");
    try {
      await onVerify(digits);
    } catch (error) {
      // A wrong code is of no more use; one that couldn't be checked is.
      if (describe(error).field === "code") setCode("");
      // Thrown again so that the submission learns of the failure; without it the attempt would
      // pass for a success.
      throw error;
    }
  };
  const enter = (digits: string) => {
    setCode(digits);
    // The digits are passed along because `code` keeps its old value until the next render.
    // Verifying `code` here would test the five digits from before.
    if (CODE.test(digits)) void run(() => verify(digits));
  };
  // Everything after the request depends on its success. If it fails, the typed digits stay and no
  // toast appears.
  const resend = async () => {
    await onResend();
    setCode("");
    input.current?.focus();
    productToast.success(t("login.code.resent"));
  };

  // A code that is shown here or was passed on doesn't count as mailed. That selects the other
  // introduction and drops the hint about mail that hasn't arrived.
  const isMailed = challenge.developmentCode === undefined && !challenge.isPassedOn;
  const messageKey = isMailed ? "login.code.sent" : "login.code.enter";
  return (
    <LoginStep
      title={t("login.code.title")}
      intro={address === undefined ? t("login.recovery.sent") : t(messageKey, { address })}
      back={back}
      submitLabel={submitLabel}
      submission={submission}
      onSubmit={() => verify(code)}
      help={
        <div className="mt-4 text-sm text-muted">
          {isMailed && <p>{t("login.code.notArrived")}</p>}
          <ResendCode
            key={challenge.challengeId}
            resendAt={challenge.resendAt}
            running={running === "resend"}
            onResend={() => void run(resend, "resend")}
          />
        </div>
      }
    >
      <Field label={t("login.code.label")} error={failure?.field === "code" ? failure.text : undefined}>
        <CodeInput ref={input} autoFocus value={code} onValueChange={enter} readOnly={running === "submit"} />
      </Field>
      {challenge.isPassedOn && (
        <p className="mb-4 rounded-md bg-warning-soft px-3 py-2 text-sm">{t("login.code.passedOn")}</p>
      )}
      {challenge.developmentCode !== undefined && (
        <div className="mb-4 flex items-center gap-3 rounded-md bg-warning-soft px-3 py-2 text-sm">
          <p className="grow">{t("login.code.development", { code: challenge.developmentCode })}</p>
          <Button size="compact" onClick={() => enter(challenge.developmentCode ?? "")}>
            {t("login.code.fill")}
          </Button>
        </div>
      )}
    </LoginStep>
  );
}
