import type { Translate } from "@corvane/localization";
import { createContext, use, useRef, useState } from "react";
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

/** What the user has asked for, one thing at a time, and what went wrong with it. */
export function useSubmission() {
  const { describe } = useLogin();
  const [state, setState] = useState<{ running?: string; failure?: LoginFailure }>({});
  const current = useRef<symbol>(undefined);

  const run = async (action: () => Promise<unknown>, name = "submit") => {
    if (current.current) return;
    const mine = Symbol(name);
    current.current = mine;
    const end = (next: typeof state) => {
      if (current.current !== mine) return;
      current.current = undefined;
      setState(next);
    };
    setState({ running: name });
    try {
      await action();
      end({});
    } catch (failure) {
      end({ failure: describe(failure) });
    }
  };
  /** For a user who goes back: whatever is still running has no say any more. */
  const reset = () => {
    current.current = undefined;
    setState({});
  };
  return { ...state, run, reset };
}

export type Submission = ReturnType<typeof useSubmission>;
