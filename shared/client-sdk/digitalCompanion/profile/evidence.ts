/*
 * Checks quotes against their sources and works out how strongly they back a profile entry. New
 * quotes are accepted or refused as a group, and evidenceDiagnostic then explains a refusal;
 * stored origins and work quotes are instead filtered one by one against what the profile still
 * cites. profileEntryEvidence comes last in the chain, adding to each quote the marks by which
 * entries are later judged. Quotes are compared in their comparable form throughout, except for
 * confirmed memories, where the wording itself must match.
 */
import * as z from "zod/mini";
import { tryParse } from "../../validation/parse.ts";
import { filled, list } from "../../validation/schemas.ts";
import { isSessionDetail } from "./details.ts";
import {
  keptEntries,
  type MemoryProfile,
  type ProfileEntry,
  type ProfileEvidence,
  type ProjectContext,
  type SourceOrigin,
} from "./profile.ts";
import { comparable, sentencesOf } from "./wording.ts";

const MAX_QUOTE = 180;
const MIN_COMPARABLE = 4;

/** Texts by the id of their source. */
export type SourceTexts = ReadonlyMap<string, string>;

export interface DerivedEvidence extends ProfileEvidence {
  /** The member said it, or has confirmed it. */
  readonly direct?: boolean;
  readonly publishedConclusion?: true;
  readonly projectContext?: true;
  /**
   * For project context the "memory:" prefix alone sets this; for ordinary evidence the quote must
   * also open a sentence in a confirmed memory.
   */
  readonly userConfirmedMemory?: boolean;
  /**
   * The entry's own text, set only if all its sources are personal documents. workClaimsSupported
   * then counts the claims in it as backed.
   */
  readonly personalDocumentFact?: string;
}

/**
 * Measures the comparable form, while MAX_QUOTE limits the quote as written.
 */
const quoted = (min: number) => (quote: string) => comparable(quote).length >= min;
const evidenceSchema = z.lazy(() =>
  z.strictObject({
    sourceId: filled(500),
    quote: filled(MAX_QUOTE).check(z.refine(quoted(MIN_COMPARABLE))),
  }),
);

/** Returns undefined if any quote is invalid, comes from elsewhere or isn't in its source. */
export function parseEvidenceQuotes(
  value: unknown,
  card?: SourceTexts,
  allowedIds?: Iterable<string>,
): ProfileEvidence[] | undefined {
  const items = tryParse(list(evidenceSchema, 3, 1), value);
  // Copied into a set because an iterator such as card.keys() can be read only once, while each
  // item needs the lookup.
  const allowed = allowedIds && new Set(allowedIds);
  // Without allowedIds any source will do, and without a card the wording isn't compared. A source
  // that the card lacks counts as empty text, which can't contain a quote of four or more
  // comparable characters.
  const isValid = items?.every(
    ({ sourceId, quote }) =>
      (allowed?.has(sourceId) ?? true) &&
      (!card || comparable(card.get(sourceId) ?? "").includes(comparable(quote))),
  );
  return isValid ? items?.map(({ sourceId, quote }) => ({ sourceId, quote: quote.trim() })) : undefined;
}

export type EvidenceDiagnostic =
  | "evidence-source-shape"
  | "evidence-shape"
  | "evidence-quote-length"
  | "evidence-quote-characters"
  | "evidence-card-scope"
  | "evidence-source-missing"
  | "evidence-quote-mismatch"
  | "evidence-source-or-quote";

/** Why a piece of evidence was refused. */
export function evidenceDiagnostic(
  { sourceId, quote }: { readonly sourceId?: unknown; readonly quote?: unknown },
  card: SourceTexts,
  sourceTexts?: SourceTexts,
): EvidenceDiagnostic {
  // Pairs the id with a quote known to pass, so that only the id can fail. The quote gets the same
  // treatment below with a known id.
  if (!parseEvidenceQuotes([{ sourceId, quote: "valid quote" }])) return "evidence-source-shape";
  if (typeof quote !== "string") return "evidence-shape";
  if (!quote.trim() || quote.length > MAX_QUOTE) return "evidence-quote-length";
  if (!parseEvidenceQuotes([{ sourceId: "memory:valid", quote }])) return "evidence-quote-characters";
  // No card is passed, so this asks only whether the id is among the card's keys.
  if (!parseEvidenceQuotes([{ sourceId, quote }], undefined, card.keys())) return "evidence-card-scope";
  if (!sourceTexts) return "evidence-source-or-quote";
  // Reached by elimination, without comparing the texts again. Call this only for evidence that
  // was refused, as a matching quote would be reported as a mismatch too.
  return sourceTexts.has(sourceId as string) ? "evidence-quote-mismatch" : "evidence-source-missing";
}

/**
 * Unknown fields are dropped here, not refused as in evidenceSchema. User evidence must come from
 * a conversation or a memory, and profileEntryEvidence relies on those prefixes.
 */
const projectContextSchema = z.lazy(() =>
  z.object({
    content: filled(Infinity),
    sourceId: filled(500),
    userEvidence: z.array(
      z.object({
        sourceId: filled(513).check(z.regex(/^(?:conversation|memory):/)),
        quote: filled(MAX_QUOTE),
      }),
    ),
    occurredAt: z.optional(z.number()),
  }),
);

export const parseProjectContext = (value: unknown): ProjectContext | undefined =>
  tryParse(projectContextSchema, value) as ProjectContext | undefined;

/** The last item of each key, in the order of the first. */
const distinct = <Item>(items: readonly Item[], key: (item: Item) => string): Item[] => [
  ...new Map(items.map((item) => [key(item), item])).values(),
];

