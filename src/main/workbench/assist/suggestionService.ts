/*
 * Turns a finished conversation into one optional prompt suggestion, and answers two checks on
 * whether a session qualifies. All three public methods run inside `#withScope`, which replaces
 * any failure with a fallback, so callers see false or null and no rejection. For a suggestion,
 * the generator from the SDK builds the prompts and calls back into `#complete` for each request
 * to the model.
 */
import type { WorkbenchModelOption } from "@corvane/client-sdk/modelProviders/options.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import type {
  WorkbenchPromptSuggestionRequest,
  WorkbenchSuggestionMessage,
} from "@corvane/client-sdk/workbench/promptSuggestions.ts";
import {
  generateWorkbenchPromptSuggestion,
  WORKBENCH_PROMPT_SUGGESTION_TIMEOUT_MS,
  WorkbenchPromptSuggestionRetryableError,
} from "@corvane/client-sdk/workbench/suggestionGenerator.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { WorkspaceScope } from "../../identity/workspaceScope.ts";
import type { WorkbenchPromptSuggestionPort } from "../ports.ts";
import { completionText, type UtilityModel } from "./utilityModel.ts";

export interface CloudSessionMetadataReader {
  metadata(
    tenantId: string,
    workspaceId: string,
    sessionId: string,
    bearer: string,
  ): Promise<{ readonly state: string; readonly updatedAt: number }>;
}

/**
 * Counts the characters of the whole response body, JSON wrapping included, not just the suggested
 * text.
 */
const MAX_RESPONSE_LENGTH = 32_768;
const RETRYABLE_STATUSES = [502, 503, 504];

/** Proposes the user's next prompt after a completed turn. No operation fails: a suggestion is optional. */
export class ControlPlaneWorkbenchPromptSuggestionService implements WorkbenchPromptSuggestionPort {
  readonly #utility: UtilityModel;
  readonly #cloudSessions: CloudSessionMetadataReader | undefined;

  constructor(utility: UtilityModel, cloudSessions?: CloudSessionMetadataReader) {
    this.#utility = utility;
    this.#cloudSessions = cloudSessions;
  }

  isContextUnprotected(workspaceId: string, sessionId: string): Promise<boolean> {
    // The fallback is false, so a redaction check that fails counts as protected.
    return this.#withScope(workspaceId, false, (scope) =>
      this.#utility.isContextUnprotected(scope, sessionId),
    );
  }

  matchesCloudVersion(workspaceId: string, sessionId: string, updatedAt: number): Promise<boolean> {
    // Without a cloud session reader `metadata` stays undefined and the answer is false.
    return this.#withScope(workspaceId, false, async ({ tenantId, bearer }) => {
      const metadata = await this.#cloudSessions?.metadata(tenantId, workspaceId, sessionId, bearer);
      // The timestamps must be equal, so a session updated since the caller last saw it no longer
      // matches.
      return metadata?.state === "completed" && metadata.updatedAt === updatedAt;
    });
  }

  suggest(
    workspaceId: string,
    messages: readonly WorkbenchSuggestionMessage[],
    locale: Locale,
    model: WorkbenchPromptSuggestionRequest["model"],
    canRetry: () => Promise<boolean> = async () => false,
    purpose?: string,
  ): Promise<string | null> {
    return this.#withScope(workspaceId, null, async (scope) => {
      const option = await this.#utility.choose(scope, model);
      if (!option) return null;
      // One deadline spans all attempts, retries included. It starts only once a model has been
      // chosen, so the time spent choosing does not count.
      const signal = AbortSignal.timeout(WORKBENCH_PROMPT_SUGGESTION_TIMEOUT_MS);
      const complete = (prompt: string) => this.#complete(scope, option, prompt, signal);
      return generateWorkbenchPromptSuggestion({ messages, locale, purpose, signal, canRetry, complete });
    });
  }

  /**
   * Null means that this attempt gave no usable text. The statuses 502, 503 and 504 throw the
   * retryable error instead, which lets the generator ask `canRetry` and try again. The scope is
   * renewed per attempt, as a retry may come after a change of login.
   */
  async #complete(first: WorkspaceScope, option: WorkbenchModelOption, prompt: string, signal: AbortSignal) {
    const scope = await this.#utility.renew(first);
    if (!scope) return null;
    const response = await this.#utility.ask(scope, option, prompt, signal);
    if (!response.ok) {
      await response.body?.cancel();
      if (!RETRYABLE_STATUSES.includes(response.status)) return null;
      throw new WorkbenchPromptSuggestionRetryableError("MODEL_GATEWAY_UNAVAILABLE");
    }
    const body = await response.text();
    if (signal.aborted || body.length > MAX_RESPONSE_LENGTH) return null;
    // The login is checked once more after the body has arrived, so a reply meant for the previous
    // login is not shown.
    return (await this.#utility.renew(first)) ? (completionText(parseJson(body)) ?? null) : null;
  }

  /**
   * The catch comes after `work`, so it covers failures both in getting the scope and in the work
   * itself.
   */
  #withScope<Result>(
    workspaceId: string,
    fallback: Result,
    work: (scope: WorkspaceScope) => Promise<Result>,
  ) {
    return this.#utility
      .scope(workspaceId)
      .then(work)
      .catch(() => fallback);
  }
}
