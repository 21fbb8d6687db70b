/*
 * Leads a user who has forgotten the password through three screens: the account name, the code
 * sent for it, and a new password. Which screen shows follows from two pieces of state, the
 * challenge that the port returned and the code that it accepted, so going on sets one and going
 * back clears it. The three screens share one submission, and with it one failure. The last one
 * changes the password and then signs in with it.
 */
import type { LoginPolicy, RecoveryChallenge } from "@corvane/client-sdk/passwordLogin/types.ts";
import { useState } from "react";
import { AccountField } from "./AccountField.tsx";
import { CodeStep } from "./CodeStep.tsx";
import { useLogin, useSubmission } from "./loginContext.ts";
import { LoginStep } from "./LoginStep.tsx";
import { NewPasswordStep } from "./NewPasswordStep.tsx";
import type { PasswordLoginPort, RememberChoice } from "./ports.ts";

interface PasswordRecoveryProps {
  readonly port: PasswordLoginPort;
  readonly policy: LoginPolicy | undefined;
  readonly account: string;
  readonly onAccountChange: (account: string) => void;
  readonly remember: RememberChoice;
  readonly onBack: () => void;
  /** The password is new, but the user still has to sign in with it. */
  readonly onRecovered: () => void;
}

/** The account, the code that its address got, and a new password, which signs in at once. */
export function PasswordRecovery({
  port,
  policy,
  account,
  onAccountChange,
  remember,
  onBack,
  onRecovered,
}: PasswordRecoveryProps) {
  const { translate: t, describe } = useLogin();
  const submission = useSubmission();
  const { failure, reset } = submission;
  const [challenge, setChallenge] = useState<RecoveryChallenge>();
  const [proof, setProof] = useState<string>();
  // The port gets the trimmed name both for the recovery and for the login after it; the field
  // keeps what was typed.
  const username = account.trim();

  const request = async () => {
    // In an async function this becomes a rejection, which failures.ts ties to the account field.
    // A name of nothing but spaces ends here too.
    if (username === "") throw new Error("ACCOUNT_MISSING");
    return port.requestRecovery(username);
  };
  const leaveCode = () => {
    // Without the reset, a failure from the code or password screen would still be in the
    // submission that the account screen shows.
    reset();
    setProof(undefined);
    setChallenge(undefined);
  };

  // Has to come before the plain challenge check, which is also true at this point and would keep
  // the user on the code screen.
  if (challenge && proof !== undefined) {
    const complete = async (newPassword: string) => {
      try {
        await port.completeRecovery(challenge.challengeId, proof, newPassword);
      } catch (error) {
        // Choosing a password can take longer than the code is good for.
        if (describe(error).field === "code") setProof(undefined);
        // Thrown on so that the shared submission records it. With the proof cleared, the code
        // screen comes back for the same challenge and gets that failure.
        throw error;
      }
      // From here on the new password is in force, so a failure must not look like a failed
      // recovery. Hence the second try block.
      try {
        const result = await port.login(
          { username, password: newPassword },
          { account: remember.account ?? false, password: remember.password ?? false },
        );
        if (result === "CHANGE_REQUIRED") onRecovered();
      } catch {
        // Whatever stands in the way, the password login knows how to deal with it.
        onRecovered();
      }
    };
    return (
      <NewPasswordStep
        intro={t("login.recovery.newPassword")}
        account={username}
        policy={policy}
        submission={submission}
        onSubmit={complete}
        onBack={leaveCode}
      />
    );
  }
  if (challenge) {
    return (
      <CodeStep
        address={challenge.maskedEmail}
        challenge={challenge}
        submission={submission}
        submitLabel={t("login.continue")}
        onVerify={async (code) => {
          // The code is kept only once this resolves, since completeRecovery needs it again. A
          // rejection leaves the user on the code screen.
          await port.verifyRecovery(challenge.challengeId, code);
          setProof(code);
        }}
        onResend={async () => {
          const next = await request();
          // If the user has gone back while the request ran, the challenge is undefined and stays
          // so; a late answer doesn't reopen the code screen.
          setChallenge((shown) => shown && next);
        }}
        back={{ label: t("login.recovery.otherAccount"), onBack: leaveCode }}
      />
    );
  }
  return (
    <LoginStep
      title={t("login.recovery.title")}
      intro={t("login.recovery.intro")}
      back={{ label: t("login.back"), onBack }}
      submitLabel={t("login.email.submit")}
      submission={submission}
      onSubmit={async () => setChallenge(await request())}
    >
      <AccountField account={account} onAccountChange={onAccountChange} failure={failure} autoFocus />
    </LoginStep>
  );
}