// oxlint-disable-next-line no-control-regex
const plain = (max: number) => filled(max).check(z.regex(/^[^\u0000-\u001f]*$/));
const originSchema = z.lazy(() => z.strictObject({ sourceId: plain(500), origin: plain(80) }));

/**
 * One invalid item costs only itself, and anything but an array gives an empty list.
 */
const parseEach = <Item>(schema: Parameters<typeof tryParse<Item>>[0], value: unknown): Item[] =>
  Array.isArray(value) ? value.flatMap((item) => tryParse(schema, item) ?? []) : [];

/** Keeps the origins of sources that the profile still cites. */
export function parseProfileSourceOrigins(value: unknown, profile: MemoryProfile): SourceOrigin[] {
  const cited = new Set(
    keptEntries(profile).flatMap(({ evidence }) => evidence.map(({ sourceId }) => sourceId)),
  );
  const origins = parseEach(originSchema, value)
    .filter(({ sourceId }) => cited.has(sourceId))
    .map(({ sourceId, origin }) => ({ sourceId, origin: origin.trim() }));
  // A source may keep several origins, but those that differ only in case merge: "Mail" then
  // "mail" leaves "mail" in the first one's place. The fixed locale keeps the keys the same on
  // every device.
  return distinct(origins, ({ sourceId, origin }) =>
    JSON.stringify([sourceId, comparable(origin).toLocaleLowerCase("en-US")]),
  );
}

const evidenceKey = ({ sourceId, quote }: ProfileEvidence) => JSON.stringify([sourceId, comparable(quote)]);

/**
 * The quote must arrive already trimmed; here surrounding space is a reason to drop it, not
 * something to tidy up.
 */
const conversationQuote = z.lazy(() =>
  z.strictObject({
    sourceId: plain(500).check(z.regex(/^conversation:/)),
    quote: filled(MAX_QUOTE).check(
      z.refine((quote) => quote === quote.trim() && quoted(MIN_COMPARABLE)(quote)),
    ),
  }),
);

/** Keeps the conversation quotes that the profile's statements about work still rest on. */
export function parseWorkConversationQuotes(value: unknown, profile: MemoryProfile): ProfileEvidence[] {
  // Only work entries count, so a quote goes once the last work statement citing it is gone, even
  // if another category still cites it.
  const known = new Set(
    keptEntries(profile)
      .filter(({ category }) => category === "work")
      .flatMap(({ evidence }) => evidence.map(evidenceKey)),
  );
  return distinct(
    parseEach(conversationQuote, value).filter((item) => known.has(evidenceKey(item))),
    evidenceKey,
  );
}

const FIRST_PERSON = /^(?:我|本人|你|您|用户|私|저는|나는|(?:I|You)\b)/i;

/** Whether the quote opens a sentence about the member in a memory that they confirmed. */
export function isConfirmedUserMemoryEvidence(
  { confirmedUserMemoryEvidence = [] }: MemoryProfile,
  { sourceId, quote }: ProfileEvidence,
): boolean {
  const start = quote.trim().replace(/[。！？!?；;.]$/, "");
  // Every sentence starts with an empty string, so a quote of nothing but a full stop must end
  // here.
  if (!start || !sourceId.startsWith("memory:")) return false;
  return confirmedUserMemoryEvidence
    .filter((memory) => memory.sourceId === sourceId)
    .flatMap(({ content }) => sentencesOf(content, true))
    .map((sentence) => sentence.trimStart())
    .some((sentence) => sentence.startsWith(start) && FIRST_PERSON.test(sentence));
}

const WORK_DOMAIN =
  /\b(?:team|project|customer|product|company|department|role|industry)s?\b|团队|项目|客户|产品|公司|部门|岗位|行业|チーム|プロジェクト|顧客|製品|会社|部署|팀|프로젝트|고객|제품|회사|부서/i;

/**
 * A single quote that goes beyond its session, or names something of work, makes this false.
 * Without evidence it is true, as every holds for an empty list.
 */
export const evidenceOnlySessionDetail = ({ evidence }: ProfileEntry): boolean =>
  evidence.every(({ quote }) => isSessionDetail(quote) && !WORK_DOMAIN.test(quote));

/** Whether all that it rests on are the member's own documents. */
const isPersonalDocumentFact = ({ evidence }: ProfileEntry, { sourceOrigins = [] }: MemoryProfile) =>
  evidence.length > 0 &&
  evidence.every(({ sourceId }) =>
    sourceOrigins.some((source) => source.sourceId === sourceId && source.origin === "personal-document"),
  );

/**
 * The order of the cases matters. A published conclusion is its own evidence under its key, and
 * project context puts its user evidence in place of the entry's; only other entries have their
 * own quotes examined. There, explicit confidence or purely personal documents make all quotes
 * direct at once, while confirmation by a memory is decided for each quote.
 */
export function profileEntryEvidence(entry: ProfileEntry, profile: MemoryProfile): DerivedEvidence[] {
  const { key, text, confidence, evidence, projectContext, publishedConclusion } = entry;
  const isExplicit = confidence === "explicit";
  if (publishedConclusion) return [{ sourceId: key, quote: text, direct: isExplicit, publishedConclusion }];
  if (projectContext)
    return projectContext.userEvidence.map((item) => ({
      ...item,
      direct: true,
      projectContext: true,
      userConfirmedMemory: item.sourceId.startsWith("memory:"),
    }));
  const fromDocument = isPersonalDocumentFact(entry, profile);
  return evidence.map((item) => ({
    ...item,
    direct: isExplicit || fromDocument,
    userConfirmedMemory: isConfirmedUserMemoryEvidence(profile, item),
    ...(fromDocument && { personalDocumentFact: text }),
  }));
}
