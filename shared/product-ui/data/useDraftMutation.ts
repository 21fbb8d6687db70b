import { useCallback, useEffect, useRef } from "react";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { forgetRequestId, requestIdOf, sendDraft, useSendingDraft } from "./drafts.ts";
import { errorMessage } from "./errorMessage.ts";
import { useMutation, type Mutation, type MutationOptions } from "./useMutation.ts";

/** True once the page is left: what it would show itself has to be said elsewhere. */
export function useIsLeft() {
  const isLeft = useRef(false);
  useEffect(() => {
    isLeft.current = false;
    return () => void (isLeft.current = true);
  }, []);
  return isLeft;
}

/**
 * A mutation that sends the draft of the key. It is pending wherever the draft is shown, also after a return to it. What adds
 * something new passes the request's id on, so that another try after a lost response adds nothing twice.
 */
export function useDraftMutation<Input = void, Result = unknown>(
  key: string,
  perform: (input: Input, requestId: string) => Promise<Result>,
  options: Omit<MutationOptions<Input, Result>, "concurrent"> = {},
): Mutation<Input> {
  const t = useTranslate();
  const isLeft = useIsLeft();
  async function performOnce(input: Input): Promise<Result> {
    const result = await perform(input, requestIdOf(key, input));
    forgetRequestId(key);
    return result;
  }
  const mutation = useMutation(performOnce, {
    ...options,
    onError(error, input) {
      if (options.inlineError && isLeft.current) productToast.error(errorMessage(error, options.errors, t));
      options.onError?.(error, input);
    },
  });
  const { run: send } = mutation;
  const run = useCallback(
    async (input: Input) => (await sendDraft(key, () => send(input), input)) ?? false,
    [key, send],
  );
  const pendingInputs = (useSendingDraft(key) ?? []) as readonly Input[];
  return {
    ...mutation,
    run,
    mutate: useCallback((input: Input) => void run(input), [run]),
    pendingInputs,
    isPending: pendingInputs.length > 0,
  };
}
