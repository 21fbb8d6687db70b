import type { DialogRequest, DialogRequests } from "../../os/dialogs/contract.ts";

declare const shellAsk: (question: string) => void;

const waiting = new Map<number, PromiseWithResolvers<unknown>>();
let lastId = 0;

type Answer<Name extends DialogRequest> = Promise<Awaited<ReturnType<DialogRequests[Name]>>>;

export function ask<Name extends DialogRequest>(
  name: Name,
  ...values: Parameters<DialogRequests[Name]>
): Answer<Name> {
  const id = ++lastId;
  const answer = Promise.withResolvers<unknown>();
  waiting.set(id, answer);
  shellAsk(JSON.stringify({ id, name, values }));
  return answer.promise as Answer<Name>;
}

/** Called by the shell. */
export function answer(id: number, value: unknown, failure?: string): void {
  const { resolve, reject } = waiting.get(id) ?? {};
  waiting.delete(id);
  if (failure === undefined) resolve?.(value);
  else reject?.(new Error(failure));
}
