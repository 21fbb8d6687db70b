import { isRecord, type ValueRecord } from "../validation/values.ts";
import { KNOWLEDGE_CHUNK_MAX_CHARACTERS } from "./limits.ts";

/** A piece of a knowledge source, as agents find it. */
export interface AgentKnowledgeChunk {
  readonly id: string;
  readonly sourceId: string;
  readonly ordinal: number;
  readonly headingPath: readonly string[];
  readonly content: string;
  readonly characterCount: number;
  readonly maximumCharacters: number;
  readonly estimatedTokens: number;
  readonly hasEmbedding: boolean;
  readonly version: number;
  readonly createdAt: string;
}

const text = (value: unknown) => (typeof value === "string" ? value : "");
const amount = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : 0);

function readChunk(entry: unknown): AgentKnowledgeChunk {
  const chunk: ValueRecord = isRecord(entry) ? entry : {};
  const { headingPath } = chunk;
  const content = text(chunk["content"]);
  return {
    id: text(chunk["id"]),
    sourceId: text(chunk["sourceId"]),
    ordinal: amount(chunk["ordinal"]),
    headingPath: Array.isArray(headingPath) ? headingPath.filter((part) => typeof part === "string") : [],
    content,
    characterCount: amount(chunk["characterCount"]) || Array.from(content).length,
    maximumCharacters: amount(chunk["maximumCharacters"]) || KNOWLEDGE_CHUNK_MAX_CHARACTERS,
    estimatedTokens: amount(chunk["estimatedTokens"]),
    hasEmbedding: chunk["hasEmbedding"] === true,
    version: amount(chunk["version"]),
    createdAt: text(chunk["createdAt"]),
  };
}

/** Refuses nothing: what a chunk lacks is shown as empty. */
export const parseAgentKnowledgeChunks = (chunks: unknown): AgentKnowledgeChunk[] =>
  Array.isArray(chunks) ? chunks.map(readChunk) : [];
