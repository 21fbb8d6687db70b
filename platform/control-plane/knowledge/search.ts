import { randomBytes } from "node:crypto";
import {
  SEARCH_SORTS,
  type KnowledgeEvidence,
  type KnowledgePage,
  type KnowledgeSearchHit,
  type KnowledgeSearchPage,
  type UnsearchedDocuments,
} from "@corvane/client-sdk/knowledge/records.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { askedParts, inTurn } from "../documents/text/askedParts.ts";
import { newestFirst } from "../documents/text/editions.ts";
import { indexTerms, markTerms, queryTerms } from "../documents/text/terms.ts";
import {
  allWords,
  heldTerms,
  hitsOf,
  likeHitsOf,
  selectLikeWords,
  selectRanked,
  shareLikeScores,
  withLikeWords,
  type WantedTerm,
} from "../documents/text/words.ts";
import type { ControlPlane } from "../module.ts";
import { databaseReader } from "../storage/databaseReader.ts";
import { fragment, joinFragments, type Fragment, type Row } from "../storage/fragments.ts";
import { parseCount, parsePageSize } from "../storage/paging.ts";
import { field } from "../storage/records.ts";
import { readableDocuments, type Reader } from "./access.ts";
import { ANY, toDocument, readDocuments, type DocumentFilter } from "./documentList.ts";
import { readEditions } from "./editions.ts";
import { excerptOf, passageOf, passageText, TITLE_REVISION } from "./passages.ts";
import { libraries, type StoredDocument } from "./store.ts";
import { documentView } from "./views.ts";

const MAX_TERMS = 24;
const MAX_EVIDENCE = 100;
const MAX_QUERY_LENGTH = 1000;
const INDEX = "knowledge_passage_index";

const fromIndex = fragment`FROM hits
  CROSS JOIN knowledge_passages AS passages ON passages.position = hits.passage
  CROSS JOIN knowledge_documents AS documents
    ON documents.workspace_id = passages.workspace_id AND documents.id = passages.document_id`;

/** Readers find what is published, and authors also what isn't yet. */
const isSearched = (plane: ControlPlane, reader: Reader, filter: Fragment) =>
  fragment`passages.workspace_id = ${reader.workspaceId}
    AND passages.revision IN (${TITLE_REVISION}, ifnull(${field("publishedRevision")}, ${field("revision")}))
    AND (${readableDocuments(plane, reader)}) AND (${filter})`;

interface FoundDocument {
  readonly document: StoredDocument;
  /** How many of the terms it holds. */
  readonly matched: number;
  readonly passages: readonly number[];
}

interface Slice {
  readonly order: Fragment;
  readonly offset: number;
  readonly limit: number;
}

/** Each term is looked up by itself, so that words may stand anywhere in a document. */
async function matchDocuments(
  plane: ControlPlane,
  wanted: readonly WantedTerm[],
  condition: Fragment,
  atLeast: number,
  { order, offset, limit }: Slice,
): Promise<{ items: FoundDocument[]; total: number }> {
  const hits = wanted.flatMap(({ term, like }, index) => [
    hitsOf(INDEX, index, [term]),
    ...(like.length > 0 ? [likeHitsOf(INDEX, index, like)] : []),
  ]);
  const rows = await plane.service(databaseReader).all(
    fragment`WITH hits AS MATERIALIZED (${joinFragments(hits, " UNION ALL ")}),
      found AS MATERIALIZED (
        SELECT documents.position AS document, term, min(rank) AS rank, passage
        ${fromIndex} WHERE ${condition} GROUP BY documents.position, term),
      ranked AS MATERIALIZED (
        SELECT document, sum(rank) AS rank, count(*) AS matched, json_group_array(passage) AS passages
        FROM found GROUP BY document HAVING count(*) >= ${atLeast})
      SELECT data, matched, passages, (SELECT count(*) FROM ranked) AS total
      FROM ranked CROSS JOIN knowledge_documents ON position = document
      ORDER BY ${order} LIMIT ${limit} OFFSET ${offset}`,
  );
  return {
    items: rows.map((row) => ({
      document: toDocument(row),
      matched: row["matched"] as number,
      passages: JSON.parse(row["passages"] as string) as number[],
    })),
    total: Number(rows[0]?.["total"] ?? 0),
  };
}

