/*
 * Answers the page's requests for facts, briefs, editions, profiles and diary pages by asking the
 * workspace's model. An operation first establishes the caller and checks the request, then asks,
 * and checks the identity again before its result goes back. Most questions go through the shared
 * summary request, while editions use a model client of their own and can belong to an execution
 * that carries their signal and checkpoints. Failures are recorded or logged as codes on their way
 * to the page.
 */
import { randomUUID } from "node:crypto";
import { DEFAULT_TIMEOUT_MS } from "@corvane/client-sdk/controlPlane/operation.ts";
import { parseCompanionMemoryState } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import {
  companionDreamingWritingRequest,
  compactTodayBriefProfileModelContent,
  composeTodayBriefProfileFromFactsWithRepair,
} from "@corvane/client-sdk/todayHome/brief/profileNarrative.ts";
import { readTodayBriefHttpFailure } from "@corvane/client-sdk/todayHome/brief/execution.ts";
import { validateTodayBriefFactsExtractionContent } from "@corvane/client-sdk/todayHome/brief/extraction.ts";
import { todayBriefGenerationFailureCode } from "@corvane/client-sdk/todayHome/brief/generationFailure.ts";
import { withoutWithdrawnCards } from "@corvane/client-sdk/todayHome/brief/layout/joinCards.ts";
import { readCompanionMemoryFacts } from "@corvane/client-sdk/todayHome/brief/memories.ts";
import { composeTodayBriefFromFactsWithRepair } from "@corvane/client-sdk/todayHome/brief/narrative.ts";
import {
  normalizeTodayBriefHarnessRequest,
  normalizeTodayBriefProfileComposeRequest,
} from "@corvane/client-sdk/todayHome/brief/request.ts";
import { classifyTodayBriefFailure, TodayBriefFailure } from "@corvane/client-sdk/todayHome/briefFailure.ts";
import {
  buildTodayDiaryAnalysisContent,
  normalizeTodayDiaryComposeRequest,
  normalizeTodayDiaryStoreRequest,
  parseTodayDiaryNarrative,
} from "@corvane/client-sdk/todayHome/diary.ts";
import { requestTodayDiaryStore } from "@corvane/client-sdk/todayHome/diaryStore.ts";
import { identityChanged } from "../../../identity/ownerAccess.ts";
import { composeTodayBriefPlayground } from "../composer/composeEdition.ts";
import { DEFERRED } from "../composer/deferrals.ts";
import type { TodayBriefCore, TodayBriefGeneration } from "../core.ts";
import { requestContentSummary } from "./contentSummary.ts";
import { createDevelopmentLog, type BriefConsole } from "./developmentLog.ts";
import { createJsonRenderModel } from "./jsonRenderModel.ts";
import { identifyCaller, prepareBriefCompose, type BriefCaller } from "./prepare.ts";

/**
 * The limits are in milliseconds. This one holds for a single question: when a brief is repaired,
 * the next question gets another 180 seconds.
 */
const STAGE_LIMIT_MS = 180_000;
const PROFILE_LIMIT_MS = 120_000;
const CARD_LIMIT_MS = 300_000;
const DIARY_LIMIT_MS = 45_000;
const MAX_ACCOUNT_NAME = 120;

const ANALYSIS_INVALID = "TODAY_BRIEF_ANALYSIS_INVALID";

/**
 * The status stays on the error so that the failure record can log it; the message is only the
 * code.
 */
const analysisFailed = ({ status }: Response) =>
  Object.assign(new Error("TODAY_BRIEF_ANALYSIS_FAILED"), { status });

const DIARY_DENIED = "TODAY_DIARY_WORKSPACE_SCOPE_DENIED";

