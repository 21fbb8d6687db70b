import type { QuickCreateMode } from "@corvane/client-sdk/quickCreate/records.ts";
import { isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";

/** How a member created their last task, which is how the next one starts. */
export interface RememberedSelection {
  readonly mode: QuickCreateMode;
  readonly workerId: string | undefined;
}

const storageKey = (scope: string) => `cvn.quick-create.selection.v1:${scope}`;

export function readRememberedSelection(scope: string): RememberedSelection {
  const stored = parseJson(localStorage.getItem(storageKey(scope)) ?? "");
  const workerId = valueAt(stored, "workerId");
  return {
    mode: valueAt(stored, "mode") === "manual" ? "manual" : "agent",
    workerId: isString(workerId) ? workerId : undefined,
  };
}

export function rememberSelection(scope: string, selection: RememberedSelection): void {
  try {
    localStorage.setItem(storageKey(scope), JSON.stringify(selection));
  } catch {
    // A full storage only costs the convenience.
  }
}
