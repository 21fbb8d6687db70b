/*
 * Connects employee knowledge to the control plane: what it provides to other modules, its
 * background processor and the handlers of its operations. Most handlers only rearrange their
 * arguments and pass them to the source actions, the uploads or the graph. Preview, listing and
 * the retrieval test are put together here, and each asks for the employee with the needed right
 * before it does anything with knowledge. The processor runs from the module's start until its
 * stop.
 */
import { KNOWLEDGE_MEDIA_TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import { KNOWLEDGE_SOURCE_MAX_FILE_BYTES } from "@corvane/client-sdk/agents/limits.ts";
import { employeeKnowledgeOperations } from "@corvane/client-sdk/controlPlane/operations/employeeKnowledge.ts";
import type { UploadGrant } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { extractChunks } from "../../documents/text/extraction.ts";
import { queryTerms } from "../../documents/text/terms.ts";
import { deleteFilesOf } from "../../files/fileStore.ts";
import { fileOwnerKinds, fileReferences } from "../../files/owners.ts";
import { ApiError, controlPlaneModule } from "../../module.ts";
import { provide } from "../../services.ts";
import { mayManage, requireEmployee } from "../access.ts";
import { pageOf } from "../directory.ts";
import { employeeContextSections, workerRemovalObservers } from "../services.ts";
import { findWorker, foldText } from "../store.ts";
import { graphOf } from "./graph.ts";
import { knowledgeProcessor, KnowledgeProcessor } from "./processor.ts";
import {
  citationOf,
  isRecalledFor,
  MAX_QUERY_TERMS,
  recallableSources,
  renderKnowledge,
  retrieve,
} from "./retrieval.ts";
import { sourceActions, viewOf } from "./sources.ts";
import { FILE_OWNER, knowledgeMigrations, listChunks, sources } from "./store.ts";
import { authorizeUploads, normalizeExtensions, typeNotAllowed, uploadPolicies } from "./uploads.ts";

const PREVIEWED_CHUNKS = 20;

export const employeeKnowledge = controlPlaneModule({
  name: "employeeKnowledge",
  dependsOn: ["agents", "documents"],
  operations: employeeKnowledgeOperations,
  migrations: { ...knowledgeMigrations, "create-upload-policies": uploadPolicies.createTable() },
  provides: [
    provide(knowledgeProcessor, (plane) => new KnowledgeProcessor(plane)),
    provide(
      employeeContextSections,
      (plane) =>
        (...recall) =>
          renderKnowledge(plane, ...recall),
    ),
    provide(fileOwnerKinds, (plane) => ({
      type: FILE_OWNER,
      maxBytes: KNOWLEDGE_SOURCE_MAX_FILE_BYTES,
      // The owner of such a file is an employee, not a person. Only those who manage that employee
      // may read it, and if the employee can't be found nobody may.
      canRead(caller, file) {
        const employee = findWorker(plane, caller, file.ownerId);
        return employee !== undefined && mayManage(plane, caller, employee);
      },
    })),
    provide(fileReferences, (plane) => ({
      // A file counts as used while a source of the same employee refers to it, archived or not,
      // since the condition doesn't ask. Files of other owner types are answered without a query.
      isInUse: ({ id: fileId, ownerType, ownerId: employeeId, tenantId, workspaceId }) =>
        ownerType === FILE_OWNER &&
        sources.count(
          plane,
          { tenantId, workspaceId: workspaceId ?? "" },
          { where: { employeeId, fileId } },
        ) > 0,
    })),
    provide(workerRemovalObservers, (plane) => (scope, id, change) => {
      // Only deletion takes the files away. Any other change to the worker leaves them.
      if (change === "DELETED") deleteFilesOf(plane, scope, { type: FILE_OWNER, id });
    }),
  ],
  // Work is resumed at the start, and the returned function stops the same processor.
  start(plane) {
    const processor = plane.service(knowledgeProcessor);
    processor.resume();
    return () => processor.stop();
  },
  handlers: (plane) => {
    const actions = sourceActions(plane);

    return {
      getEmployeeKnowledgeUploadPolicyV1: (caller) => uploadPolicies.read(plane, caller, caller.workspaceId),
      // The expected version is split off so that it isn't stored with the policy, and quoted to
      // serve as a tag: 3 becomes "3" with its quotes.
      updateEmployeeKnowledgeUploadPolicyV1: (caller, _tenant, _workspace, { expectedVersion, ...policy }) =>
        uploadPolicies.write(plane, caller, caller.workspaceId, `"${expectedVersion}"`, {
          ...policy,
          allowedExtensions: normalizeExtensions(policy.allowedExtensions),
        }),
      // A single upload is a batch of one, so both operations follow the same rules.
      authorizeDigitalEmployeeKnowledgeUploadV1: (caller, _tenant, _workspace, id, file) =>
        authorizeUploads(plane, caller, id, [file])[0] as UploadGrant,
      authorizeEmployeeKnowledgeUploadBatchV1: (caller, _tenant, _workspace, id, { files }) => ({
        items: authorizeUploads(plane, caller, id, files),
      }),
      registerDigitalEmployeeKnowledgeSourceV1: (caller, _tenant, _workspace, id, request) =>
        actions.register(caller, id, request.fileId, request.displayName, {
          visibility: request.recallVisibility,
          actorIds: request.recallActorIds,
        }),

      async previewDigitalEmployeeKnowledgeContentV1(caller, _tenant, _workspace, id, request) {
        const { displayName, mediaType, contentBase64 } = request;
        // The right and the media type are checked before the content is decoded and extracted,
        // which is the costly part.
        requireEmployee(plane, caller, id, "UPDATE");
        if (!KNOWLEDGE_MEDIA_TYPES.includes(mediaType)) throw typeNotAllowed();
        const result = await extractChunks(
          { content: Buffer.from(contentBase64, "base64"), mediaType },
          caller.signal,
        );
        // The kind of failure becomes the end of the error code, so a new kind in the extraction
        // also makes a new code for clients.
        if ("failure" in result) throw new ApiError(422, `KNOWLEDGE_SOURCE_${result.failure}`);
        const { chunks } = result;
        // The counts cover the whole document, though only the first chunks are sent: with 45
        // chunks, chunkCount is 45 and 20 are returned.
        return {
          displayName,
          characterCount: chunks.reduce((sum, { content }) => sum + content.length, 0),
          chunkCount: chunks.length,
          chunks: chunks.slice(0, PREVIEWED_CHUNKS),
        };
      },

      digitalEmployeeKnowledgeSources(caller, _tenant, _workspace, id, query) {
        const employee = requireEmployee(plane, caller, id, "VIEW");
        // Viewing the employee is enough to ask for the list, but whoever doesn't manage it gets
        // only the sources that are recalled for them.
        const manages = mayManage(plane, caller, employee);
        const text = foldText(query.query ?? "");
        const where = { employeeId: employee.id, archived: query.view === "archived" };
        // A query for a library, a folder or directories gets an empty page instead of an error,
        // and no sources are read for it.
        const namesLibrary = Boolean(query.libraryId ?? query.folderId) || query.part === "directories";
        const found = (namesLibrary ? [] : sources.list(plane, caller, { where, descending: true })).filter(
          (source) =>
            (manages || isRecalledFor(source, caller.actorId)) && foldText(source.displayName).includes(text),
        );
        // Paging happens after filtering, so the total counts only what this caller may see.
        return pageOf(found.map(viewOf), query);
      },

      testDigitalEmployeeKnowledgeRetrievalV1(caller, _tenant, _workspace, id, request) {
        const {
          query,
          top_k: topK,
          source_ids: sourceIds = [],
          minimum_score: minimumScore = 0,
          mode,
        } = request;
        const employee = requireEmployee(plane, caller, id, "VIEW");
        // Only SEMANTIC is refused. Every other mode is answered by keywords, and the result says
        // so.
        if (mode === "SEMANTIC") throw new ApiError(422, "KNOWLEDGE_SEMANTIC_RETRIEVAL_UNAVAILABLE");
        const start = performance.now();
        // Starts from what would be recalled for this caller, so the given ids can narrow the
        // choice but never widen it. No ids means all of those sources.
        const among = recallableSources(plane, caller, employee.id, [caller.actorId]).filter(
          (source) => sourceIds.length === 0 || sourceIds.some((each) => each.toLowerCase() === source.id),
        );
        // The minimum score applies before the cut to topK, and citations are built last, just for
        // the hits that are returned. With scores 5, 3 and 1, a minimum of 2 and a topK of 1, one
        // citation is made.
        const hits = retrieve(plane, among, queryTerms(query).slice(0, MAX_QUERY_TERMS))
          .filter(({ score }) => score >= minimumScore)
          .slice(0, topK)
          .map((found) => citationOf(plane, found));
        return { query, mode: "KEYWORD", hits, durationMillis: Math.round(performance.now() - start) };
      },

      // Processing and retrying are the same action. Only a retry carries a tag, which ties it to
      // the version that the caller saw.
      processDigitalEmployeeKnowledgeSourceV1: (caller, _tenant, _workspace, id) =>
        actions.process(caller, id, null),
      retryDigitalEmployeeKnowledgeSourceV1: (caller, _tenant, _workspace, id, tag) =>
        actions.process(caller, id, tag),
      terminateDigitalEmployeeKnowledgeSourceV1: (caller, _tenant, _workspace, id, tag) =>
        actions.terminate(caller, id, tag),
      archiveDigitalEmployeeKnowledgeSourceV1: (caller, _tenant, _workspace, id, tag) =>
        actions.setArchived(caller, id, tag, true),
      restoreDigitalEmployeeKnowledgeSourceV1: (caller, _tenant, _workspace, id, tag) =>
        actions.setArchived(caller, id, tag, false),
      deleteDigitalEmployeeKnowledgeSourceV1: (caller, _tenant, _workspace, id, tag) =>
        actions.remove(caller, id, tag),
      // The remaining arguments go on in the order of the operation, so setAccess has to take them
      // in that order. The same holds for deleteChunk.
      updateDigitalEmployeeKnowledgeSourceAccessV1: (caller, _tenant, _workspace, ...write) =>
        actions.setAccess(caller, ...write),
      listDigitalEmployeeKnowledgeChunksV1(caller, _tenant, _workspace, id) {
        const source = actions.read(caller, id);
        // Until the source is READY the list is empty rather than an error.
        return source.status === "READY" ? listChunks(plane, source) : [];
      },
      updateDigitalEmployeeKnowledgeChunkV1: (caller, _tenant, _workspace, id, chunkId, tag, { content }) =>
        actions.updateChunk(caller, id, chunkId, tag, content),
      deleteDigitalEmployeeKnowledgeChunkV1: (caller, _tenant, _workspace, ...write) =>
        actions.deleteChunk(caller, ...write),
      // The graph is read through actions.read, like the chunks, because graphOf itself makes no
      // check of the caller.
      getDigitalEmployeeKnowledgeSourceGraphV2: (caller, _tenant, _workspace, id) =>
        graphOf(plane, actions.read(caller, id)),
      // "node" and "edge" are the kinds under which the graph's rows are stored, so one action
      // serves both reviews.
      reviewDigitalEmployeeKnowledgeNodeV1: (caller, _tenant, _workspace, id, tag, { decision }) =>
        actions.review(caller, "node", id, tag, decision),
      reviewDigitalEmployeeKnowledgeEdgeV1: (caller, _tenant, _workspace, id, tag, { decision }) =>
        actions.review(caller, "edge", id, tag, decision),
    };
  },
});