/** The passage that holds most of the terms; the title's own has nothing to quote. */
function bestPassage({ sql }: ControlPlane, positions: readonly number[], wanted: readonly WantedTerm[]) {
  const passages = sql.all`SELECT * FROM knowledge_passages
    WHERE position IN (SELECT value FROM json_each(${JSON.stringify(positions)})) AND revision <> ${TITLE_REVISION}`.map(
    passageOf,
  );
  const counts = passages.map((passage) => heldTerms(wanted, new Set(indexTerms(passageText(passage)))).size);
  return passages[counts.indexOf(Math.max(...counts))];
}

export interface SearchRequest {
  readonly query?: string | undefined;
  readonly sort?: string | undefined;
  readonly minScore?: string | undefined;
  readonly page?: string | number | undefined;
  readonly pageSize?: string | number | undefined;
  readonly searchSession?: string | undefined;
}

export const searchTerms = (query: string): string[] =>
  queryTerms(query.slice(0, MAX_QUERY_LENGTH)).slice(0, MAX_TERMS);

async function wantedTerms(plane: ControlPlane, terms: readonly string[]): Promise<WantedTerm[]> {
  return withLikeWords(terms, await plane.service(databaseReader).all(selectLikeWords(terms)));
}

/** Two words must both be there; of more, half are enough. */
const usualShare = (terms: number) => (terms < 3 ? terms : Math.ceil(terms / 2));

/** The same id for all pages of a search, by which its results are rated. */
function noteSearch(
  plane: ControlPlane,
  { workspaceId, actorId }: Reader,
  query: string,
  given = "",
): string {
  const known = plane.sql.get`SELECT 1 FROM knowledge_searches
    WHERE id = ${given} AND workspace_id = ${workspaceId} AND actor_id = ${actorId} AND query = ${query}`;
  if (known) return given;
  const id = randomBytes(24).toString("base64url");
  plane.sql.run`INSERT INTO knowledge_searches (id, workspace_id, actor_id, query, at)
    VALUES (${id}, ${workspaceId}, ${actorId}, ${query}, ${plane.now()})`;
  return id;
}

export async function searchDocuments(
  plane: ControlPlane,
  reader: Reader,
  request: SearchRequest,
  filter: DocumentFilter = ANY,
): Promise<KnowledgeSearchPage> {
  const query = (request.query ?? "").trim().slice(0, MAX_QUERY_LENGTH);
  const terms = searchTerms(query);
  const wanted = await wantedTerms(plane, terms);
  const words = allWords(wanted);
  const page = parseCount(request.page, "page") || 1;
  const pageSize = parsePageSize(request.pageSize);
  const sort = isOneOf(request.sort, SEARCH_SORTS) ? request.sort : "relevance";
  const order = {
    relevance: terms.length > 0 ? fragment`rank` : fragment`${field("updatedAt")} DESC`,
    updated: fragment`${field("updatedAt")} DESC`,
    title: fragment`without_accents(lower(${field("title")}))`,
  }[sort];
  // Of two with one title, the newer one is mostly meant.
  const slice = { order: fragment`${order}, position DESC`, offset: (page - 1) * pageSize, limit: pageSize };
  const asked = Math.ceil(Math.min(1, Number(request.minScore) || 0) * terms.length);

  const find = async () => {
    if (terms.length === 0) {
      // A query of nothing but marks finds nothing; without one, there is everything.
      if (query !== "") return { items: [], total: 0 };
      const all = await readDocuments(plane, reader, filter, slice.order, request);
      return { ...all, items: all.items.map((document) => ({ document, matched: 0, passages: [] })) };
    }
    const condition = isSearched(plane, reader, filter);
    const usual = Math.max(asked, usualShare(terms.length));
    const match = (atLeast: number, part = slice) => matchDocuments(plane, wanted, condition, atLeast, part);
    const found = await match(usual);
    const least = Math.max(1, asked);
    if (found.items.length > 0 || usual === least) return found;
    // A whole question rarely stands in a document. Behind the last page of what has been found comes nothing.
    const hasEarlier = page > 1 && (await match(usual, { ...slice, offset: 0, limit: 1 })).items.length > 0;
    return hasEarlier ? found : match(least);
  };
  const { items, total } = await find();
  const view = documentView(plane, reader);
  return {
    items: items.map(({ document, matched, passages }): KnowledgeSearchHit => {
      const passage = passages.length > 0 ? bestPassage(plane, passages, wanted) : undefined;
      return {
        document: view(document),
        title: markTerms(document.title, words),
        excerpt: passage ? excerptOf(passage.content, words) : [],
        ...(passage && {
          passage: {
            ordinal: passage.ordinal,
            headingPath: passage.headingPath,
            startMs: passage.startMs,
          },
        }),
        score: terms.length === 0 ? 1 : matched / terms.length,
      };
    }),
    total,
    page,
    pageSize,
    searchSession: noteSearch(plane, reader, query, request.searchSession),
  };
}

