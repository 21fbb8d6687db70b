/*
 * Gathers the wiki's types for the user interface, passing on shared records and adding the
 * document union and the query signature.
 */
import type {
  ExternalMarkdownDocument,
  PersonalWikiDocument,
} from "../../../src/shared/personalWiki/records.ts";
import type {
  PersonalWikiIndexResult,
  PersonalWikiQuery,
} from "../../../src/shared/personalWiki/wikiIndex.ts";

export type {
  PersonalWikiEntry,
  PersonalWikiGraphEdge,
  PersonalWikiGraphNode,
  PersonalWikiIndexResult,
  PersonalWikiIndexStatus,
  PersonalWikiQuery,
} from "../../../src/shared/personalWiki/wikiIndex.ts";
export type {
  PersonalWikiLocalSnapshot,
  PersonalWikiRepository,
} from "../../../src/shared/personalWiki/records.ts";

export type WikiDocument = PersonalWikiDocument | ExternalMarkdownDocument;

/**
 * Tells the two kinds of document apart by the presence of the `sourceId` key, whatever its value,
 * so a wiki's own document must not carry that key.
 */
export const isExternalDocument = (document: WikiDocument): document is ExternalMarkdownDocument =>
  "sourceId" in document;

export type QueryWiki = (repositoryId: string, query: PersonalWikiQuery) => Promise<PersonalWikiIndexResult>;
