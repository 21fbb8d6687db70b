/*
 * Loads the candidates for quick create and keeps them per workspace for a minute. A load takes
 * the caller's scope, answers from the cache or joins a running load if it can, and otherwise
 * fetches, checks the scope again and merges the result into the cache. The two maps work
 * together: an entry in loads marks a load as current, and a load whose entry is gone must not
 * write to the cache. Actor pages use the same scope checks but are not cached.
 */
import { hash } from "node:crypto";
import type { ActorPage, ActorPageRequest } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import {
  mergeQuickCreateCandidates,
  quickCreateCategories,
  type QuickCreateCandidates,
  type QuickCreateCategory,
} from "@corvane/client-sdk/quickCreate/candidates.ts";
import {
  loadQuickCreateActorPage,
  loadQuickCreateCandidates,
  QUICK_CREATE_TIMEOUT_MS,
  type CandidateContext,
} from "@corvane/client-sdk/quickCreate/loaders.ts";
import type { WorkspaceScope } from "../identity/workspaceScope.ts";
import type { WorkItemCollaborators } from "../workItems/context.ts";

const CACHE_TTL_MS = 60_000;

/** Who and what a new item can be given to, cached for each workspace as long as the login lasts. */
export function quickCreateCandidates(
  { identity, workspaceClient }: WorkItemCollaborators,
  authorize: (workspaceId: string) => Promise<WorkspaceScope>,
) {
  const cache = new Map<string, { readonly data: QuickCreateCandidates; readonly expiresAt: number }>();
  const loads = new Map<string, Promise<QuickCreateCandidates>>();

  // Removing a load does not stop its request. When it finishes it finds its entry gone and starts
  // over.
  function invalidate(workspaceId: string): void {
    cache.delete(workspaceId);
    // The colon ends the id, so "w1:" does not match a key of "w10". A Map allows deletion while
    // its keys are iterated.
    for (const key of loads.keys()) if (key.startsWith(`${workspaceId}:`)) loads.delete(key);
  }

  async function candidateContext(workspaceId: string): Promise<CandidateContext> {
    try {
      const { actorId, tenantId, bearer } = await authorize(workspaceId);
      const { sessionId } = await identity.requireSession();
      // The scope changes with the session, even for the same actor and workspace. Hashing keeps
      // the session id itself out of the keys.
      return {
        tenantId,
        workspaceId,
        bearer,
        scope: [actorId, tenantId, workspaceId, hash("sha256", sessionId)].join(":"),
      };
    } catch (failure) {
      // Whoever can no longer be authorized must not find the earlier data in the cache.
      invalidate(workspaceId);
      throw failure;
    }
  }

  async function requireSameScope({ workspaceId, scope }: CandidateContext): Promise<void> {
    if ((await candidateContext(workspaceId)).scope !== scope)
      throw new Error("QUICK_CREATE_IDENTITY_CHANGED");
  }

  async function load(workspaceId: string, category?: QuickCreateCategory): Promise<QuickCreateCandidates> {
    const context = await candidateContext(workspaceId);
    // Without a cached entry the scope counts as equal, so nothing is invalidated.
    if ((cache.get(workspaceId)?.data.scope ?? context.scope) !== context.scope) invalidate(workspaceId);
    const cached = cache.get(workspaceId);
    // With nothing cached each status is undefined, which makes this false. One failed category
    // also makes it false, so the next full load fetches again.
    const isComplete = quickCreateCategories.every(
      (name) => cached?.data.categoryStates[name]?.status === "ready",
    );
    // A request for one category always goes past the cache, which makes it a refresh.
    if (!category && cached && isComplete && cached.expiresAt > Date.now()) return cached.data;

    const keyOf = (name = "ALL") => `${workspaceId}:${context.scope}:${name}`;
    const key = keyOf(category);
    const running = loads.get(key);
    if (running) return running;
    // Its older data must not overwrite this category's.
    if (category) loads.delete(keyOf());
    const options = { timeoutMs: QUICK_CREATE_TIMEOUT_MS, category };
    const loading: Promise<QuickCreateCandidates> = loadQuickCreateCandidates(
      workspaceClient(workspaceId),
      context,
      options,
    )
      .then(async (loaded) => {
        await requireSameScope(context);
        // The entry is gone after an invalidate, or when a category load displaced a full one.
        // Loading again joins a newer run if there is one.
        if (loads.get(key) !== loading) return load(workspaceId, category);
        // Read again after the waits, so that categories which finished meanwhile are merged and
        // not lost.
        const previous = cache.get(workspaceId)?.data;
        const data = previous ? mergeQuickCreateCandidates(previous, loaded) : loaded;
        // One category renews the expiry of the whole entry.
        cache.set(workspaceId, { data, expiresAt: Date.now() + CACHE_TTL_MS });
        return category ? loaded : data;
      })
      .finally(() => loads.get(key) === loading && loads.delete(key));
    // Set before the handlers above can run, since promise callbacks wait until this synchronous
    // code has finished. They compare against this entry.
    loads.set(key, loading);
    return loading;
  }

  async function loadActorPage(workspaceId: string, request: ActorPageRequest): Promise<ActorPage> {
    const context = await candidateContext(workspaceId);
    const page = await loadQuickCreateActorPage(workspaceClient(workspaceId), context, request);
    await requireSameScope(context);
    return page;
  }

  return { load, loadActorPage, invalidate };
}
