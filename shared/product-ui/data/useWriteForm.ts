import { useMutation, type MutationOptions } from "./useMutation.ts";

interface WriteFormOptions<Result> extends Omit<MutationOptions<void, Result>, "concurrent" | "inlineError"> {
  readonly onClose: () => void;
}

/** Props for a `FormDialog` that closes on success, and keeps its input and shows the error after a failure. */
export function useWriteForm<Result>(
  submit: () => Promise<Result>,
  { onClose, onSuccess = onClose, ...options }: WriteFormOptions<Result>,
) {
  const { mutate, isPending, errorText } = useMutation(submit, { ...options, inlineError: true, onSuccess });
  return { busy: isPending, error: errorText, onSubmit: mutate, onClose };
}
