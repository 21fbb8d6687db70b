import { useRef, useState } from "react";

interface ActionState<Name, Failure> {
  readonly running?: Name;
  /** What to say of what went wrong last. */
  readonly failure?: Failure;
}

/** What the user has asked for, one thing at a time, and what went wrong with it. */
export function useAction<Name extends string, Failure = string>() {
  const [state, setState] = useState<ActionState<Name, Failure>>({});
  const current = useRef<symbol>(undefined);

  const run = async (
    name: Name,
    action: () => Promise<unknown>,
    describe: (failure: unknown) => Failure,
  ): Promise<void> => {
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
