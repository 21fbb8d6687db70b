/*
 * Logs in by e-mail code in two steps: a form for the address, then CodeStep once there is a
 * challenge. Whether the challenge is set decides which step shows, and both use one submission.
 * The address belongs to the parent, so it is still filled in after going back.
 */
import { useState } from "react";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { CodeStep } from "./CodeStep.tsx";
import { useSubmission, useLogin } from "./loginContext.ts";
import { LoginStep, type Notice } from "./LoginStep.tsx";
import type { EmailCodeChallenge, EmailCodePort } from "./ports.ts";

interface EmailLoginProps {
  readonly port: EmailCodePort;
  readonly account: string;
  readonly onAccountChange: (account: string) => void;
  readonly notice: Notice | undefined;
  /** Absent where passwords are switched off. */
  readonly onPassword: (() => void) | undefined;
}

/** An address, then the code that was sent there. It is also how new people get their account. */
export function EmailLogin({ port, account, onAccountChange, notice, onPassword }: EmailLoginProps) {
  const { translate: t } = useLogin();
  const submission = useSubmission();
  const [challenge, setChallenge] = useState<EmailCodeChallenge>();

  // The submission outlives the code step, so it is reset as well; a failure about the code would
  // otherwise still be held when the address form returns.
  const leave = () => {
    submission.reset();
    setChallenge(undefined);
  };

  if (challenge) {
    return (
      <CodeStep
        address={challenge.email}
        challenge={challenge}
        submission={submission}
        submitLabel={t("login.submit")}
        onVerify={(code) => port.verifyCode(challenge, code)}
        onResend={async () => {
          // Uses the address of the challenge rather than the text of the field, so the new code
          // goes where the first one was meant to go.
          const next = await port.requestCode(challenge.email, "resend");
          // The user may have gone back while the request was running. Then `shown` is undefined
          // and stays so, and the late answer doesn't reopen the code step.
          setChallenge((shown) => shown && next);
        }}
        back={{ label: t("login.code.otherAddress"), onBack: leave }}
      />
    );
  }
  const { failure } = submission;
  return (
    <LoginStep
      title={t("login.title")}
      intro={t("login.email.intro")}
      notice={notice}
      submitLabel={t("login.email.submit")}
      submission={submission}
      onSubmit={async () => setChallenge(await port.requestCode(account))}
      otherWay={onPassword && { label: t("login.password.instead"), onChoose: onPassword }}
    >
      <Field label={t("login.email.label")} error={failure?.field === "account" ? failure.text : undefined}>
        <Input
          type="email"
          name="email"
          autoComplete="username"
          autoFocus
          placeholder="name@example.com"
          value={account}
          onChange={(event) => onAccountChange(event.target.value)}
        />
      </Field>
    </LoginStep>
  );
}
