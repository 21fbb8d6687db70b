import type { KnowledgePassage, KnowledgeSource } from "@corvane/client-sdk/agents/knowledge.ts";
import type { AgentKnowledgeChunk } from "@corvane/client-sdk/agents/knowledgeChunks.ts";
import { KNOWLEDGE_CHUNK_MAX_CHARACTERS } from "@corvane/client-sdk/agents/limits.ts";
import { rereadingMigrations } from "../../documents/text/rereading.ts";
import { indexTerms } from "../../documents/text/terms.ts";
import { noteWords, noteWordsOf } from "../../documents/text/words.ts";
import { newId } from "../../ids.ts";
import type { ControlPlane } from "../../module.ts";
import type { Row } from "../../storage/fragments.ts";
import { recordTable, type StoredRecord } from "../../storage/records.ts";
import { deletedWithWorker } from "../store.ts";

export const VERSION_CONFLICT = "KNOWLEDGE_SOURCE_VERSION_CONFLICT";
export const FILE_OWNER = "EMPLOYEE_KNOWLEDGE";

export type SourceFields = Omit<
  KnowledgeSource,
  "id" | "version" | "createdAt" | "updatedAt" | "failureCode"
> & {
  readonly failureCode: string | null;
};
export type Source = StoredRecord<SourceFields>;

export const sources = recordTable<SourceFields>({
  name: "knowledge_sources",
  aggregateType: "knowledge_source",
  notFoundCode: "KNOWLEDGE_SOURCE_NOT_FOUND",
  conflictCode: VERSION_CONFLICT,
  event: ({ employeeId }) => ({ payload: { workerId: employeeId } }),
});

const OF_SOURCE = `workspace_id TEXT NOT NULL, source_id TEXT NOT NULL,
  FOREIGN KEY (workspace_id, source_id) REFERENCES knowledge_sources (workspace_id, id) ON DELETE CASCADE`;

const rereading = rereadingMigrations("knowledge_sources");

export const knowledgeMigrations = {
  "create-sources": sources.createTable(),
  "index-sources": sources.createIndex("employeeId"),
  "own-sources": deletedWithWorker("knowledge_sources", "employeeId"),
  "create-chunks": `
    CREATE TABLE knowledge_chunks (
      position INTEGER PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      ordinal INTEGER NOT NULL,
      heading_path TEXT NOT NULL,
      content TEXT NOT NULL,
      version INTEGER NOT NULL,
      created_at TEXT NOT NULL,
      ${OF_SOURCE}
    ) STRICT;
    CREATE INDEX knowledge_chunks_of_source ON knowledge_chunks (source_id, workspace_id);
    CREATE VIRTUAL TABLE knowledge_index USING fts5(terms, content = '', contentless_delete = 1, tokenize = 'ascii');
    CREATE TRIGGER unindex_knowledge_chunk AFTER DELETE ON knowledge_chunks BEGIN
      DELETE FROM knowledge_index WHERE rowid = OLD.position;
    END`,
  "create-graph": `
    CREATE TABLE knowledge_graph (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL CHECK (kind IN ('node', 'edge')),
      data TEXT NOT NULL,
      status TEXT NOT NULL,
      version INTEGER NOT NULL,
      ${OF_SOURCE}
    ) STRICT;
    CREATE INDEX knowledge_graph_of_source ON knowledge_graph (source_id, workspace_id)`,
  // As for libraries' documents, but people may have put the text right.
  "read-pdfs-again": `
    UPDATE knowledge_sources SET data = json_set(data, '$.status', 'PROCESSING', '$.failureCode', NULL)
    WHERE data ->> '$.mediaType' = 'application/pdf' AND (
      SELECT total(length(content)) < 2000 AND total(content GLOB '*[ぁ-힣]*' OR version > 1) = 0
      FROM knowledge_chunks WHERE source_id = knowledge_sources.id)`,
  "read-long-pdfs-again": `
    UPDATE knowledge_sources SET data = json_set(data, '$.status', 'PROCESSING', '$.failureCode', NULL)
    WHERE data ->> '$.mediaType' = 'application/pdf' AND data ->> '$.displayName' GLOB '*[ぁ-힣]*'
      AND NOT EXISTS (SELECT 1 FROM knowledge_chunks
        WHERE source_id = knowledge_sources.id AND (content GLOB '*[ぁ-힣]*' OR version > 1))`,
  "create-rereading": rereading.createQueue,
  "read-all-again": rereading.readAllAgain,
  "read-workbooks-again": rereading.readWorkbooksAgain,
  "read-headings-again": rereading.readAllAgain,
  "read-lists-again": rereading.readListsAgain,
  "read-radicals-again": rereading.readPdfsAgain,
  "read-tables-again": rereading.readAllAgain,
  "note-words": noteWordsOf("knowledge_index"),
  "read-spaced-again": rereading.readAllAgain,
  "read-rows-again": rereading.readPdfsAgain,
  "read-office-again": rereading.readAllAgain,
  "read-merged-again": rereading.readOfficeTablesAgain,
};

