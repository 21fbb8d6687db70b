/*
 * Builds the set of calls that manage an employee's knowledge: its sources, their chunks and
 * graph, retrieval tests, libraries, folders and documents. Each method first passes its ids to
 * target, which gives the leading path arguments and the bearer value, then checks its remaining
 * input and makes one client call. Changes that carry an expected version send it as an entity tag
 * made by strongEtag. Operations on a source or chunk run inside preserveKnowledgeSourceProblem,
 * while reads, graph reviews and library calls let failures through as they come. No state is kept
 * between calls.
 */
import type { agentsRequests } from "../../../shared/agents/requests.ts";
import type { NamedInput } from "../../../shared/ipc/contract.ts";
import {
  knowledgeSourceProblemCode,
  type KnowledgeDecision,
  type KnowledgeDocumentQuery,
  type KnowledgeFolderQuery,
  type KnowledgeLibraryQuery,
  type KnowledgeRetrievalScope,
  type KnowledgeSourceQuery,
} from "@corvane/client-sdk/agents/knowledge.ts";
import { chunkContent, retrievalTestSchema } from "@corvane/client-sdk/agents/schemas.ts";
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { KnowledgeSourceAccess } from "@corvane/client-sdk/knowledge/sourceAccess.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { requireUuid, strongEtag, withProblemCode, type AgentsContext } from "../context.ts";

type Ids = readonly string[];

/**
 * Takes a function rather than a promise, so the request starts inside withProblemCode. Whatever a
 * caller does before this point, such as checking ids or building the tag, throws its own error
 * outside the wrapper. The upload code uses the same wrapper when it registers a source.
 */
export const preserveKnowledgeSourceProblem = <Result>(operation: () => Promise<Result>) =>
  withProblemCode(knowledgeSourceProblemCode, "KNOWLEDGE_SOURCE_OPERATION_FAILED", operation);

