/**
 * Which conversations' queues go on by themselves. It lasts as long as the window: its page may be loaded anew at any
 * moment, but after a restart nothing is sent unasked.
 */
import { parseJson } from "@corvane/client-sdk/validation/values.ts";

const keyOf = (scope: string) => `cvn.workbench.queues.v1:${scope}`;

export function readGoingQueues(scope: string): readonly string[] {
  const stored = parseJson(sessionStorage.getItem(keyOf(scope)) ?? "");
  return Array.isArray(stored) ? stored.map(String) : [];
}

export function keepGoingQueues(scope: string, draftKeys: readonly string[]): void {
  const key = keyOf(scope);
  const next = JSON.stringify(draftKeys);
  if (next === (sessionStorage.getItem(key) ?? "[]")) return;
  try {
    if (draftKeys.length > 0) sessionStorage.setItem(key, next);
    else sessionStorage.removeItem(key);
  } catch {
    // With a full storage, a page that is loaded anew asks whether to go on.
  }
}