export const passageOf = (row: Row): KnowledgePassage => ({
  headingPath: JSON.parse(row["heading_path"] as string) as string[],
  content: row["content"] as string,
});

export const passageTerms = ({ headingPath, content }: KnowledgePassage): string[] =>
  indexTerms([...headingPath, content].join("\n"));

export function indexChunk(plane: ControlPlane, position: number | bigint, passage: KnowledgePassage): void {
  const terms = passageTerms(passage);
  plane.sql
    .run`INSERT OR REPLACE INTO knowledge_index (rowid, terms) VALUES (${BigInt(position)}, ${terms.join(" ")})`;
  noteWords(plane, terms);
}

/** Until the last of a text's passages is stored, they count down from -1, where nobody searches or reads. */
export function insertUnfinishedChunk(
  plane: ControlPlane,
  source: Source,
  ordinal: number,
  passage: KnowledgePassage,
): void {
  const { lastInsertRowid } = plane.sql
    .run`INSERT INTO knowledge_chunks VALUES (NULL, ${newId()}, ${-1 - ordinal},
    ${JSON.stringify(passage.headingPath)}, ${passage.content}, 1, ${new Date(plane.now()).toISOString()},
    ${source.workspaceId}, ${source.id})`;
  indexChunk(plane, lastInsertRowid, passage);
}

export function dropUnfinishedChunks({ sql }: ControlPlane, source: Source): void {
  sql.run`DELETE FROM knowledge_chunks WHERE source_id = ${source.id} AND ordinal < 0`;
}

/** Puts the new passages in the place of the old ones. */
export function finishChunks({ sql }: ControlPlane, source: Source): void {
  sql.run`DELETE FROM knowledge_chunks WHERE source_id = ${source.id} AND ordinal >= 0`;
  sql.run`UPDATE knowledge_chunks SET ordinal = -1 - ordinal WHERE source_id = ${source.id}`;
}

export const listChunks = ({ sql }: ControlPlane, source: Source): AgentKnowledgeChunk[] =>
  sql.all`SELECT * FROM knowledge_chunks WHERE source_id = ${source.id} AND ordinal >= 0 ORDER BY ordinal`.map(
    (row) => {
      const passage = passageOf(row);
      return {
        ...passage,
        id: row["id"] as string,
        sourceId: source.id,
        ordinal: row["ordinal"] as number,
        characterCount: Array.from(passage.content).length,
        maximumCharacters: KNOWLEDGE_CHUNK_MAX_CHARACTERS,
        estimatedTokens: Math.ceil(Buffer.byteLength(passage.content) / 4),
        hasEmbedding: false,
        version: row["version"] as number,
        createdAt: row["created_at"] as string,
      };
    },
  );