export function employeeKnowledge({ client, target }: AgentsContext, buildSha: string) {
  // Makes one method for each client operation that shares the signature of the retry call: path,
  // tag, bearer. The client function is called here as a plain function, without its client as
  // receiver, so it must not depend on this.
  const sourceChange =
    (change: typeof client.retryDigitalEmployeeKnowledgeSourceV1) =>
    async (workspaceId: string, sourceId: string, expectedVersion: number) => {
      const { path, bearer } = await target(workspaceId, sourceId);
      // Built before the wrapper is entered, so an unusable version fails with the error of
      // strongEtag and no request is sent.
      const tag = strongEtag(expectedVersion);
      await preserveKnowledgeSourceProblem(() => change(...path, tag, bearer));
    };

  // Works like sourceChange for nodes and edges, but adds the decision as a request body and
  // leaves failures unwrapped.
  const graphReview =
    (review: typeof client.reviewDigitalEmployeeKnowledgeNodeV1) =>
    async (workspaceId: string, elementId: string, expectedVersion: number, decision: KnowledgeDecision) => {
      const { path, bearer } = await target(workspaceId, elementId);
      await review(...path, strongEtag(expectedVersion), { decision }, bearer);
    };

  return {
    retryKnowledgeSource: sourceChange(client.retryDigitalEmployeeKnowledgeSourceV1),
    terminateKnowledgeSource: sourceChange(client.terminateDigitalEmployeeKnowledgeSourceV1),
    archiveKnowledgeSource: sourceChange(client.archiveDigitalEmployeeKnowledgeSourceV1),
    restoreKnowledgeSource: sourceChange(client.restoreDigitalEmployeeKnowledgeSourceV1),
    deleteKnowledgeSource: sourceChange(client.deleteDigitalEmployeeKnowledgeSourceV1),
    reviewKnowledgeGraphNode: graphReview(client.reviewDigitalEmployeeKnowledgeNodeV1),
    reviewKnowledgeGraphEdge: graphReview(client.reviewDigitalEmployeeKnowledgeEdgeV1),

    async digitalEmployeeKnowledgeSources(
      workspaceId: string,
      employeeId: string,
      query: KnowledgeSourceQuery,
    ) {
      const { path, bearer } = await target(workspaceId, employeeId);
      return client.digitalEmployeeKnowledgeSources(...path, query, bearer);
    },

    async processKnowledgeSource(workspaceId: string, sourceId: string) {
      const { path, bearer } = await target(workspaceId, sourceId);
      await preserveKnowledgeSourceProblem(() =>
        client.processDigitalEmployeeKnowledgeSourceV1(...path, bearer),
      );
    },

    async updateKnowledgeSourceAccess(
      workspaceId: string,
      sourceId: string,
      expectedVersion: number,
      visibility: KnowledgeSourceAccess["visibility"],
      actorIds: Ids,
    ) {
      const { path, bearer } = await target(workspaceId, sourceId);
      const tag = strongEtag(expectedVersion);
      // The comparison with 0 binds tighter than !==, so this reads as "is CUSTOM" differs from
      // "has actors". CUSTOM with an empty list gives true against false and throws; another
      // visibility with one actor gives false against true and throws too. Actors must be named
      // exactly when the visibility is CUSTOM.
      if ((visibility === "CUSTOM") !== actorIds.length > 0)
        throw new Error("DESKTOP_AGENT_KNOWLEDGE_ACCESS_INVALID");
      requireUuid(...actorIds);
      // Repeated actors are sent once, in order of first appearance: a, b, a becomes a, b.
      const access = { visibility, actorIds: [...new Set(actorIds)] };
      await preserveKnowledgeSourceProblem(() =>
        client.updateDigitalEmployeeKnowledgeSourceAccessV1(...path, tag, access, bearer),
      );
    },

    async listKnowledgeChunks(workspaceId: string, sourceId: string) {
      const { path, bearer } = await target(workspaceId, sourceId);
      return client.listDigitalEmployeeKnowledgeChunksV1(...path, bearer);
    },

    async updateKnowledgeChunk(
      workspaceId: string,
      sourceId: string,
      chunkId: string,
      expectedVersion: number,
      content: string,
    ) {
      const { path, bearer } = await target(workspaceId, sourceId, chunkId);
      const tag = strongEtag(expectedVersion);
      // Content is parsed outside the wrapper, so invalid text keeps its own DESKTOP code and
      // never reaches the client.
      const body = { content: parse(chunkContent, content, "DESKTOP_AGENT_KNOWLEDGE_CHUNK_INVALID") };
      await preserveKnowledgeSourceProblem(() =>
        client.updateDigitalEmployeeKnowledgeChunkV1(...path, tag, body, bearer),
      );
    },

    async deleteKnowledgeChunk(
      workspaceId: string,
      sourceId: string,
      chunkId: string,
      expectedVersion: number,
    ) {
      const { path, bearer } = await target(workspaceId, sourceId, chunkId);
      const tag = strongEtag(expectedVersion);
      await preserveKnowledgeSourceProblem(() =>
        client.deleteDigitalEmployeeKnowledgeChunkV1(...path, tag, bearer),
      );
    },

    async getKnowledgeSourceGraph(workspaceId: string, sourceId: string) {
      const { path, bearer } = await target(workspaceId, sourceId);
      return client.getDigitalEmployeeKnowledgeSourceGraphV2(...path, "true", bearer);
    },

    // The scope may be left out; its three fields are then undefined and it is left to the schema
    // to accept that.
    async testKnowledgeRetrieval(
      workspaceId: string,
      employeeId: string,
      query: string,
      topK: number,
      { sourceIds, minimumScore, mode }: KnowledgeRetrievalScope = {},
    ) {
      const { path, bearer, currentRole } = await target(workspaceId, employeeId);
      // The role comes from target, so this check has to follow it. It precedes parsing, so a
      // member without the right gets the role error even when the query is invalid as well.
      if (!canManageWorkspace(currentRole))
        throw new Error("DESKTOP_AGENT_KNOWLEDGE_RETRIEVAL_TEST_ADMIN_REQUIRED");
      // Maps the camel case arguments to the field names of the request and adds the build
      // identifier given to employeeKnowledge. The client receives the parsed result, not this
      // literal.
      const request = parse(
        retrievalTestSchema,
        {
          query,
          top_k: topK,
          source_ids: sourceIds,
          minimum_score: minimumScore,
          mode,
          web_build_sha: buildSha,
        },
        "DESKTOP_AGENT_KNOWLEDGE_RETRIEVAL_TEST_INVALID",
      );
      return client.testDigitalEmployeeKnowledgeRetrievalV1(...path, request, bearer);
    },

    async digitalEmployeeLibraries(workspaceId: string, employeeId: string, query: KnowledgeLibraryQuery) {
      // Checked ahead of target, so a malformed employee id is refused before any work on the
      // workspace begins.
      requireUuid(employeeId);
      const { path, bearer } = await target(workspaceId, employeeId);
      return client.digitalEmployeeLibraries(...path, query, bearer);
    },

    async bindDigitalEmployeeLibrary(
      workspaceId: string,
      employeeId: string,
      libraryId: string,
      bound: boolean,
    ) {
      requireUuid(employeeId, libraryId);
      const { path, bearer } = await target(workspaceId, employeeId, libraryId);
      // Binding and unbinding share this call; the flag is passed on as the wanted state.
      await client.bindDigitalEmployeeLibrary(...path, bound, bearer);
    },

    async digitalEmployeeKnowledgeFolders(
      workspaceId: string,
      employeeId: string,
      libraryId: string,
      query: KnowledgeFolderQuery,
    ) {
      const { path, bearer } = await target(workspaceId, employeeId, libraryId);
      return client.digitalEmployeeKnowledgeFolders(...path, query, bearer);
    },

    async digitalEmployeeKnowledgeDocuments(
      workspaceId: string,
      employeeId: string,
      query: KnowledgeDocumentQuery,
    ) {
      const { path, bearer } = await target(workspaceId, employeeId);
      return client.digitalEmployeeKnowledgeDocuments(...path, query, bearer);
    },

    // Every list except documentIds may be omitted and then counts as empty, so the request always
    // carries all six lists. folderFiles has no default and is passed on as given.
    async associateDigitalEmployeeKnowledgeDocuments({
      workspaceId,
      employeeId,
      documentIds,
      folderIds = [],
      removedFolderIds = [],
      libraryIds = [],
      removedLibraryIds = [],
      folderFiles,
      removedDocumentIds = [],
    }: NamedInput<typeof agentsRequests, "associateDigitalEmployeeKnowledgeDocuments">) {
      const { path, bearer } = await target(workspaceId, employeeId);
      // The keys serve twice: their values are gathered for the id check below, and the object is
      // spread into the request body. A new id list added here is therefore both checked and sent.
      const lists = {
        documentIds,
        removedDocumentIds,
        folderIds,
        removedFolderIds,
        libraryIds,
        removedLibraryIds,
      };
      // Flattens the six lists into one run of ids: two documents and one removed folder make
      // three checks. The request starts only after all have passed, so one bad id stops the whole
      // change; with every list empty the loop does nothing.
      for (const id of Object.values(lists).flat()) requireUuid(id);
      await client.associateDigitalEmployeeKnowledgeDocuments(...path, { ...lists, folderFiles }, bearer);
    },
  };
}
