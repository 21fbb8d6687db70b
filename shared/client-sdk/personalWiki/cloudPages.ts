import { z } from "zod/mini";

/** A wiki page that the platform keeps for the member, made from one of their files. */
export interface PersonalWikiPage {
  readonly id: string;
  readonly fileId: string;
  readonly title: string;
  readonly summary: string;
  readonly bodyMarkdown: string;
  readonly sourceName: string;
  readonly mediaType: string;
  readonly status: string;
  readonly updatedAt: string;
  /** The document that it was copied from says something else by now. */
  readonly isOutdated?: boolean | undefined;
}

export interface PersonalWikiSnapshot {
  readonly pages: readonly PersonalWikiPage[];
}

export const MAX_WIKI_TITLE_LENGTH = 255;
export const MAX_WIKI_BODY_LENGTH = 2_000_000;

const text = (maximum: number) =>
  z.string().check(z.refine((value) => value.trim() !== "" && value.length <= maximum));

export const personalWikiPageUpdateSchema = z.object({
  title: text(MAX_WIKI_TITLE_LENGTH),
  bodyMarkdown: text(MAX_WIKI_BODY_LENGTH),
  expectedUpdatedAt: z.string(),
});
