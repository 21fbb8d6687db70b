import * as z from "zod/mini";
import { tryParse } from "../validation/parse.ts";
import { filled, list } from "../validation/schemas.ts";
import { parseJson } from "../validation/values.ts";
import { parseCompanionMemoryState, parseMemoryLibraryPage } from "./memoryResponses.ts";
import { profileCategories, type MemoryProfile } from "./profile/profile.ts";

const dreamingProfile = z.lazy(() =>
  z.object({
    entries: list(
      z.object({
        factId: filled(500),
        text: filled(2000),
        confidence: filled(80),
        category: z._default(z.enum(profileCategories), "basic"),
      }),
    ),
  }),
);

/** The profile that the companion's memory has concluded from confirmed facts. */
export function readDreamingProfile(text: string | null | undefined): MemoryProfile | undefined {
  const profile = tryParse(dreamingProfile, parseJson(text ?? ""));
  return (
    profile && {
      entries: profile.entries.map(({ factId, ...entry }) => ({
        ...entry,
        key: `memory:${factId}`,
        evidence: [],
        publishedConclusion: true,
      })),
    }
  );
}

export interface BriefMemoryContext {
  readonly profile: MemoryProfile | undefined;
  /** The title of the topic that covers a fact, by the fact's id. */
  readonly topics: ReadonlyMap<string, string>;
}

const FIRST_PAGE = { page: 1, pageSize: 20, category: "all", search: "", sort: "updated_desc" };

export async function loadTodayBriefMemoryContext(
  request: (request: object) => Promise<unknown>,
  locale: string,
): Promise<BriefMemoryContext> {
  const [state, page] = await Promise.all([
    request({ operation: "state", locale }).then(parseCompanionMemoryState),
    request({ operation: "library-page", locale, query: FIRST_PAGE })
      .then(parseMemoryLibraryPage)
      .catch(() => undefined),
  ]);
  // Topics of another version may speak of facts that have changed since.
  const items = page?.memoryVersion === state.memoryVersion ? (page?.items ?? []) : [];
  const topics = items
    .filter(({ stale }) => !stale)
    .flatMap(({ sourceFactIds, title }) => sourceFactIds.map((id) => [id, title] as const));
  return { profile: readDreamingProfile(state.dreamingProfile), topics: new Map(topics) };
}