const MAX_UNSEARCHED_TITLES = 10;

/** Whoever looks for something in scans, pictures and documents not yet read must not take it for absent. */
export async function unsearchedDocuments(
  plane: ControlPlane,
  reader: Reader,
  filter: DocumentFilter,
): Promise<UnsearchedDocuments> {
  const { items, total } = await readDocuments(
    plane,
    reader,
    fragment`(${filter}) AND NOT EXISTS (SELECT 1 FROM knowledge_passages AS passages
      WHERE passages.workspace_id = knowledge_documents.workspace_id AND passages.document_id = knowledge_documents.id
        AND passages.revision = ifnull(${field("publishedRevision")}, ${field("revision")}))`,
    fragment`${field("updatedAt")} DESC, position`,
    { pageSize: MAX_UNSEARCHED_TITLES },
  );
  return { total, titles: items.map(({ title }) => title) };
}

export const referenceOf = (documentId: string, revision: number, ordinal: number): string =>
  `${documentId}.${revision}.${ordinal}`;

/** Most words of a letter or a spoken question only lead to what is asked. */
const ASKED_TERMS = 3;

/** More documents are seldom named by a question. */
const MAX_TITLED = 20;

/**
 * What a document is about often stands in its title alone, as in "Data sheet PX-380". So whatever text such a document
 * has is considered, too, and holds its title's words.
 */
