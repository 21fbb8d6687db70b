import type { KnowledgeQueryRequest, KnowledgeReadRequest } from "@corvane/client-sdk/knowledge/records.ts";
import type { Readers } from "../audiences/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { readEditions } from "./editions.ts";
import { listLibraries } from "./libraries.ts";
import { pageOfPassages } from "./passages.ts";
import { referenceOf, retrieveEvidence, searchDocuments, unsearchedDocuments } from "./search.ts";
import { libraries } from "./store.ts";
import { comparedTo, knownTo, librariesKnownTo, requireKnown } from "./workers.ts";

/** What agents ask, for a member alone or where everybody reads the answers. */
export const knowledgeQueries = (plane: ControlPlane, readers: Readers) => ({
  libraries: (caller: WorkspaceCaller, workerId: string, request: KnowledgeQueryRequest) =>
    listLibraries(plane, caller, { ...request, ids: librariesKnownTo(plane, caller, workerId, readers) }),

  async documents(
    caller: WorkspaceCaller,
    workerId: string,
    { query, page, pageSize, libraryIds }: KnowledgeQueryRequest,
  ) {
    const known = knownTo(plane, caller, workerId, readers, libraryIds);
    const { items, ...rest } = await searchDocuments(plane, caller, { query, page, pageSize }, known);
    const titles = items.map(({ document }) => document.title);
    const compared = comparedTo(plane, caller, workerId, readers, libraryIds);
    const editions = await readEditions(plane, caller, titles, compared);
    const found = {
      ...rest,
      items: items.map((hit) => ({ ...hit, edition: editions.get(hit.document.id) })),
    };
    // Without a query, all of them are listed.
    if (query.trim() === "") return found;
    return { ...found, unsearched: await unsearchedDocuments(plane, caller, known) };
  },

  async retrieve(
    caller: WorkspaceCaller,
    workerId: string,
    { query, libraryIds, ...paging }: KnowledgeQueryRequest,
  ) {
    const known = knownTo(plane, caller, workerId, readers, libraryIds);
    const compared = comparedTo(plane, caller, workerId, readers, libraryIds);
    const found = await retrieveEvidence(plane, caller, query, paging, known, compared);
    return { ...found, unsearched: await unsearchedDocuments(plane, caller, known) };
  },

  async read(
    caller: WorkspaceCaller,
    workerId: string,
    { documentId, page, pageSize }: KnowledgeReadRequest,
  ) {
    const document = requireKnown(plane, caller, workerId, documentId, readers);
    const compared = comparedTo(plane, caller, workerId, readers);
    const editions = await readEditions(plane, caller, [document.title], compared);
    const revision = document.publishedRevision ?? document.revision;
    const passages = pageOfPassages(plane, document, revision, page, pageSize);
    return {
      ...passages,
      items: passages.items.map(({ ordinal, endMs: _end, ...passage }) => ({
        ...passage,
        reference: referenceOf(document.id, revision, ordinal),
        documentId: document.id,
        title: document.title,
        libraryName: libraries.find(plane, caller, document.libraryId)?.name ?? "",
        revision,
        edition: editions.get(document.id),
        score: 1,
      })),
    };
  },
});
