/*
 * Logs in with account and password across three screens: the form, a puzzle and a new password.
 * An open puzzle takes precedence over the new password step, and that over the form. Both the
 * form and the new password step go through begin, which either logs in at once or stores the
 * puzzle, whose answer then resumes the login with a ticket. The password stays in state
 * throughout, because each of these logins sends it again.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { CodePuzzle, LoginPolicy } from "@corvane/client-sdk/passwordLogin/types.ts";
import { useState } from "react";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { PasswordInput } from "../components/forms/PasswordInput.tsx";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { AccountField } from "./AccountField.tsx";
import { useLogin, useSubmission } from "./loginContext.ts";
import { LoginStep, type Notice } from "./LoginStep.tsx";
import { NewPasswordStep } from "./NewPasswordStep.tsx";
import type { PasswordLoginPort, RememberChoice } from "./ports.ts";
import { PuzzleStep } from "./PuzzleStep.tsx";
import { useSavedPassword } from "./savedPassword.ts";

interface PasswordLoginProps {
  readonly port: PasswordLoginPort;
  /**
   * While undefined, the box for remembering the account is shown, as only an explicit false hides
   * it.
   */
  readonly policy: LoginPolicy | undefined;
  readonly account: string;
  readonly onAccountChange: (account: string) => void;
  readonly remember: RememberChoice;
  readonly onRememberChange: (remember: RememberChoice) => void;
  readonly notice: Notice | undefined;
  readonly onForgotten: () => void;
  /** Absent where e-mail codes are switched off. */
  readonly onEmail: (() => void) | undefined;
}

interface AskedPuzzle {
  readonly asked: CodePuzzle;
  /** What the login goes on with once it is solved. */
  readonly newPassword: string | undefined;
}

