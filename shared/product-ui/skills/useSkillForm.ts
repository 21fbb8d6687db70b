import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { skillOperationError } from "./errors.ts";

interface SkillFormOptions {
  readonly successMessage: string;
  readonly onClose: () => void;
  readonly skillName?: string;
}

/** Props for a `FormDialog` that closes on success, and keeps its input and says why after a failure. */
export function useSkillForm(
  submit: () => Promise<unknown>,
  { successMessage, onClose, skillName }: SkillFormOptions,
) {
  const t = useTranslate();
  const { mutate, isPending, failure } = useMutation(submit, {
    successMessage,
    inlineError: true,
    onSuccess: onClose,
  });
  return {
    busy: isPending,
    error: failure && skillOperationError(failure.error, t, skillName),
    onSubmit: mutate,
    onClose,
  };
}
