/*
 * Sends requests to the shell as JSON and returns a promise for each, which settles when the shell
 * calls respond() with the same id.
 */
import type { DialogRequest, DialogRequests } from "../../os/dialogs/contract.ts";

declare const shellRequest: (request: string) => void;

const waiting = new Map<number, PromiseWithResolvers<unknown>>();
let lastId = 0;

type Result<Name extends DialogRequest> = Promise<Awaited<ReturnType<DialogRequests[Name]>>>;

export function invoke<Name extends DialogRequest>(
  name: Name,
  ...values: Parameters<DialogRequests[Name]>
): Result<Name> {
  const id = ++lastId;
  const response = Promise.withResolvers<unknown>();
  waiting.set(id, response);
  shellRequest(JSON.stringify({ id, name, values }));
  return response.promise as Result<Name>;
}

/** Called by the shell. */
export function respond(id: number, value: unknown, failure?: string): void {
  // An id that isn't waiting, such as one already answered, gives neither function, and the call
  // does nothing.
  const { resolve, reject } = waiting.get(id) ?? {};
  waiting.delete(id);
  if (failure === undefined) resolve?.(value);
  else reject?.(new Error(failure));
}
