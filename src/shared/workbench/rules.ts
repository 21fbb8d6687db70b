/*
 * Holds pure rules on models, history and session states. A message's model is the previous one if
 * still offered, otherwise the marked default, otherwise the first model listed. The state rules
 * name the finished states, so a state they don't list counts as unfinished.
 */
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";

interface ModelChoice<Provider extends string> {
  readonly provider: Provider;
  readonly model: string;
}

interface AvailableProvider<Provider extends string> {
  readonly provider: Provider;
  readonly models: readonly string[];
  readonly isDefault: boolean;
  readonly defaultModel?: string | null;
}

/**
 * Falls back to the first option when none is marked, and gives `undefined` for an empty list.
 */
export const defaultWorkbenchModelOption = <Option extends { readonly isDefault: boolean }>(
  options: readonly Option[],
): Option | undefined => options.find(({ isDefault }) => isDefault) ?? options[0];

export function defaultAvailableWorkbenchModel<Provider extends string>(
  providers: readonly AvailableProvider<Provider>[],
): ModelChoice<Provider> | undefined {
  // A model is marked only if its provider is the default and names it. With A offering "a" and
  // default provider B offering "b" and "c", a default of "c" gives B's "c"; a default B no longer
  // offers marks nothing, so A's "a" is taken.
  const option = defaultWorkbenchModelOption(
    providers.flatMap(({ provider, models, isDefault, defaultModel }) =>
      models.map((model) => ({ provider, model, isDefault: isDefault && model === defaultModel })),
    ),
  );
  return option && { provider: option.provider, model: option.model };
}

/** A continued conversation keeps its model for as long as the workspace offers it. */
export function availableMessageWorkbenchModel<Provider extends string>(
  providers: readonly AvailableProvider<Provider>[],
  previous?: ModelChoice<Provider>,
): ModelChoice<Provider> | undefined {
  const isOffered =
    previous &&
    providers.some(
      ({ provider, models }) => provider === previous.provider && models.includes(previous.model),
    );
  return isOffered ? previous : defaultAvailableWorkbenchModel(providers);
}

/** The history of a session summary on the home page: its last user message. */
export function workbenchHomeConversationHistory(
  history: readonly StructuredHistoryEntry[],
): StructuredHistoryEntry[] {
  const last = history.findLast(({ kind }) => kind === "user-message");
  return last ? [last] : [];
}

const FINISHED_STATES: ReadonlySet<WorkbenchSessionState> = new Set([
  "completed",
  "completed_degraded",
  "cancelled",
  "failed",
  "restored",
]);

/** A session that merely waits can still use the user's personal skills. */
export const skillCleanupHasActiveTask = (
  sessions: readonly { readonly state: WorkbenchSessionState }[],
): boolean => sessions.some(({ state }) => !FINISHED_STATES.has(state));

/**
 * "restored" isn't in this list, unlike in `FINISHED_STATES`, so a restored session gives true
 * here.
 */
export const workbenchSessionMayHavePendingPermission = (state: string): boolean =>
  !["completed", "completed_degraded", "cancelled", "failed"].includes(state);