/** Account and password, then a puzzle or a new password where the service asks for one. */
export function PasswordLogin({
  port,
  policy,
  account,
  onAccountChange,
  remember,
  onRememberChange,
  notice,
  onForgotten,
  onEmail,
}: PasswordLoginProps) {
  const { translate: t, describe } = useLogin();
  const submission = useSubmission();
  const { failure, reset } = submission;
  const [password, setPassword] = useState("");
  const [changing, setChanging] = useState(false);
  const [puzzle, setPuzzle] = useState<AskedPuzzle>();
  // Requests and the saved password use the trimmed name, while the field keeps the text as typed.
  const username = account.trim();
  const { canSave, saved, look, drop, forget } = useSavedPassword(port, policy, username);
  // An explicit choice wins over the default. With no choice made and a password saved, both boxes
  // are ticked; { password: false } unticks the second although one is saved.
  const shown = { account: remember.account ?? true, password: remember.password ?? saved };
  // Builds on `remember` and not on `shown`, so a box that nobody touched stays undefined and
  // keeps following its default.
  const tick = (change: RememberChoice) => onRememberChange({ ...remember, ...change });
  // A typed password takes precedence over the saved one, and so does an unticked box.
  const usesSaved = saved && shown.password && password === "";

  const logIn = async (newPassword?: string, puzzleTicket?: string) => {
    try {
      const input = {
        username,
        password,
        ...(newPassword === undefined ? {} : { newPassword }),
        ...(puzzleTicket === undefined ? {} : { puzzleTicket }),
      };
      // When the saved password is used, the one in the input is empty and the flag tells the port
      // so.
      const answer = await port.login(input, { ...shown, useSavedPassword: usesSaved });
      // CHANGE_REQUIRED opens the new password step; another answer closes it.
      setChanging(answer === "CHANGE_REQUIRED");
    } catch (error) {
      // Other failures leave `changing` alone, so a refused new password can be corrected where it
      // was typed.
      if (failureCode(error) !== "IDENTITY_PASSWORD_INVALID") throw error;
      // The current password can't be mended on the new password step, so the form comes back.
      setChanging(false);
      if (!usesSaved) throw error;
      drop();
      // Pins the box to ticked, since an untouched one follows `saved`. The password typed next is
      // then sent with the wish to remember it.
      tick({ password: true });
      throw new Error("SAVED_PASSWORD_INVALID", { cause: error });
    } finally {
      // Runs after success and failure alike, so a login that fails after a solved puzzle doesn't
      // leave the used picture on screen.
      setPuzzle(undefined);
    }
  };
  /** An account that has failed lately gets a puzzle first. */
  const begin = async (newPassword?: string) => {
    // If a puzzle is required, begin ends without a login; the new password waits beside the
    // puzzle until answerPuzzle picks it up.
    const asked = await port.requestPuzzle(username);
    if (asked.required === false) await logIn(newPassword);
    else setPuzzle({ asked, newPassword });
  };
  const submit = async () => {
    if (username === "") throw new Error("ACCOUNT_MISSING");
    // An empty field is no mistake while the saved password is in use.
    if (password === "" && !usesSaved) throw new Error("PASSWORD_MISSING");
    await begin();
  };

  // Trades the code for a ticket and spends it on the login that the puzzle held up. Failures of
  // either call arrive in the same catch.
  const answerPuzzle = async ({ asked, newPassword }: AskedPuzzle, code: string) => {
    try {
      const answer = { username, challengeId: asked.challengeId, code };
      const { puzzleTicket } = await port.verifyPuzzle(answer);
      await logIn(newPassword, puzzleTicket);
    } catch (error) {
      // Each picture is good for one answer, and each answer for one login.
      if (describe(error).field === "code") await begin(newPassword);
      // Still thrown after a new puzzle was fetched, so the user learns why the picture changed.
      // If that fetch fails, its error replaces this one.
      throw error;
    }
  };

  if (puzzle) {
    return (
      <PuzzleStep
        key={puzzle.asked.challengeId}
        puzzle={puzzle.asked}
        submission={submission}
        onAnswer={(code) => answerPuzzle(puzzle, code)}
        onAnother={() => begin(puzzle.newPassword)}
        onBack={() => {
          // The screens share the submission, so a failure from the puzzle would otherwise follow
          // the user to the next one.
          reset();
          setPuzzle(undefined);
        }}
        onEmail={onEmail}
      />
    );
  }
  if (changing) {
    return (
      <NewPasswordStep
        intro={t("login.change.intro")}
        account={username}
        policy={policy}
        submission={submission}
        onSubmit={begin}
        onBack={() => {
          reset();
          setChanging(false);
        }}
      />
    );
  }
  return (
    <LoginStep
      title={t("login.title")}
      notice={notice}
      submitLabel={t("login.submit")}
      submission={submission}
      onSubmit={submit}
      otherWay={onEmail && { label: t("login.email.instead"), onChoose: onEmail }}
    >
      <AccountField
        account={account}
        onAccountChange={onAccountChange}
        failure={failure}
        autoFocus={username === ""}
        onBlur={look}
      />
      <Field
        label={t("login.password.label")}
        aside={
          <TextButton
            onClick={() => {
              // The login after the recovery does what stands here.
              onRememberChange(shown);
              onForgotten();
            }}
          >
            {t("login.password.forgotten")}
          </TextButton>
        }
        error={failure?.field === "password" ? failure.text : undefined}
      >
        <PasswordInput
          name="password"
          autoComplete="current-password"
          autoFocus={username !== ""}
          revealLabel={t("login.password.reveal")}
          placeholder={saved && shown.password ? t("login.password.saved") : ""}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
      </Field>
      <div className="mb-4 flex flex-wrap gap-x-6 gap-y-2">
        {policy?.rememberAccountEnabled !== false && (
          <Checkbox checked={shown.account} onCheckedChange={(account) => tick({ account })}>
            {t("login.password.rememberAccount")}
          </Checkbox>
        )}
        {canSave && (
          <Checkbox
            checked={shown.password}
            onCheckedChange={(checked) => {
              // Unticking is kept as a choice and also forgets a password that is already saved.
              // Ticking saves nothing yet; the choice goes along with the next login.
              tick({ password: checked });
              if (!checked && saved) forget();
            }}
          >
            {t("login.password.rememberPassword")}
          </Checkbox>
        )}
      </div>
    </LoginStep>
  );
}
