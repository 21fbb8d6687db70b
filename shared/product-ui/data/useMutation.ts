import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useDocumentTabVisible, useSurroundingTab } from "../shell/tabs/documentTab.ts";
import { errorMessage, type ErrorTexts } from "./errorMessage.ts";
import { useInvalidate, type QueryKey } from "./invalidation.ts";

export interface MutationOptions<Input, Result> {
  /** Key prefixes to reload afterwards, also after a failure: a conflict means that they are out of date. */
  readonly invalidates?: readonly QueryKey[];
  /** The write has changed nothing yet, so nothing is reloaded. */
  readonly isPostponed?: (result: Result) => boolean;
  readonly errors?: ErrorTexts | undefined;
  /** The caller shows `errorText` itself, as forms do. Otherwise a failure is shown as a toast. */
  readonly inlineError?: boolean;
  readonly successMessage?: string | undefined;
  /** Lets calls overlap, as for one action on several rows. Otherwise a call during another is ignored. */
  readonly concurrent?: boolean;
  readonly onSuccess?: (result: Result, input: Input) => void;
  readonly onError?: (error: unknown, input: Input) => void;
}

export interface Mutation<Input = void> {
  readonly mutate: (input: Input) => void;
  /** Like `mutate`, and resolves to whether the write succeeded. Never rejects. */
  readonly run: (input: Input) => Promise<boolean>;
  /** True until the invalidated queries have reloaded too. */
  readonly isPending: boolean;
  readonly pendingInputs: readonly Input[];
  /** The last call's failure, until the next call starts. */
  readonly failure: { readonly error: unknown; readonly input: Input } | undefined;
  readonly errorText: string | undefined;
  /** Clears the failure and ignores the outcome of calls in flight. */
  readonly reset: () => void;
}

/** True once the page is left: what it would show itself has to be said elsewhere. */
export function useIsLeft() {
  const isLeft = useRef(false);
  useEffect(() => {
    isLeft.current = false;
    return () => void (isLeft.current = true);
  }, []);
  return isLeft;
}

/** A write with its busy and error state. `mutate`, `run` and `reset` keep their identity. */
export function useMutation<Input = void, Result = unknown>(
  perform: (input: Input) => Promise<Result>,
  options: MutationOptions<Input, Result> = {},
): Mutation<Input> {
  const t = useTranslate();
  const invalidate = useInvalidate();
  const calls = useRef(new Set<{ readonly input: Input }>());
  const [pendingInputs, setPendingInputs] = useState<readonly Input[]>([]);
  const [failure, setFailure] = useState<Mutation<Input>["failure"]>();
  const { beginWrite } = useSurroundingTab();
  const isVisible = useDocumentTabVisible();
  const isLeft = useIsLeft();
  const latest = useRef({ perform, options, t, beginWrite, isVisible });
  useLayoutEffect(() => {
    latest.current = { perform, options, t, beginWrite, isVisible };
  });

  const run = useCallback(
    async (input: Input) => {
      const { perform, options, t, beginWrite } = latest.current;
      const active = calls.current;
      if (active.size > 0 && !options.concurrent) return false;
      const call = { input };
      const publish = () => setPendingInputs([...active].map((each) => each.input));
      active.add(call);
      publish();
      setFailure(undefined);
      const answer = beginWrite();
      let isPostponed = false;
      let isOffline = false;
      try {
        const result = await perform(input);
        answer(true);
        isPostponed = options.isPostponed?.(result) === true;
        if (!active.has(call)) return false;
        if (options.successMessage) productToast.success(options.successMessage);
        options.onSuccess?.(result, input);
        return true;
      } catch (error) {
        answer(false);
        isOffline = isNetworkConnectionFailure(error);
        if (!active.has(call)) return false;
        setFailure({ error, input });
        // Nobody sees the form once it is closed, or in a tab that isn't shown.
        if (!options.inlineError || isLeft.current || !latest.current.isVisible)
          productToast.error(errorMessage(error, options.errors, t));
        options.onError?.(error, input);
        return false;
      } finally {
        if (options.invalidates && !isPostponed) {
          const reloaded = invalidate(...options.invalidates);
          // A reload would have the member wait as long again.
          if (!isOffline) await reloaded;
        }
        active.delete(call);
        publish();
      }
    },
    [invalidate, isLeft],
  );

  return {
    mutate: useCallback((input: Input) => void run(input), [run]),
    run,
    isPending: pendingInputs.length > 0,
    pendingInputs,
    failure,
    errorText: failure && errorMessage(failure.error, options.errors, t),
    reset: useCallback(() => {
      calls.current.clear();
      setPendingInputs([]);
      setFailure(undefined);
    }, []),
  };
}
