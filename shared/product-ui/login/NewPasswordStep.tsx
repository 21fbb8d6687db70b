/*
 * Asks for a new password, checks its length and gives it to the caller's onSubmit. The policy
 * feeds both the hint beside the label and the check. The typed password is held in this component
 * alone and is lost when the step goes away, while the submission and its failure belong to the
 * caller.
 */
import type { LoginPolicy } from "@corvane/client-sdk/passwordLogin/types.ts";
import { useState } from "react";
import { Field } from "../components/forms/Field.tsx";
import { PasswordInput } from "../components/forms/PasswordInput.tsx";
import { useLogin, type Submission } from "./loginContext.ts";
import { LoginStep } from "./LoginStep.tsx";

interface NewPasswordStepProps {
  readonly intro: string;
  readonly account: string;
  /**
   * Without a policy there is no hint, and the check asks for one character.
   */
  readonly policy: LoginPolicy | undefined;
  readonly submission: Submission;
  readonly onSubmit: (newPassword: string) => Promise<void>;
  readonly onBack: () => void;
}

export function NewPasswordStep({
  intro,
  account,
  policy,
  submission,
  onSubmit,
  onBack,
}: NewPasswordStepProps) {
  const { translate: t } = useLogin();
  const [newPassword, setNewPassword] = useState("");
  const { failure } = submission;
  const minimum = policy?.passwordMinimumLength;

  const submit = async () => {
    // Runs before anything is sent: with a minimum of 8, seven characters throw and onSubmit isn't
    // called. The fallback of 1 still turns away an empty password. The length counts UTF-16
    // units, so many emoji count as two.
    if (newPassword.length < (minimum ?? 1)) throw new Error("IDENTITY_PASSWORD_TOO_SHORT");
    await onSubmit(newPassword);
  };
  return (
    <LoginStep
      title={t("login.change.title")}
      intro={intro}
      back={{ label: t("login.back"), onBack }}
      submitLabel={t("login.change.submit")}
      submission={submission}
      onSubmit={submit}
    >
      {/* Password managers learn from it whose password this is. */}
      <input hidden readOnly type="text" name="username" autoComplete="username" value={account} />
      <Field
        label={t("login.change.label")}
        aside={
          minimum !== undefined && (
            <span className="text-sm text-muted">{t("login.change.minimum", { minimum })}</span>
          )
        }
        error={failure?.field === "password" ? failure.text : undefined}
      >
        <PasswordInput
          name="new-password"
          autoComplete="new-password"
          autoFocus
          revealLabel={t("login.password.reveal")}
          value={newPassword}
          onChange={(event) => setNewPassword(event.target.value)}
        />
      </Field>
    </LoginStep>
  );
}
