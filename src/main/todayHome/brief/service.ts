/*
 * Serves the page's brief requests on the host: agent conversations, news and weather are handled
 * here, while writing is passed to a generation module loaded on first use. Each source call first
 * settles who the owner is and compares that with the signed-in state again after waiting, so a
 * result never reaches a member who has since switched. News and weather are cached per owner and
 * selection, failures for a shorter time. The generation module gets a shared core holding the
 * same identity checks, fetch and execution clients.
 */
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type {
  TodayAgentConversation,
  TodayAgentSourceSnapshot,
} from "@corvane/client-sdk/todayHome/brief/agentSources.ts";
import {
  createTodayBriefExecutionClient,
  readTodayBriefHttpFailure,
  type TodayBriefExecutionClient,
  type TodayBriefExecutionRef,
} from "@corvane/client-sdk/todayHome/brief/execution.ts";
import {
  normalizeTodayNewsSearchContext,
  type TodayNewsResult,
  type TodayNewsSearchContext,
} from "@corvane/client-sdk/todayHome/brief/news.ts";
import {
  loadTodayBriefWeather,
  type TodayBriefWeather,
} from "@corvane/client-sdk/todayHome/brief/weather.ts";
import type { DesktopAuthState, SignedInState } from "../../../shared/identity/authState.ts";
import { identityChanged } from "../../identity/ownerAccess.ts";
import { unavailable } from "../../requestRows.ts";
import type {
  DesktopTodayBriefService,
  TodayBriefCore,
  TodayBriefGeneration,
  TodayBriefLocalFiles,
  TodayBriefMemoryPort,
} from "./core.ts";
import { describeBriefFailure } from "./failureRecord.ts";

export interface TodayBriefServiceOptions extends Pick<TodayBriefCore, "identity" | "baseUrl" | "client"> {
  /** Whatever reaches the control plane and the weather service. */
  readonly fetchImpl: typeof fetch;
  /**
   * Without it the page gets an empty snapshot and the member's consent isn't asked for.
   */
  readonly agentSources?: {
    load(owner: WorkbenchOwnerScope, purpose: "brief"): Promise<TodayAgentSourceSnapshot>;
  };
  /** Reads further into the pages behind a search's answer. */
  readonly researchNews: (
    answer: unknown,
    context: TodayNewsSearchContext,
    signal: AbortSignal,
  ) => Promise<TodayNewsResult>;
  readonly weatherUrl: string;
  readonly memoryPort?: TodayBriefMemoryPort;
  readonly localFiles?: TodayBriefLocalFiles;
  readonly reportGenerationFailure?: (failure: Error) => void;
  readonly reportGenerationDiagnostic?: (event: object) => void;
  /** The calls to the model, which are loaded when the first of them is made. */
  readonly generation?: (core: TodayBriefCore) => Promise<TodayBriefGeneration>;
  /**
   * Milliseconds since the epoch; sets cache expiry and the news deadline.
   */
  readonly now?: () => number;
}

/**
 * What a source call remembers of its start. A later reading with another selection version means
 * the member has switched, even if the ids look the same.
 */
interface SourceOwner {
  readonly owner: WorkbenchOwnerScope;
  readonly selectionVersion: number;
  readonly locale: string;
}

/**
 * Usable only while `until` is later than now; at the very moment it is over.
 */
interface Expiring<Value> {
  readonly value: Value;
  readonly until: number;
}

const MINUTE_MS = 60_000;
const KEPT_MS = 15 * MINUTE_MS;
/**
 * Covers the search and the further reading of pages together.
 */
const NEWS_LIMIT_MS = 90_000;
const MAX_CACHED_NEWS = 20;

const NO_AGENTS: TodayAgentSourceSnapshot = { providers: [], conversations: [], memories: [] };

/** What of a conversation leaves the computer. */
const uploadedPart = ({ id, origin, title, updatedAt, excerpt, userExcerpt }: TodayAgentConversation) => ({
  id,
  origin,
  title,
  updatedAt,
  excerpt,
  userExcerpt,
});

/**
 * The host's side of the daily brief. The page names no tenant, address or token: all of them follow from who is
 * signed in, which is checked again after every wait.
 */
