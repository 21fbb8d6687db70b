import { createHash } from "node:crypto";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { MAX_COMPANION_MEMORIES_LENGTH } from "@corvane/client-sdk/controlPlane/operations/companionMemory.ts";
import { companionMemoryContentAllowed } from "@corvane/client-sdk/digitalCompanion/memory/admission.ts";
import {
  parseCompanionMemoryDocumentUpload,
  parseCompanionMemoryRequest,
  type CompanionMemoryDocument,
  type CompanionMemoryEditItem,
  type CompanionMemoryOperation,
  type CompanionMemoryRequest,
} from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { withTimeout } from "../../../shared/async/withTimeout.ts";
import { prepareDesensitizationFile } from "../../desensitization/gateway.ts";
import { chatFileSteps, createFileRegistration, uploadFile } from "../../files/upload.ts";
import { localScope, type LocalIdentity, type LocalScope } from "../../identity/localScope.ts";
import { identityChanged } from "../../identity/ownerAccess.ts";
import { workspaceScope, type ScopeIdentity, type WorkspaceApiScope } from "../../identity/workspaceScope.ts";
import { SETTINGS_SCOPE } from "../../productSettings/core.ts";
import { companionMemorySources, isSourceRequest, type LocalMemorySources } from "./sources.ts";
import { memoryNetworkFailure, type CompanionMemoryQueue } from "./queue.ts";
import type { TodayCompanionFactDelta, TodayCompanionMemories } from "../ports.ts";

interface CompanionMemoryOptions {
  readonly client: ControlPlaneClient;
  readonly identity: ScopeIdentity & LocalIdentity;
  readonly baseUrl: string;
  readonly fetchImpl: typeof fetch;
  readonly queue: CompanionMemoryQueue;
  /** Whether the control plane hasn't answered lately. */
  readonly isSilent?: () => boolean;
}

const MEMORIES_INVALID = "TODAY_COMPANION_MEMORIES_INVALID";
const UPLOAD_FAILED = "COMPANION_MEMORY_UPLOAD_FAILED";

const registerOnce = createFileRegistration();

/** These wait for a model. The others hold up prompts, and edits that could wait in the queue. */
const WITH_MODEL = new Set<CompanionMemoryRequest["operation"]>([
  "learn",
  "learn-history",
  "source-sync-advance",
  "source-sync-import",
]);
const ANSWER_TIMEOUT_MS = 15_000;

/** An edit joins those that wait when it has no answer by then: the member looks on. */
const EDIT_TIMEOUT_MS = 4000;

/** What the member writes by hand is kept like all else: without passwords, and without orders to agents. */
const isEditAllowed = ({ summary = "", content = "" }: CompanionMemoryEditItem) =>
  companionMemoryContentAllowed(`${summary}\n${content}`);

const digestOf = (value: unknown) => createHash("sha256").update(JSON.stringify(value)).digest("hex");

/**
 * The only way on which a member's memory leaves this computer. Each call names the member for whom it is
 * made, and fails if somebody else has signed in before or during it.
 */
