/*
 * Holds what the list and the edit dialog of the copies share: the query key, the error texts and
 * the calls their host has to supply.
 */
import type { PersonalWikiPage, PersonalWikiSnapshot } from "@corvane/client-sdk/personalWiki/cloudPages.ts";
import type { ErrorTable } from "../../data/errorMessage.ts";

export const COPIES = ["personalWiki", "copies"] as const;

export const copyErrors: ErrorTable = {
  PERSONAL_WIKI_PAGE_NOT_FOUND: "personalWiki.copies.gone",
  fallback: "personalWiki.actionFailed",
};

export interface WikiCopiesActions {
  readonly snapshot: () => Promise<PersonalWikiSnapshot>;
  readonly page: (id: string) => Promise<PersonalWikiPage>;
  /**
   * Takes both texts, even if only one changed, and the `updatedAt` of the version they are meant
   * to replace.
   */
  readonly update: (
    id: string,
    changes: Pick<PersonalWikiPage, "title" | "bodyMarkdown"> & { readonly expectedUpdatedAt: string },
  ) => Promise<unknown>;
  readonly delete: (id: string) => Promise<unknown>;
}
