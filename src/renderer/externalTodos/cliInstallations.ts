/*
 * Remembers from where on the window a sign-in was begun, and turns the progress of an
 * installation into a task with that origin. `beginOstrelAuthorization` keeps a request while its
 * call runs, and the subscription looks it up when progress for the same actor, workspace and
 * application arrives. Both share the maps of this module, so an installation reported after the
 * call has ended finds no origin. Components read the tasks through the hook and remove each one
 * once its origin has been used.
 */
import type { ExternalTodoAuthorizationResult } from "@corvane/client-sdk/externalTodos/records.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createSignal } from "@corvane/product-ui/data/signal.ts";
import type { ScreenPoint } from "@corvane/product-ui/externalTodos/LoginNotices.tsx";
import { useSyncExternalStore } from "react";
import type { OstrelCliInstallationProgress } from "../../bridge/shell/app.ts";

/**
 * Signing in may need the platform's command-line tool, which the companion then installs in its
 * conversation. This keeps where on the window that began, for the message that flies from there.
 */

export interface OstrelCliInstallationTask {
  readonly progress: OstrelCliInstallationProgress;
  readonly origin: ScreenPoint;
}

interface PendingRequest {
  readonly origin?: ScreenPoint | undefined;
  readonly openHome?: (() => void) | undefined;
}

/**
 * One shared array, because `useSyncExternalStore` compares snapshots by identity. A fresh `[]`
 * for each read would look like a change and render without end.
 */
const NO_TASKS: readonly OstrelCliInstallationTask[] = [];
const tasks = new Map<string, readonly OstrelCliInstallationTask[]>();
const requests = new Map<string, PendingRequest>();
const { emit, subscribe } = createSignal();

/**
 * JSON keeps the parts apart: "a" with "bc" and "ab" with "c" would be the same key if they were
 * just joined.
 */
const keyOf = (...ids: readonly string[]) => JSON.stringify(ids);

interface AuthorizationSettings {
  readonly beginExternalTodoAuthorization: (
    workspaceId: string,
    applicationId: string,
    locale: Locale,
  ) => Promise<ExternalTodoAuthorizationResult>;
}

/** A second click joins the sign-in that is already running. */
export async function beginOstrelAuthorization(
  settings: AuthorizationSettings,
  actorId: string,
  workspaceId: string,
  applicationId: string,
  locale: Locale,
  origin?: ScreenPoint,
  openHome?: () => void,
): Promise<ExternalTodoAuthorizationResult> {
  const key = keyOf(actorId, workspaceId, applicationId);
  const begin = () => settings.beginExternalTodoAuthorization(workspaceId, applicationId, locale);
  // The settings are asked again, but nothing is registered, so the origin and the way home of the
  // first click stay in force.
  if (requests.has(key)) return begin();
  const request = { origin, openHome };
  requests.set(key, request);
  try {
    return await begin();
  } finally {
    // Removes only the entry this call has made, never one that has since taken its place.
    if (requests.get(key) === request) requests.delete(key);
  }
}

export function subscribeOstrelCliInstallationTasks(
  onProgress: (listener: (progress: OstrelCliInstallationProgress) => void) => () => void,
  actorId: string,
  workspaceId: string,
): () => void {
  const scope = keyOf(actorId, workspaceId);
  const unsubscribe = onProgress((progress) => {
    if (progress.actorId !== actorId || progress.workspaceId !== workspaceId) return;
    const known = tasks.get(scope) ?? NO_TASKS;
    // Progress may be reported repeatedly for one installation. Once its id is among the tasks,
    // further reports change nothing and don't open the home again.
    if (progress.status !== "installing" || known.some((task) => task.progress.id === progress.id)) return;
    const request = requests.get(keyOf(actorId, workspaceId, progress.applicationId));
    // Without an origin there is no task to show, though the home is still opened if the request
    // has a way to do so.
    if (request?.origin) tasks.set(scope, [...known, { progress, origin: request.origin }]);
    request?.openHome?.();
    emit();
  });
  // The tasks go with the subscription, and the signal makes their readers drop them too.
  return () => {
    unsubscribe();
    tasks.delete(scope);
    emit();
  };
}

export const useOstrelCliInstallationTasks = (
  actorId: string,
  workspaceId: string,
): readonly OstrelCliInstallationTask[] =>
  useSyncExternalStore(subscribe, () => tasks.get(keyOf(actorId, workspaceId)) ?? NO_TASKS);

export function consumeOstrelCliInstallationOrigin(actorId: string, workspaceId: string, id: string): void {
  const scope = keyOf(actorId, workspaceId);
  const known = tasks.get(scope);
  if (!known) return;
  // Builds a new array instead of changing the old one, so that readers notice the difference by
  // identity.
  tasks.set(
    scope,
    known.filter(({ progress }) => progress.id !== id),
  );
  emit();
}