export function createCompanionMemoryService(options: CompanionMemoryOptions) {
  const { client, identity, baseUrl, fetchImpl, queue, isSilent = () => false } = options;
  const scopeOf = workspaceScope(identity, SETTINGS_SCOPE, client);
  const localScopeOf = localScope(identity, { ...SETTINGS_SCOPE, denied: "WORKBENCH_IDENTITY_CHANGED" });
  const anyScopeOf = workspaceScope(identity, { ...SETTINGS_SCOPE, isForAll: true }, client);
  let localSources: LocalMemorySources | undefined;

  /** Nothing that was asked for one member is answered to another. */
  async function asMember<Result>(
    workspaceId: string,
    expectedActorId: string | undefined,
    call: (scope: WorkspaceApiScope) => Promise<Result>,
    resolve = scopeOf,
  ): Promise<Result> {
    const scope = await resolve(workspaceId);
    if (expectedActorId !== undefined && scope.actorId !== expectedActorId) throw identityChanged();
    const result = await call(scope);
    await scope.verify();
    return result;
  }

  /** Whose edits wait on this computer; works without the network. */
  async function editScopeOf(workspaceId: string, expectedActorId: string): Promise<LocalScope> {
    const scope = await localScopeOf(workspaceId);
    if (scope.actorId !== expectedActorId) throw identityChanged();
    return scope;
  }

  const requestCloud = ({ api }: WorkspaceApiScope, request: CompanionMemoryRequest): Promise<unknown> =>
    api.requestCompanionMemoryV1(
      request,
      WITH_MODEL.has(request.operation) ? undefined : { timeoutMs: ANSWER_TIMEOUT_MS },
    );

  const online = (workspaceId: string, expectedActorId: string, value: unknown): Promise<unknown> => {
    const request = parseCompanionMemoryRequest(value);
    const sources = localSources;
    return asMember(workspaceId, expectedActorId, async (scope) => {
      if (isSourceRequest(request)) {
        // Its texts are written in the member's language.
        if (scope.state.locale !== request.locale) throw identityChanged();
        if (sources)
          return companionMemorySources(sources, scope, (each) => requestCloud(scope, each), request);
      }
      const result = await requestCloud(scope, request);
      if (request.operation === "set-learning" && sources?.learningTransition) {
        await scope.verify();
        await sources.learningTransition(workspaceId, scope.actorId, request.enabled);
      }
      return result;
    });
  };

  /** For a control plane that can only send the whole list. */
  async function deltaOfWholeList(scope: WorkspaceApiScope, known: string): Promise<TodayCompanionFactDelta> {
    const { memories, version } = await scope.api.getTodayCompanionMemoriesV1();
    const revisions = JSON.parse(known) as ValueRecord;
    const facts = (JSON.parse(memories) as ValueRecord[]).map((fact) => ({ fact, revision: digestOf(fact) }));
    const idOf = ({ id }: ValueRecord) => id as string;
    return {
      manifest: JSON.stringify(Object.fromEntries(facts.map(({ fact, revision }) => [idOf(fact), revision]))),
      changed: JSON.stringify(
        facts.filter(({ fact, revision }) => revisions[idOf(fact)] !== revision).map(({ fact }) => fact),
      ),
      version,
    };
  }

  /** Sends the edits that were made offline. */
  async function drain(workspaceId: string, actorId: string): Promise<void> {
    const scope = await editScopeOf(workspaceId, actorId);
    await queue.drain(scope, async (edit) => {
      const { tenantId } = await scopeOf(workspaceId);
      if (tenantId !== scope.tenantId) throw identityChanged();
      return online(workspaceId, actorId, edit);
    });
  }

  /** After an answer that came too late for the member the connection is there, so nothing has to wait for it. */
  const drainAfter = (answer: Promise<unknown>, workspaceId: string, actorId: string) =>
    void answer
      .catch((failure: unknown) => {
        if (memoryNetworkFailure(failure)) throw failure;
      })
      .then(() => drain(workspaceId, actorId))
      .catch(() => undefined);

  return {
    /** What is learnt on this computer counts in with what the control plane learns. */
    setLocalMemorySources(sources: LocalMemorySources | undefined): void {
      localSources = sources;
    },

    /** For the learner itself, which also works in workspaces that aren't open. */
    async requestLocalMemoryHistory(
      workspaceId: string,
      expectedActorId: string,
      value: CompanionMemoryOperation<"state"> | CompanionMemoryOperation<"learn-history">,
    ): Promise<unknown> {
      const request = parseCompanionMemoryRequest(value);
      if (request.operation !== "state" && request.operation !== "learn-history")
        throw new Error("COMPANION_MEMORY_HISTORY_OPERATION_DENIED");
      return asMember(workspaceId, expectedActorId, (scope) => requestCloud(scope, request), anyScopeOf);
    },

    async companionMemoryRequest(
      workspaceId: string,
      expectedActorId: string,
      value: unknown,
    ): Promise<unknown> {
      const request = parseCompanionMemoryRequest(value);
      const editScope = () => editScopeOf(workspaceId, expectedActorId);
      if (request.operation === "discard-local-conflicts") {
        await queue.discard(await editScope(), request.keys);
        return {};
      }
      if (request.operation === "edit") {
        // A refusal by the control plane would come after the edit has waited in the queue, and hold up the others.
        if (!request.edits.every(isEditAllowed)) throw new Error("DIGITAL_COMPANION_MEMORY_INVALID");
        const { forgotten } = await queue.status(await editScope());
        if (request.edits.some(({ id }) => forgotten.includes(id)))
          throw new Error("COMPANION_MEMORY_FORGET_PENDING");
        const answer = online(workspaceId, expectedActorId, request);
        try {
          const patience = isSilent() ? 0 : EDIT_TIMEOUT_MS;
          return await withTimeout(answer, patience, "CONTROL_PLANE_TIMEOUT");
        } catch (failure) {
          if (!memoryNetworkFailure(failure)) throw failure;
          const staged = await queue.stage(await editScope(), request);
          drainAfter(answer, workspaceId, expectedActorId);
          return staged;
        }
      }
      const result = await online(workspaceId, expectedActorId, request);
      if (request.operation !== "state" || !isRecord(result)) return result;
      const { conflicts } = await queue.status(await editScope());
      return { ...result, offlineEditConflicts: conflicts };
    },

    drainCompanionMemoryEdits: drain,

    async pendingCompanionMemoryFactIds(
      workspaceId: string,
      expectedActorId: string,
    ): Promise<readonly string[]> {
      return (await queue.status(await editScopeOf(workspaceId, expectedActorId))).factIds;
    },

    getTodayCompanionMemories: (
      workspaceId: string,
      expectedActorId?: string,
    ): Promise<TodayCompanionMemories> =>
      asMember(workspaceId, expectedActorId, ({ api }) => api.getTodayCompanionMemoriesV1()),

    async updateTodayCompanionMemories(
      workspaceId: string,
      memories: string,
      version: number,
      expectedActorId?: string,
    ): Promise<TodayCompanionMemories> {
      if (memories.length > MAX_COMPANION_MEMORIES_LENGTH || !Array.isArray(JSON.parse(memories)))
        throw new Error(MEMORIES_INVALID);
      const tag = strongVersion(version, MEMORIES_INVALID);
      return asMember(workspaceId, expectedActorId, ({ api }) =>
        api.updateTodayCompanionMemoriesV1(tag, { memories }),
      );
    },

    syncTodayCompanionFacts: (
      workspaceId: string,
      expectedActorId: string,
      known: string,
    ): Promise<TodayCompanionFactDelta> =>
      asMember(workspaceId, expectedActorId, async (scope) => {
        try {
          return await scope.api.syncTodayCompanionFactsV1({ known });
        } catch (failure) {
          const status = failureField(failure, "status");
          if (status !== 404 && status !== 405) throw failure;
          return deltaOfWholeList(scope, known);
        }
      }),

    uploadCompanionMemoryDocument: (
      workspaceId: string,
      expectedActorId: string,
      value: unknown,
    ): Promise<CompanionMemoryDocument> =>
      asMember(workspaceId, expectedActorId, async (scope) => {
        const { name, ...document } = parseCompanionMemoryDocumentUpload(value);
        const file = await prepareDesensitizationFile(workspaceId, { ...document, fileName: name });
        await scope.verify();
        const codes = { uriInvalid: UPLOAD_FAILED, uploadFailed: UPLOAD_FAILED };
        const { commit } = chatFileSteps(client, scope);
        const upload = () =>
          uploadFile({ baseUrl, fetchImpl, codes }, file, {
            authorize: (request, call) => scope.api.authorizeCompanionMemoryUploadV1(request, call),
            async commit(...values) {
              await scope.verify();
              return commit(...values);
            },
          });
        return registerOnce(JSON.stringify([workspaceId, expectedActorId]), file, upload, (fileId) =>
          scope.api.registerCompanionMemoryDocumentV1({ fileId }),
        );
      }),
  };
}

export type CompanionMemoryService = ReturnType<typeof createCompanionMemoryService>;
