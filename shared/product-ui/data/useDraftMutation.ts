import { useCallback } from "react";
import { forgetRequestId, requestIdOf, sendDraft, useSendingDraft } from "./drafts.ts";
import { useMutation, type Mutation, type MutationOptions } from "./useMutation.ts";

/**
 * A mutation that sends the draft of the key. It is pending wherever the draft is shown, also after a return to it. What adds
 * something new passes the request's id on, so that another try after a lost response adds nothing twice.
 */
export function useDraftMutation<Input = void, Result = unknown>(
  key: string,
  perform: (input: Input, requestId: string) => Promise<Result>,
  options: Omit<MutationOptions<Input, Result>, "concurrent"> = {},
): Mutation<Input> {
  async function performOnce(input: Input): Promise<Result> {
    const result = await perform(input, requestIdOf(key, input));
    forgetRequestId(key);
    return result;
  }
  const mutation = useMutation(performOnce, options);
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
