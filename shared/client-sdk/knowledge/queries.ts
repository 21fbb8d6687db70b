import type {
  KnowledgeEvidence,
  KnowledgeLibrary,
  KnowledgePage,
  KnowledgeQueryRequest,
  KnowledgeReadRequest,
  KnowledgeReference,
  KnowledgeSearchPage,
  SearchedForAgents,
} from "./records.ts";

export type KnowledgeQueryOperation = "libraries" | "documents" | "retrieve" | "read" | "resolve";

export type KnowledgeQueryTransport = (
  operation: KnowledgeQueryOperation,
  body: object,
  signal?: AbortSignal,
) => Promise<unknown>;

/** Null counts as absent. */
type Loose<Fields> = { readonly [Name in keyof Fields]?: Fields[Name] | null | undefined };
type Paged = Pick<KnowledgeReadRequest, "page" | "pageSize">;

export interface KnowledgeQueries {
  listLibraries(
    request: Loose<KnowledgeQueryRequest>,
    signal?: AbortSignal,
  ): Promise<KnowledgePage<KnowledgeLibrary>>;
  searchDocuments(
    request: Loose<KnowledgeQueryRequest>,
    signal?: AbortSignal,
  ): Promise<SearchedForAgents<KnowledgeSearchPage>>;
  /** The passages that answer a question best. */
  retrieveEvidence(
    request: Loose<KnowledgeQueryRequest>,
    signal?: AbortSignal,
  ): Promise<SearchedForAgents<KnowledgePage<KnowledgeEvidence>>>;
  /** A document's passages in their order. */
  readEvidence(
    request: Omit<KnowledgeReadRequest, keyof Paged> & Loose<Paged>,
    signal?: AbortSignal,
  ): Promise<KnowledgePage<KnowledgeEvidence>>;
  /** Where the document of a citation is now, for a member who may still read it. */
  resolveReference(reference: string, signal?: AbortSignal): Promise<KnowledgeReference>;
}

const PAGED = { page: 1, pageSize: 10 };
const DEFAULTS = { query: "", ...PAGED, locale: "zh-CN" };

const withDefaults = (request: object, defaults: object) => ({
  ...defaults,
  ...Object.fromEntries(Object.entries(request).filter(([, value]) => value !== undefined && value !== null)),
});

export function createKnowledgeQueries(transport: KnowledgeQueryTransport): KnowledgeQueries {
  async function send<Result>(operation: KnowledgeQueryOperation, body: object, signal?: AbortSignal) {
    signal?.throwIfAborted();
    const result = await transport(operation, body, signal);
    signal?.throwIfAborted();
    return result as Result;
  }
  return {
    listLibraries: (request, signal) => send("libraries", withDefaults(request, DEFAULTS), signal),
    searchDocuments: (request, signal) => send("documents", withDefaults(request, DEFAULTS), signal),
    retrieveEvidence: (request, signal) => send("retrieve", withDefaults(request, DEFAULTS), signal),
    readEvidence: (request, signal) => send("read", withDefaults(request, PAGED), signal),
    resolveReference: (reference, signal) => send("resolve", { reference }, signal),
  };
}
