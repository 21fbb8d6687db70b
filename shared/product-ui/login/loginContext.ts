/*
 * Hands the login forms their translation and failure wording through a context, and wraps a
 * mutation so that a step can run named actions and read the failure as text. Both hooks throw
 * outside a LoginContext provider.
 */
import type { Translate } from "@corvane/localization";
import { createContext, use, useMemo } from "react";
import { useMutation } from "../data/useMutation.ts";
import type { LoginFailure } from "./failures.ts";

interface LoginContextValue {
  readonly translate: Translate;
  readonly describe: (failure: unknown) => LoginFailure;
}

export const LoginContext = createContext<LoginContextValue | undefined>(undefined);

export function useLogin(): LoginContextValue {
  const value = use(LoginContext);
  if (!value) throw new Error("LOGIN_CONTEXT_MISSING");
  return value;
}

/** What the user has sent in a step of the login. */
export function useSubmission() {
  const { describe } = useLogin();
  const { run, pendingInputs, failure, reset } = useMutation(
    (input: { name: string; perform: () => Promise<unknown> }) => input.perform(),
    { inlineError: true },
  );
  // Only the first pending action gives its name here; undefined means that nothing runs. An
  // action without a name counts as "submit".
  return {
    running: pendingInputs[0]?.name,
    failure: useMemo(() => failure && describe(failure.error), [failure, describe]),
    run: (perform: () => Promise<unknown>, name = "submit") => run({ name, perform }),
    reset,
  };
}

export type Submission = ReturnType<typeof useSubmission>;