/** The brief's calls to the model: each for the member who is signed in, before it and after it. */
export function createTodayBriefGeneration(
  core: TodayBriefCore,
  developerConsole?: BriefConsole,
): TodayBriefGeneration {
  const { baseUrl, client, fetchImpl } = core;

  /** A refusal that says more than its status: the answer was too long, or the workspace has no model. */
  async function summaryRefused(response: Response): Promise<unknown> {
    // Two codes are worth passing on, as the page can tell the member something useful about them.
    // For any other, the general failure with its status is thrown, for example with 502.
    const plain = analysisFailed(response);
    const failure = await readTodayBriefHttpFailure(response);
    return failure.code === "TRUNCATED" || failure.code === "MODEL_NOT_CONFIGURED" ? failure : plain;
  }

  // The failure is recorded and thrown on unchanged, so wrapping a step in this doesn't alter what
  // the page gets.
  async function recorded<Result>(stage: string, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } catch (failure) {
      core.reportFailure(stage, failure);
      throw failure;
    }
  }

  // The type parameter keeps the purpose as a literal, so "facts" isn't widened to the union of
  // all purposes.
  const prepare = <const Purpose extends Parameters<typeof prepareBriefCompose>[4]>(
    workspaceId: string,
    request: unknown,
    actorId: string,
    purpose: Purpose,
  ) => prepareBriefCompose(core, workspaceId, request, actorId, purpose);

  // Prepares the request, lets the composer ask the model, and then, for an execution, compares
  // the cards with the sources as they are by now. The order matters: the last check of the
  // identity comes after every other wait.
  async function composeCards(workspaceId: string, value: unknown, actorId: string) {
    const prepared = await recorded("prepare-harness", () => prepare(workspaceId, value, actorId, "harness"));
    const { workspace, verify, bearer } = prepared;
    const request = normalizeTodayBriefHarnessRequest(prepared.request);
    const { locale } = request;
    // Without an execution the plain fetch is used, no receipts are written and the sources aren't
    // compared a second time.
    const execution = await core.executionFor(workspaceId, actorId, request.execution);
    const receipts: Promise<unknown>[] = [];
    const model = createJsonRenderModel({
      baseUrl,
      fetch: execution?.fetch ?? fetchImpl,
      timeoutMs: CARD_LIMIT_MS,
      signal: execution?.signal,
      // This is a function so that the token is loaded when the model asks for its scope, since
      // composing can take minutes.
      scope: async () => ({
        tenantId: workspace.tenantId,
        workspaceId,
        actorId,
        bearer: await bearer(),
      }),
      models: (scope) => client.listAvailableModelsV1(workspace.tenantId, workspaceId, scope.bearer),
      onReceipt:
        execution &&
        ((receipt) => {
          // A receipt without an id gets a random signature, so two such receipts don't share one.
          const signature = receipt.receiptId ?? randomUUID();
          const command = {
            action: "checkpoint",
            stage: "model-receipt",
            signature,
            value: receipt,
          } as const;
          // The next question needn't wait for it.
          receipts.push(execution.update(command).catch(() => {}));
        }),
    });
    let document;
    try {
      document = await composeTodayBriefPlayground({
        request,
        model,
        execution,
        diagnostics: {
          surface: "desktop",
          context: () => ({ workspaceId, locale }),
          onEvent: core.reportGenerationDiagnostic,
        },
      });
    } catch (failure) {
      core.reportFailure("compose-model", failure);
      // The page gets what is behind the code, such as that a card was only put off.
      const cause = failure instanceof TodayBriefFailure ? failure : classifyTodayBriefFailure(failure);
      // The message holds only the code, and the cause keeps the details. A failure that isn't a
      // TodayBriefFailure is classified first, so the cause has the same form either way.
      throw new Error(todayBriefGenerationFailureCode(failure), { cause });
    } finally {
      // This runs after success and failure alike. Each receipt has caught its own error, so the
      // wait can't replace the failure that is being thrown.
      await Promise.all(receipts);
    }
    // The page's raw value is prepared again, which gives a request that reflects the present
    // sources. If a memory was deleted meanwhile and no document is left, the failure is thrown
    // here, outside the block above, and reaches the caller with its own code and reason.
    if (execution) {
      // What was withdrawn while the model wrote must not come out in the brief.
      const { request: current } = await prepare(workspaceId, value, actorId, "harness");
      document = withoutWithdrawnCards(document, current);
      // The next call does without them.
      if (!document) throw new TodayBriefFailure("SEMANTIC_MISMATCH", "source-version-changed", DEFERRED);
    }
    await verify();
    return document;
  }

  // The language is that of the signed-in state and not one that the page has named.
  const writeSummary = (
    caller: BriefCaller,
    mode: "TODAY_BRIEF" | "TODAY_PROFILE",
    content: string,
    timeoutMs: number,
    signal?: AbortSignal,
  ) =>
    requestContentSummary(
      core,
      caller,
      { mode, locale: caller.state.locale, content },
      { timeoutMs, signal, refused: summaryRefused, invalid: ANALYSIS_INVALID },
    );

  return {
    extractFacts: (workspaceId, value, content, actorId) =>
      recorded("extract-facts", async () => {
        const { request, ...caller } = await prepare(workspaceId, value, actorId, "facts");
        // The checked content is what goes to the model from here on. The page's text is accepted
        // only if it fits the sources in the request.
        const question = validateTodayBriefFactsExtractionContent(content, request);
        const execution = await core.executionFor(workspaceId, actorId, request.execution);
        const log = createDevelopmentLog(developerConsole);
        log.factsRequest(question);
        // With an execution, its fetch and signal replace the defaults and two headers name the
        // stage and the deadline, now plus 180,000 ms. Without one, a refusal keeps its own code
        // only for the two cases that summaryRefused knows.
        const summary = await requestContentSummary(
          core,
          caller,
          { mode: "TODAY_FACTS", locale: request.locale, content: question },
          {
            timeoutMs: STAGE_LIMIT_MS,
            signal: execution?.signal,
            fetch: execution?.fetch,
            headers: execution && {
              "X-Corvane-Brief-Deadline": String(Date.now() + STAGE_LIMIT_MS),
              "X-Corvane-Brief-Stage": "facts",
            },
            refused(response) {
              log.factsFailure(response.status);
              return execution ? readTodayBriefHttpFailure(response) : summaryRefused(response);
            },
            invalid: ANALYSIS_INVALID,
            onInvalid: log.factsFailure,
          },
        );
        log.factsResponse(summary);
        return summary;
      }),

    async synchronizeMemories(workspaceId, value, actorId) {
      const { request, verify } = await prepare(workspaceId, value, actorId, "memory");
      if (!core.memoryPort) throw new Error("TODAY_COMPANION_MEMORY_SYNC_UNAVAILABLE");
      // The client isn't used. The wait is there so that a rejected execution ends the call before
      // any memories are read.
      await core.executionFor(workspaceId, actorId, request.execution);
      // One check before the read and one after it: the memories belong to an account, and the
      // member could have changed while they were loading.
      await verify();
      const { memories } = await core.memoryPort.getTodayCompanionMemories(workspaceId);
      await verify();
      return readCompanionMemoryFacts(request, workspaceId, memories);
    },

    async compose(workspaceId, value, actorId) {
      const log = createDevelopmentLog(developerConsole);
      try {
        // This is inside the block so that a refused request is logged like any other failure.
        const { request, ...caller } = await prepare(workspaceId, value, actorId, "brief");
        const narrative = await composeTodayBriefFromFactsWithRepair(
          request,
          (content) => {
            // Runs for each question, so a brief that is repaired logs its sources more than once.
            log.briefSources(request, content);
            return writeSummary(caller, "TODAY_BRIEF", content, STAGE_LIMIT_MS);
          },
          log.briefValidation,
          log.briefSelection,
        );
        // Checked before the log says that the brief is complete, so a changed account is logged
        // as a failure.
        await caller.verify();
        log.briefComplete(request, narrative);
        return narrative;
      } catch (failure) {
        log.briefFailure(failure);
        // A passed time limit arrives as a "TimeoutError", whose message is no code. The page gets
        // a code instead, and the original stays as the cause.
        if (failure instanceof Error && failure.name === "TimeoutError")
          throw new Error("TODAY_BRIEF_SOURCE_TIMEOUT", { cause: failure });
        throw failure;
      }
    },

    composeHarness: composeCards,

    composeProfile: (workspaceId, value, actorId) => {
      // Made outside the recorded work, because the handler at the end needs it too and its
      // duration should cover everything.
      const log = createDevelopmentLog(developerConsole);
      return recorded("compose-profile", async () => {
        const caller = await identifyCaller(core, workspaceId, actorId, "TODAY_BRIEF_WORKSPACE_SCOPE_DENIED");
        const { locale } = caller.state;
        // It is written from what the control plane knows, whatever material the page has sent.
        if (normalizeTodayBriefProfileComposeRequest(value).locale !== locale) throw identityChanged();
        const token = await caller.bearer();
        const state = await client.requestCompanionMemoryV1(
          workspaceId,
          { operation: "state", locale },
          token,
          // Only other requests wait for a model.
          { timeoutMs: DEFAULT_TIMEOUT_MS },
        );
        // The state was waited for, so the identity is checked before anything is read from it.
        await caller.verify();
        const { dreamingProfile } = parseCompanionMemoryState(state);
        const request = companionDreamingWritingRequest(dreamingProfile, locale);
        const result = await composeTodayBriefProfileFromFactsWithRepair(
          request,
          async (content, signal) => {
            // The content is shortened for the model, and only the same object can turn the
            // answer's short keys back, such as "e1" into "memory:m1". Each question therefore
            // needs its own.
            const compact = compactTodayBriefProfileModelContent(content);
            log.profileSources(request, compact.content);
            return compact.restoreResponse(
              await writeSummary(caller, "TODAY_PROFILE", compact.content, PROFILE_LIMIT_MS, signal),
            );
          },
          (failure) => {
            // Called for a draft that fails validation. It is reported even if the repair succeeds
            // afterwards.
            log.profileValidation(failure);
            core.reportFailure("validate-profile", failure);
          },
        );
        await caller.verify();
        log.profileComplete(result);
        return result;
      }).catch((failure: unknown) => {
        log.profileFailure(failure);
        throw failure;
      });
    },

    async composeDiary(workspaceId, value, actorId) {
      const caller = await identifyCaller(core, workspaceId, actorId, DIARY_DENIED);
      const { locale, displayName } = caller.state;
      // The page's account name is taken out here, and the signed-in member's display name takes
      // its place below.
      const { accountName: _, ...request } = normalizeTodayDiaryComposeRequest(value);
      if (request.locale !== locale) throw identityChanged();
      // Trimmed before it is cut to 120 characters, so leading spaces don't use up the length. A
      // name of nothing but spaces becomes empty, and the key is then left out.
      const accountName = displayName.trim().slice(0, MAX_ACCOUNT_NAME);
      const scoped = { ...request, ...(accountName !== "" && { accountName }) };
      const summary = await requestContentSummary(
        core,
        caller,
        { mode: "TODAY_DIARY", locale, content: buildTodayDiaryAnalysisContent(scoped) },
        {
          timeoutMs: DIARY_LIMIT_MS,
          // The status becomes part of the message, as in "TODAY_DIARY_ANALYSIS_FAILED:503"; the
          // body isn't read.
          refused: async ({ status }) => new Error(`TODAY_DIARY_ANALYSIS_FAILED:${status}`),
          invalid: "TODAY_DIARY_ANALYSIS_INVALID",
        },
      );
      // No further check is needed, since requestContentSummary has verified the identity after
      // its last wait.
      return parseTodayDiaryNarrative(summary, scoped);
    },

    async diary(workspaceId, value, actorId) {
      // Comes first, so a malformed request fails before a token is loaded or the store is asked.
      const request = normalizeTodayDiaryStoreRequest(value);
      const caller = await identifyCaller(core, workspaceId, actorId, "WORKBENCH_IDENTITY_CHANGED");
      const bearerCredential = await caller.bearer();
      const result = await requestTodayDiaryStore(
        workspaceId,
        { endpoint: baseUrl, bearerCredential, fetchImpl },
        request,
      );
      // A result fetched for one member isn't returned once another has signed in.
      await caller.verify();
      return result;
    },
  };
}
