import type { KnowledgeDecision, KnowledgeSource } from "@corvane/client-sdk/agents/knowledge.ts";
import type { KnowledgeSourceAccess } from "@corvane/client-sdk/knowledge/sourceAccess.ts";
import { deleteFile, findFile } from "../../files/fileStore.ts";
import { ApiError, requireVersion, type ControlPlane } from "../../module.ts";
import type { Row } from "../../storage/fragments.ts";
import { writeVersioned } from "../../storage/versioned.ts";
import { requireEmployee } from "../access.ts";
import type { Member } from "../services.ts";
import { knowledgeProcessor } from "./processor.ts";
import {
  FILE_OWNER,
  indexChunk,
  passageOf,
  sources,
  VERSION_CONFLICT,
  type Source,
  type SourceFields,
} from "./store.ts";

export const viewOf = (source: Source): KnowledgeSource => ({
  ...source,
  failureCode: source.failureCode ?? undefined,
});

const stateConflict = () => new ApiError(409, "KNOWLEDGE_SOURCE_STATE_CONFLICT");

function checkedAccess({ visibility, actorIds }: KnowledgeSourceAccess): KnowledgeSourceAccess {
  if ((visibility === "CUSTOM") !== actorIds.length > 0)
    throw new ApiError(422, "KNOWLEDGE_SOURCE_ACL_INVALID");
  return { visibility, actorIds: [...new Set(actorIds)] };
}

/** Those who manage an employee read and change its sources; others meet them only through its work. */
export function sourceActions(plane: ControlPlane) {
  const processor = plane.service(knowledgeProcessor);

  function require(member: Member, id: string, action: "UPDATE" | "MANAGE_PERMISSIONS" = "UPDATE"): Source {
    const source = sources.get(plane, member, id.toLowerCase());
    requireEmployee(plane, member, source.employeeId, action);
    return source;
  }

  const change = (
    member: Member,
    id: string,
    tag: string | null,
    fieldsOf: (current: Source) => Partial<SourceFields>,
  ) =>
    sources.update(
      plane,
      member,
      { id: require(member, id).id, tag, eventType: "KnowledgeSourceChanged" },
      fieldsOf,
    );

  /** The source gets a new version too, which announces the change. */
  function changeChunk(
    member: Member,
    id: string,
    chunkId: string,
    tag: string,
    write: (chunk: Row) => number,
  ) {
    change(member, id, null, (source) => {
      if (source.status !== "READY") throw stateConflict();
      const chunk = plane.sql
        .get`SELECT * FROM knowledge_chunks WHERE source_id = ${source.id} AND id = ${chunkId.toLowerCase()}`;
      if (!chunk) throw new ApiError(404, "KNOWLEDGE_CHUNK_NOT_FOUND");
      requireVersion(tag, chunk["version"] as number, VERSION_CONFLICT);
      return { chunkCount: source.chunkCount + write(chunk) };
    });
  }

  return {
    read: (member: Member, id: string) => require(member, id, "MANAGE_PERMISSIONS"),

    register(
      member: Member,
      workerId: string,
      fileId: string,
      displayName: string,
      access: KnowledgeSourceAccess,
    ) {
      const { id: employeeId } = requireEmployee(plane, member, workerId, "UPDATE");
      const file = findFile(plane, fileId);
      if (
        file?.ownerType !== FILE_OWNER ||
        file.ownerId !== employeeId ||
        file.ownerAccountId !== member.actorId
      ) {
        throw new ApiError(404, "KNOWLEDGE_SOURCE_FILE_NOT_FOUND");
      }
      // A repeated request finds the source that it made.
      const [existing] = sources.list(plane, member, { where: { employeeId, fileId } });
      if (existing) return viewOf(existing);
      const source = sources.create(plane, member, "KnowledgeSourceRegistered", {
        employeeId,
        fileId,
        displayName,
        mediaType: file.mediaType,
        length: file.length,
        status: "PROCESSING",
        failureCode: null,
        archived: false,
        access: checkedAccess(access),
        ownerId: member.actorId,
        chunkCount: 0,
      });
      processor.enqueue(source);
      return viewOf(source);
    },

    /** With a tag it is a retry, which is only for a source that did not get ready. */
    process(member: Member, id: string, tag: string | null): void {
      const source = change(member, id, tag, ({ status }) => {
        if (status === "PROCESSING" || (tag !== null && status === "READY")) throw stateConflict();
        return { status: "PROCESSING", failureCode: null, chunkCount: 0 };
      });
      processor.enqueue(source);
    },

    terminate(member: Member, id: string, tag: string): void {
      const source = change(member, id, tag, ({ status }) => {
        if (status !== "PROCESSING") throw stateConflict();
        return { status: "TERMINATED" };
      });
      processor.cancel(source.id);
    },

    setArchived: (member: Member, id: string, tag: string, archived: boolean) =>
      void change(member, id, tag, () => ({ archived })),

    setAccess: (member: Member, id: string, tag: string, access: KnowledgeSourceAccess) =>
      void change(member, id, tag, () => ({ access: checkedAccess(access) })),

    remove(member: Member, id: string, tag: string): void {
      const source = require(member, id);
      plane.transaction(() => {
        sources.remove(plane, member, { id: source.id, tag, eventType: "KnowledgeSourceDeleted" });
        const file = findFile(plane, source.fileId);
        if (file) deleteFile(plane, file);
      });
      processor.cancel(source.id);
    },

    updateChunk: (member: Member, id: string, chunkId: string, tag: string, content: string) =>
      changeChunk(member, id, chunkId, tag, (chunk) => {
        const position = chunk["position"] as number;
        plane.sql
          .run`UPDATE knowledge_chunks SET content = ${content}, version = version + 1 WHERE position = ${position}`;
        indexChunk(plane, position, { ...passageOf(chunk), content });
        return 0;
      }),

    deleteChunk: (member: Member, id: string, chunkId: string, tag: string) =>
      changeChunk(member, id, chunkId, tag, (chunk) => {
        plane.sql.run`DELETE FROM knowledge_chunks WHERE position = ${chunk["position"] as number}`;
        return -1;
      }),

    review(
      member: Member,
      kind: "node" | "edge",
      elementId: string,
      tag: string,
      decision: KnowledgeDecision,
    ): void {
      const id = elementId.toLowerCase();
      const element = plane.sql.get`SELECT source_id, version FROM knowledge_graph
        WHERE id = ${id} AND kind = ${kind} AND workspace_id = ${member.workspaceId}`;
      if (!element) throw new ApiError(404, "KNOWLEDGE_GRAPH_ELEMENT_NOT_FOUND");
      const source = require(member, element["source_id"] as string);
      const write = {
        tag,
        currentVersion: () => element["version"] as number,
        conflictCode: VERSION_CONFLICT,
        aggregateType: "knowledge_graph",
        aggregateId: id,
        eventType: "KnowledgeGraphReviewed",
        payload: { workerId: source.employeeId, sourceId: source.id },
      };
      writeVersioned(plane, member, write, (version) => {
        plane.sql.run`UPDATE knowledge_graph SET status = ${decision}, version = ${version} WHERE id = ${id}`;
      });
    },
  };
}
