import { useMutation, type MutationOptions } from "../data/useMutation.ts";
import { AGENTS } from "./context.ts";
import { WORKER_ERRORS } from "./errors.ts";

/** What every write of these screens has in common: they reload, whether it succeeded or not. */
export const agentsWrite = { invalidates: [[AGENTS]], errors: WORKER_ERRORS } as const;

export const useWrite = <Input = void, Result = unknown>(
  perform: (input: Input) => Promise<Result>,
  options?: MutationOptions<Input, Result>,
) => useMutation(perform, { ...agentsWrite, ...options });