export function createDesktopTodayBriefService({
  identity,
  client,
  fetchImpl,
  agentSources,
  researchNews,
  weatherUrl,
  reportGenerationFailure,
  generation,
  now = Date.now,
  ...options
}: TodayBriefServiceOptions): DesktopTodayBriefService {
  // Takes off one trailing slash, since paths are appended with their own.
  const baseUrl = options.baseUrl.replace(/\/$/, "");
  const newsCache = new Map<string, Expiring<TodayNewsResult>>();
  // A single entry: weather for another owner or selection replaces it.
  let weatherCache: (Expiring<TodayBriefWeather | undefined> & { readonly key: string }) | undefined;

  // Undefined when nobody is signed in or the member doesn't belong to the workspace.
  const tenantOf = (state: DesktopAuthState, workspaceId: string) =>
    state.authenticated ? state.workspaces.find(({ id }) => id === workspaceId)?.tenantId : undefined;

  // The page's ids are only compared, never believed: the tenant is looked up in the signed-in
  // state, and a mismatch in member or current workspace throws.
  async function sourceOwner(workspaceId: string, actorId: string): Promise<SourceOwner> {
    const state = await identity.status();
    if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
    const tenantId = tenantOf(state, workspaceId);
    if (tenantId === undefined || state.actorId !== actorId || state.currentWorkspaceId !== workspaceId)
      throw identityChanged();
    const { selectionVersion, locale } = state;
    return { owner: { tenantId, workspaceId, actorId }, selectionVersion, locale };
  }

  async function assertSourceOwner(workspaceId: string, actorId: string, version: number): Promise<void> {
    if ((await sourceOwner(workspaceId, actorId)).selectionVersion !== version) throw identityChanged();
  }

  // Stricter than the owner check alone, for it also compares language, selection and tenant with
  // the state the work began with.
  async function assertBriefIdentity(workspaceId: string, state: SignedInState, tenantId: string) {
    const current = await identity.status();
    const isSame =
      current.authenticated &&
      current.actorId === state.actorId &&
      current.locale === state.locale &&
      current.selectionVersion === state.selectionVersion &&
      current.currentWorkspaceId === workspaceId &&
      tenantOf(current, workspaceId) === tenantId;
    if (!isSame) throw identityChanged();
  }

  async function executionFor(
    workspaceId: string,
    actorId: string,
    ref: TodayBriefExecutionRef | undefined,
  ): Promise<TodayBriefExecutionClient | undefined> {
    if (!ref) return undefined;
    return createTodayBriefExecutionClient({
      baseUrl,
      workspaceId,
      ref,
      surface: "desktop",
      fetch: fetchImpl,
      // Checks the member at the time of each token, as an execution can go on long after it was
      // created.
      async bearer() {
        await sourceOwner(workspaceId, actorId);
        return identity.loadAccessToken();
      },
    });
  }

  // The options are spread first, so the trimmed base address replaces the raw one.
  const core: TodayBriefCore = {
    ...options,
    identity,
    baseUrl,
    client,
    fetchImpl,
    assertBriefIdentity,
    executionFor,
    // Describing the failure happens inside the try as well, so neither that nor the reporter can
    // hide the original error.
    reportFailure(stage, error) {
      try {
        reportGenerationFailure?.(new Error(describeBriefFailure(stage, error)));
      } catch {
        // The caller's own failure is what counts.
      }
    },
  };

  async function searchNews(context: TodayNewsSearchContext, current: SourceOwner): Promise<TodayNewsResult> {
    const { tenantId, workspaceId, actorId } = current.owner;
    const verify = async () => {
      const { owner, selectionVersion, locale } = await sourceOwner(workspaceId, actorId);
      const isSame =
        owner.tenantId === tenantId &&
        selectionVersion === current.selectionVersion &&
        locale === current.locale;
      if (!isSame) throw identityChanged();
    };
    // The token is loaded before the check, so a switch during loading is noticed before the token
    // is sent.
    const bearer = await identity.loadAccessToken();
    await verify();
    const execution = await executionFor(workspaceId, actorId, context.execution);
    const limit = AbortSignal.timeout(NEWS_LIMIT_MS);
    // Under an execution the search also stops when that execution's signal does, such as before
    // the 90 seconds are up.
    const signal = execution ? AbortSignal.any([limit, execution.signal]) : limit;
    const address = `/v1/tenants/${encodeURIComponent(tenantId)}/workspaces/${encodeURIComponent(workspaceId)}`;
    // The deadline header is now plus 90000 milliseconds, so at 1000000 it says 1090000. It is
    // sent only under an execution, whose own fetch is then used.
    const response = await (execution?.fetch ?? fetchImpl)(`${baseUrl}${address}/today-news:search`, {
      method: "POST",
      headers: {
        Authorization: `Bearer ${bearer}`,
        "Content-Type": "application/json",
        ...(execution && { "X-Corvane-Brief-Deadline": String(now() + NEWS_LIMIT_MS) }),
      },
      body: JSON.stringify(context),
      cache: "no-store",
      signal,
    });
    await verify();
    // Under an execution the failure's details are read from the response for whoever works under
    // it; otherwise one fixed code is enough.
    if (!response.ok) {
      throw execution ? await readTodayBriefHttpFailure(response) : new Error("TODAY_NEWS_SEARCH_FAILED");
    }
    const answer: unknown = await response.json();
    await verify();
    const result = await researchNews(answer, context, signal);
    await verify();
    return result;
  }

  const sources: Pick<DesktopTodayBriefService, "loadAgentSources" | "loadNews" | "loadWeather"> = {
    async loadAgentSources(workspaceId, actorId, purpose = "brief") {
      // Comes before the early return, so a wrong member gets an error and not an empty snapshot.
      const { owner, selectionVersion } = await sourceOwner(workspaceId, actorId);
      if (!agentSources || purpose !== "brief") return NO_AGENTS;
      const verify = () => assertSourceOwner(workspaceId, actorId, selectionVersion);
      const bearer = await identity.loadAccessToken();
      await verify();
      const consent = await client.getBriefAgentHistoryV1(workspaceId, bearer);
      // Nothing on the computer is read until consent is known to be given.
      if (!consent.enabled) return NO_AGENTS;
      await verify();
      const snapshot = await agentSources.load(owner, purpose);
      await verify();
      // Compared as text with what the plane holds, so a changed order or title counts as a change
      // and is uploaded.
      const conversations = JSON.stringify(snapshot.conversations.map(uploadedPart));
      // Either way the consent is read once more: it may have been withdrawn meanwhile.
      const latest =
        consent.conversations === conversations
          ? await client.getBriefAgentHistoryV1(workspaceId, bearer)
          : await client.syncBriefAgentHistoryV1(
              workspaceId,
              { version: consent.version, conversations },
              bearer,
            );
      await verify();
      // Shown only if the plane still allows it and holds exactly this text; a newer upload from
      // elsewhere gives an empty snapshot.
      const isConfirmed = latest.enabled && latest.conversations === conversations;
      // Memories found by the sources are left out of what the page gets.
      return isConfirmed ? { ...snapshot, memories: [] } : NO_AGENTS;
    },

    async loadNews(workspaceId, actorId, value) {
      const current = await sourceOwner(workspaceId, actorId);
      const context = normalizeTodayNewsSearchContext(value);
      if (context.locale !== current.locale) throw identityChanged();
      // Another run of the brief may use the same news.
      const { execution: _, ...query } = context;
      // Owner, selection version and language are part of the key, so a switch misses the cache
      // without having to clear it.
      const key = JSON.stringify([current, query]);
      const cached = newsCache.get(key);
      // Only topic searches are answered from the cache; other kinds search anew each time.
      if (context.materialKind === "topic" && cached && cached.until > now()) return cached.value;
      const result = await searchNews(context, current);
      // Drops what has expired, then the oldest entries while the cache is full. With 20 live
      // entries the first goes, 19 remain, and the new one makes 20 again.
      for (const [each, { until }] of newsCache) {
        if (until <= now() || newsCache.size >= MAX_CACHED_NEWS) newsCache.delete(each);
      }
      newsCache.set(key, { value: result, until: now() + (result.unavailable ? MINUTE_MS : KEPT_MS) });
      return result;
    },

    async loadWeather(workspaceId, actorId) {
      const { selectionVersion } = await sourceOwner(workspaceId, actorId);
      // The selection version is in the key, so coming back to a workspace after a switch asks
      // again.
      const key = [workspaceId, actorId, selectionVersion].join(":");
      if (weatherCache?.key === key && weatherCache.until > now()) return weatherCache.value;
      const weather = await loadTodayBriefWeather(fetchImpl, weatherUrl, now);
      // Checked before storing, so weather fetched across a switch is neither kept nor returned.
      const after = await identity.status();
      const isSame =
        after.authenticated &&
        after.actorId === actorId &&
        after.currentWorkspaceId === workspaceId &&
        after.selectionVersion === selectionVersion;
      if (!isSame) throw identityChanged();
      weatherCache = { key, value: weather, until: now() + (weather ? KEPT_MS : MINUTE_MS) };
      return weather;
    },
  };

  // The promise is kept, so calls that arrive during loading share one module and one core.
  let loading: Promise<TodayBriefGeneration> | undefined;
  const call =
    <const Name extends keyof TodayBriefGeneration>(name: Name) =>
    async (...values: Parameters<TodayBriefGeneration[Name]>) => {
      loading ??= (generation ?? unavailable)(core);
      // The method is called apart from its object, so generation methods can't rely on `this`.
      const method = (await loading)[name] as (...each: readonly unknown[]) => Promise<never>;
      return method(...values);
    };

  // The rest of the service only forwards by name; identity checks for those calls belong to the
  // generation module, through the core.
  return {
    ...sources,
    extractFacts: call("extractFacts"),
    synchronizeMemories: call("synchronizeMemories"),
    compose: call("compose"),
    composeHarness: call("composeHarness"),
    composeProfile: call("composeProfile"),
    composeDiary: call("composeDiary"),
    diary: call("diary"),
  };
}
