import { useRef, useState } from "react";

interface ActionState<Name> {
  readonly running?: Name;
  /** The sentence for what went wrong last. */
  readonly failure?: string;
}

/** What the user has asked for, one thing at a time, and what went wrong with it. */
export function useAction<Name extends string>() {
  const [state, setState] = useState<ActionState<Name>>({});
  const isRunning = useRef(false);

  const run = async (
    name: Name,
    action: () => Promise<unknown>,
    describe: (failure: unknown) => string,
  ): Promise<void> => {
    if (isRunning.current) return;
    isRunning.current = true;
    setState({ running: name });
    try {
      await action();
      setState({});
    } catch (failure) {
      setState({ failure: describe(failure) });
    }
    isRunning.current = false;
  };
  return { ...state, run };
}
