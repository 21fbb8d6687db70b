import type { Translate } from "@corvane/localization";
import { createContext, use } from "react";
import { useAction } from "../start/useAction.ts";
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
  const action = useAction<string, LoginFailure>();
  return {
    ...action,
    run: (perform: () => Promise<unknown>, name = "submit") => action.run(name, perform, describe),
  };
}

export type Submission = ReturnType<typeof useSubmission>;