async function rankPassages(plane: ControlPlane, terms: readonly string[], condition: Fragment) {
  const wanted = await wantedTerms(plane, terms);
  const rows = await plane.service(databaseReader).all(
    fragment`WITH hits AS MATERIALIZED (${selectRanked(INDEX, wanted)}),
      found AS MATERIALIZED (
        SELECT passage, hits.rank AS rank, documents.position AS document, passages.revision
        ${fromIndex} WHERE ${condition}),
      best AS MATERIALIZED (
        SELECT passage, rank FROM found WHERE revision <> ${TITLE_REVISION}
        ORDER BY rank, passage DESC LIMIT ${MAX_EVIDENCE}),
      titled AS MATERIALIZED (
        SELECT document, rank FROM found WHERE revision = ${TITLE_REVISION} ORDER BY rank LIMIT ${MAX_TITLED}),
      inside AS MATERIALIZED (
        SELECT passages.position AS passage, titled.rank + ifnull(found.rank, 0) AS rank
        FROM titled CROSS JOIN knowledge_documents AS documents ON documents.position = titled.document
        CROSS JOIN knowledge_passages AS passages
          ON passages.workspace_id = documents.workspace_id AND passages.document_id = documents.id
            AND passages.revision = ifnull(${field("publishedRevision")}, ${field("revision")})
        LEFT JOIN found ON found.passage = passages.position
        WHERE passages.position NOT IN (SELECT passage FROM best)
        ORDER BY 2, ordinal LIMIT ${MAX_EVIDENCE})
      SELECT passages.*, data, (
        SELECT created_at FROM knowledge_revisions AS revisions
        WHERE revisions.workspace_id = passages.workspace_id AND revisions.document_id = passages.document_id
          AND revisions.revision = passages.revision) AS stored_at
      FROM (SELECT 0 AS place, * FROM best UNION ALL SELECT 1, * FROM inside) AS hits
      CROSS JOIN knowledge_passages AS passages ON passages.position = hits.passage
      CROSS JOIN knowledge_documents AS documents
        ON documents.workspace_id = passages.workspace_id AND documents.id = passages.document_id
      ORDER BY place, rank, ordinal`,
  );
  const passages = rows.map(passageOf);
  const found = rows.map(toDocument);
  const scores = shareLikeScores(
    wanted,
    found.map(({ title, tags }, index) => {
      const passage = passages[index];
      return new Set(indexTerms([title, ...tags, passage ? passageText(passage) : ""].join("\n")));
    }),
    ASKED_TERMS,
  );
  const hits = rows
    .flatMap((row, index) => {
      const [document, passage, score = 0] = [found[index], passages[index], scores[index]];
      return document && passage ? { row, document, passage, score } : [];
    })
    .toSorted((one, other) => other.score - one.score);
  const ranked = newestFirst(hits, ({ document: { title }, row }) => ({
    title,
    storedAt: row["stored_at"] as string,
  }));
  return ranked.slice(0, MAX_EVIDENCE);
}

/** Of a long list, only the passage with its first words may be found. Nothing is missing that is given beside it. */
export function markParts(
  { sql }: ControlPlane,
  { workspaceId }: Reader,
  given: readonly KnowledgeEvidence[],
): KnowledgeEvidence[] {
  const references = new Set(given.map(({ reference }) => reference));
  return given.map((passage) => {
    const { documentId, revision, reference, headingPath } = passage;
    const ordinal = Number(reference.split(".").at(-1));
    const beside = sql.all`SELECT ordinal FROM knowledge_passages
      WHERE workspace_id = ${workspaceId} AND document_id = ${documentId} AND revision = ${revision}
        AND ordinal IN (${ordinal - 1}, ${ordinal + 1}) AND heading_path = ${JSON.stringify(headingPath)}`;
    const isGiven = (row: Row) => references.has(referenceOf(documentId, revision, row["ordinal"] as number));
    return { ...passage, isPart: !beside.every(isGiven) };
  });
}

/** The passages that bear most on a question, from any documents. */
export async function retrieveEvidence(
  plane: ControlPlane,
  reader: Reader,
  query: string,
  { page, pageSize }: { readonly page: number; readonly pageSize: number },
  filter: DocumentFilter = ANY,
  editionsAmong = filter,
): Promise<KnowledgePage<KnowledgeEvidence>> {
  const condition = isSearched(plane, reader, filter);
  const found = await Promise.all(askedParts(query).map((terms) => rankPassages(plane, terms, condition)));
  const ranked = [...Map.groupBy(inTurn(found), ({ row }) => row["position"]).values()].map((same) =>
    same.reduce((best, each) => (each.score > best.score ? each : best)),
  );
  const shown = ranked.slice((page - 1) * pageSize, page * pageSize);
  const titles = shown.map(({ document }) => document.title);
  const editions = await readEditions(plane, reader, titles, editionsAmong);
  const items = shown.map(({ row, document: { id, title, libraryId }, passage, score }) => {
    const revision = row["revision"] as number;
    return {
      reference: referenceOf(id, revision, passage.ordinal),
      documentId: id,
      title,
      libraryName: libraries.find(plane, reader, libraryId)?.name ?? "",
      revision,
      headingPath: passage.headingPath,
      content: passage.content,
      edition: editions.get(id),
      startMs: passage.startMs,
      score: Math.min(1, score),
    };
  });
  return { total: ranked.length, page, pageSize, items: markParts(plane, reader, items) };
}
