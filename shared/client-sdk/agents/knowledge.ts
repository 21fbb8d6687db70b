import { failureCode } from "../errors/failures.ts";
import type { AttachmentCitation } from "../files/evidence.ts";
import type { KnowledgeSourceAccess } from "../knowledge/sourceAccess.ts";
import type { PageQuery } from "./directory.ts";

/** By file extension. */
export const KNOWLEDGE_FILE_TYPES: ReadonlyMap<string, string> = new Map([
  ["md", "text/markdown"],
  ["markdown", "text/markdown"],
  ["txt", "text/plain"],
  ["json", "application/json"],
  ["html", "text/html"],
  ["htm", "text/html"],
  ["csv", "text/csv"],
  ["pdf", "application/pdf"],
  ["docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"],
  ["xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"],
  ["pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"],
  ["xmind", "application/x-xmind"],
  ["epub", "application/epub+zip"],
  ["mhtml", "application/x-mimearchive"],
  ["mht", "application/x-mimearchive"],
]);

export const KNOWLEDGE_MEDIA_TYPES: readonly string[] = [
  ...new Set(KNOWLEDGE_FILE_TYPES.values()),
  "application/vnd.xmind.workbook",
];

/** A file that an employee knows. Processing starts by itself and is announced as "knowledge_source" events. */
export interface KnowledgeSource {
  readonly id: string;
  readonly employeeId: string;
  readonly fileId: string;
  readonly displayName: string;
  readonly mediaType: string;
  readonly length: number;
  readonly status: "PROCESSING" | "READY" | "FAILED" | "TERMINATED";
  readonly failureCode?: string | undefined;
  readonly archived: boolean;
  /** In whose conversations it is recalled; "OWNER" is who uploaded it. */
  readonly access: KnowledgeSourceAccess;
  readonly ownerId: string;
  readonly chunkCount: number;
  readonly version: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface KnowledgeQuery extends PageQuery {
  readonly query: string;
  readonly locale: string;
}

export interface KnowledgeDocumentQuery extends KnowledgeQuery {
  readonly libraryId?: string | undefined;
  readonly folderId?: string | undefined;
}

export interface KnowledgeSourceQuery extends KnowledgeDocumentQuery {
  /** "archived" lists the archived sources instead of the others. */
  readonly view?: string | undefined;
  readonly container?: string | undefined;
  readonly part?: "directories" | "files" | undefined;
}

export interface KnowledgeLibraryQuery extends KnowledgeQuery {
  /** "bound" lists all that the employee has been given: libraries, folders and documents. */
  readonly scope: "bound" | "all";
}

export interface KnowledgeFolderQuery extends PageQuery {
  readonly locale: string;
  readonly parentId?: string | undefined;
}

/** A library of the workspace, or a folder or document in one. */
export interface KnowledgeLibraryEntry {
  readonly id: string;
  readonly name: string;
  readonly bound: boolean;
  /** Only where all that is bound is listed. */
  readonly kind?: "library" | "folder" | "document";
  /** Of a folder or document there. */
  readonly libraryId?: string;
}

export interface KnowledgeFolderFiles {
  readonly libraryId: string;
  readonly folderId: string;
  readonly query: string;
  readonly excluded: readonly string[];
}

export interface KnowledgeUploadPolicy {
  /** In lower case, without the dot. */
  readonly allowedExtensions: readonly string[];
  readonly maxFileBytes: number;
  /** In one batch. */
  readonly maxFiles: number;
  /** 0 until it is first saved. */
  readonly version: number;
}

export interface KnowledgePassage {
  readonly headingPath: readonly string[];
  readonly content: string;
}

export interface KnowledgePreview {
  readonly displayName: string;
  readonly characterCount: number;
  readonly chunkCount: number;
  /** The first twenty. */
  readonly chunks: readonly KnowledgePassage[];
}

export const KNOWLEDGE_DECISIONS = ["ACTIVE", "REJECTED"] as const;
export type KnowledgeDecision = (typeof KNOWLEDGE_DECISIONS)[number];

interface GraphElement {
  readonly id: string;
  readonly status: "CANDIDATE" | KnowledgeDecision;
  readonly version: number;
}

export interface KnowledgeGraphNode extends GraphElement {
  readonly label: string;
  readonly type: "DOCUMENT" | "SECTION" | "TERM";
}

export interface KnowledgeGraphEdge extends GraphElement {
  readonly sourceNodeId: string;
  readonly targetNodeId: string;
  readonly predicate: "contains" | "mentions";
}

/** A source's outline and the terms that it emphasises. */
export interface KnowledgeGraph {
  readonly nodes: readonly KnowledgeGraphNode[];
  readonly edges: readonly KnowledgeGraphEdge[];
}

export const RETRIEVAL_MODES = ["KEYWORD", "SEMANTIC", "HYBRID"] as const;

export interface KnowledgeRetrievalScope {
  readonly sourceIds?: readonly string[] | undefined;
  readonly minimumScore?: number | undefined;
  readonly mode?: (typeof RETRIEVAL_MODES)[number] | undefined;
}

export interface KnowledgeHit extends KnowledgePassage, Omit<AttachmentCitation, "excerpt"> {
  readonly sourceId: string;
  readonly sourceName: string;
  readonly fileId: string;
  /** From 0 to 1: how much of the query it matches. */
  readonly score: number;
}

export interface KnowledgeRetrievalResult {
  readonly query: string;
  /** The mode that was used. Without embeddings "HYBRID" is "KEYWORD", and "SEMANTIC" fails. */
  readonly mode: (typeof RETRIEVAL_MODES)[number];
  readonly hits: readonly KnowledgeHit[];
  readonly durationMillis: number;
}

/** The codes that a page has texts for. */
export function knowledgeSourceProblemCode(failure: unknown): string | undefined {
  const code = failureCode(failure);
  return code !== undefined && /^(?:KNOWLEDGE_|RUDUZOROR_|WORKER_)/.test(code) ? code : undefined;
}
