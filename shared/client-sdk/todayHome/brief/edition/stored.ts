/*
 * Makes, checks and prunes the records in which editions are stored. A new record holds just the
 * facts and materials that its cards cite, with a document built from them. On reading, the same
 * request is put together from the stored fields and the document is built again, so the stored
 * one counts only if both agree. A document that fails is tried once more with a plain layout, and
 * without one there is no edition. Withdrawing sources reads the record first and then creates it
 * again from what is left.
 */
import type { Locale } from "@corvane/localization/locales.ts";
import { hasExactKeys, isRecord, valueAt } from "../../../validation/values.ts";
import {
  MAX_BRIEF_BATCH_LENGTH,
  type TodayBriefBatch,
  type TodayBriefEditionKind,
} from "../../briefBatches.ts";
import { citedTodayBriefMaterials } from "../citedMaterials.ts";
import { normalizeTodayBriefContent } from "../content.ts";
import {
  createTodayBriefPlaygroundDocument,
  type TodayBriefAnalysisCard,
  type TodayBriefDocumentRequest,
  type TodayBriefPlayground,
  type TodayBriefPlaygroundDocument,
} from "../document.ts";
import type { TodayBriefFacts } from "../facts.ts";
import { todayBriefSourceFingerprint } from "../fingerprint.ts";
import { readableBriefSpec } from "../layout/readable.ts";
import type { TodayBriefEvidence, TodayBriefMaterials } from "../materials.ts";
import { normalizeTodayBriefHarnessRequest } from "../request.ts";
import { todayBriefHarnessUserEvidence } from "../userEvidence.ts";
import {
  TODAY_BRIEF_CONTENT_REVISION,
  type TodayBriefNarrativeCard,
  type TodayBriefStoredNarrative,
} from "./cards.ts";

/** An edition as it is kept: the cards with their layout, and what they rest on. */
export interface TodayBriefEdition extends TodayBriefBatch {
  readonly localDate: string;
  readonly narrativeLocale: Locale;
  readonly contentRevision: number;
  readonly presentationRevision: number;
  /** What was shown to the member; an edition that was never published isn't repeated to them either. */
  readonly publication: { readonly version: number };
  readonly narrative: TodayBriefStoredNarrative;
  /**
   * Reduced to what the kept facts cite, without the previous edition.
   */
  readonly input: TodayBriefMaterials;
  readonly harness?: TodayBriefPlaygroundDocument;
  /**
   * Holds the facts that the shown cards name, and is needed to rebuild the request when the
   * record is read.
   */
  readonly harnessFacts?: TodayBriefFacts;
  /** Of the facts, what the member has said themselves. */
  readonly harnessUserEvidence?: readonly TodayBriefEvidence[];
}

/**
 * What an edition is made from. Input and facts may hold more than the cards use, since
 * createTodayBriefEdition narrows both.
 */
export interface TodayBriefEditionContent {
  readonly kind: TodayBriefEditionKind;
  readonly localDate: string;
  readonly locale: Locale;
  readonly generatedAt: string;
  readonly input: TodayBriefMaterials;
  readonly facts: TodayBriefFacts;
}

/**
 * A card counts as work progress as soon as it cites one fact that isn't news. One that cites no
 * known fact is a news observation, because the test then holds for all facts.
 */
const narrativeCard =
  ({ facts }: TodayBriefFacts) =>
  ({
    title,
    summary,
    policy,
    sourceIds,
    factKeys,
    nextStep,
  }: TodayBriefAnalysisCard): TodayBriefNarrativeCard => ({
    title,
    insight: summary ?? policy?.sections[0]?.text ?? title,
    briefType: facts.every(({ key, kind }) => kind === "news" || !factKeys.includes(key))
      ? "news-observation"
      : "work-progress",
    sourceIds,
    factKeys,
    ...(nextStep !== undefined && { nextStep }),
  });

/** The cards of a playground that are wanted, in their order. */
function withCards({ content, spec }: TodayBriefPlayground, ids: readonly string[]): TodayBriefPlayground {
  const page = spec.elements[spec.root];
  const elements = new Map(Object.entries(spec.elements));
  // Removes an element with everything below it. The children are read before the deletion, as
  // they can't be found afterwards, and an element that is met twice has none the second time.
  const drop = (id: string) => {
    const children = elements.get(id)?.children ?? [];
    elements.delete(id);
    children.forEach(drop);
  };
  for (const { id } of content) if (!ids.includes(id)) drop(id);
  // The root still names the dropped cards as children, so its list is filtered too. The copy
  // leaves the caller's playground unchanged.
  if (page)
    elements.set(spec.root, { ...page, children: (page.children ?? []).filter((id) => ids.includes(id)) });
  return {
    version: 1,
    content: content.filter(({ id }) => ids.includes(id)),
    spec: { root: spec.root, elements: Object.fromEntries(elements) },
  };
}

/**
 * Gives an empty object rather than an empty list, so that spreading it adds no key to the record.
 */
function userEvidenceOf({ input, facts }: Pick<TodayBriefEditionContent, "input" | "facts">) {
  const harnessUserEvidence = todayBriefHarnessUserEvidence(input, facts);
  return harnessUserEvidence.length > 0 ? { harnessUserEvidence } : {};
}

/** The record of an edition with these of its cards; the last ones are left out if it gets too long. */
export function createTodayBriefEdition(
  playground: TodayBriefPlayground,
  { kind, localDate, locale, generatedAt, input, facts }: TodayBriefEditionContent,
  ids: readonly string[] = playground.content.map(({ id }) => id),
): TodayBriefEdition {
  const shown = withCards(playground, ids);
  // The narrowing runs from cards to fact keys, to facts, to materials. If card a cites f1 and
  // card b cites f2, leaving out b also takes f2 and what only f2 cites out of the record.
  const used = new Set(shown.content.flatMap(({ factKeys }) => factKeys));
  const harnessFacts = { facts: facts.facts.filter(({ key }) => used.has(key)) };
  // The previous edition is taken out so that records don't nest one in another.
  const { previousEdition: _, ...cited } = citedTodayBriefMaterials(input, harnessFacts);
  // requestOf builds this request again from the stored fields. What the document rests on must
  // therefore also be in the record, or it would fail its check on reading.
  const request = normalizeTodayBriefHarnessRequest({
    kind,
    localDate,
    locale,
    generatedAt,
    input: cited,
    facts: harnessFacts,
  });
  const harness = createTodayBriefPlaygroundDocument(shown, request);
  const edition: TodayBriefEdition = {
    id: kind === "welcome" ? kind : `${kind}:${localDate}`,
    kind,
    localDate,
    generatedAt,
    narrativeLocale: locale,
    contentRevision: TODAY_BRIEF_CONTENT_REVISION,
    presentationRevision: 2,
    publication: { version: 1 },
    narrative: { schemaVersion: 2, cards: harness.analysis.cards.map(narrativeCard(harnessFacts)) },
    input: cited,
    harness,
    harnessFacts,
    ...userEvidenceOf(request),
  };
  // Each round leaves out the last card and narrows the full input and facts anew: three cards
  // that are too long become the first two, then the first. A single card is returned whatever its
  // length.
  return ids.length > 1 && JSON.stringify(edition).length > MAX_BRIEF_BATCH_LENGTH
    ? createTodayBriefEdition(
        playground,
        { kind, localDate, locale, generatedAt, input, facts },
        ids.slice(0, -1),
      )
    : edition;
}

const KEYS = [
  "version",
  "format",
  "playground",
  "analysis",
  "cards",
  "generatedAt",
  "locale",
  "sourceSignature",
];

/** The document made anew from its layout, if what is stored says the same. */
export function verifyStoredTodayBriefPlayground(
  stored: unknown,
  request: TodayBriefDocumentRequest,
): TodayBriefPlaygroundDocument {
  const refuse = () => new Error("TODAY_BRIEF_PLAYGROUND_INVALID");
  // A missing key is refused just as an extra one is.
  if (!isRecord(stored) || !hasExactKeys(stored, KEYS)) throw refuse();
  const { version, format, cards, generatedAt, locale, sourceSignature, playground, analysis } = stored;
  const isOfRequest =
    generatedAt === request.generatedAt &&
    locale === request.locale &&
    sourceSignature === request.sourceSignature;
  const isKnown = version === 2 && format === "json-render" && Array.isArray(cards) && cards.length === 0;
  if (!isOfRequest || !isKnown) throw refuse();
  // The stored analysis is compared but not returned: it is derived again from the playground, and
  // a different fingerprint refuses the whole document.
  const document = createTodayBriefPlaygroundDocument(playground as TodayBriefPlayground, request);
  if (todayBriefSourceFingerprint(document.analysis) !== todayBriefSourceFingerprint(analysis))
    throw refuse();
  return document;
}

/**
 * These are stripped first and put back only from a request that could be normalized, so a stale
 * value can't slip through with the other fields.
 */
const HARNESS_FIELDS = ["harness", "harnessFacts", "harnessUserEvidence", "harnessNewsFocus"];

const requestOf = (batch: TodayBriefBatch) =>
  normalizeTodayBriefHarnessRequest({
    kind: batch.kind,
    localDate: batch["localDate"],
    locale: batch["narrativeLocale"] ?? "zh-CN",
    generatedAt: batch.generatedAt,
    input: batch["input"],
    facts: batch["harnessFacts"],
    newsFocus: batch["harnessNewsFocus"],
  });

/** The stored edition as far as it still proves itself: facts that quote its sources, and a document of these facts. */
export function refreshTodayBriefHarnessFields(batch: TodayBriefBatch): TodayBriefBatch {
  const plain = Object.fromEntries(
    Object.entries(batch).filter(([name]) => !HARNESS_FIELDS.includes(name)),
  ) as TodayBriefBatch;
  // Without facts there is no request to check a document against, so the other harness fields go
  // as well.
  if (batch["harnessFacts"] === undefined) return plain;
  try {
    const request = requestOf(batch);
    const { facts: harnessFacts, newsFocus = [] } = request;
    const fields = {
      harnessFacts,
      ...(newsFocus.length > 0 && { harnessNewsFocus: newsFocus }),
      ...userEvidenceOf(request),
    };
    // The inner failure costs just the document, while the facts and user evidence stay. If the
    // request itself can't be made, the outer catch drops all harness fields.
    try {
      const harness = verifyStoredTodayBriefPlayground(batch["harness"], request);
      return { ...plain, ...fields, harness };
    } catch {
      return { ...plain, ...fields };
    }
  } catch {
    return plain;
  }
}

/** The same cards without their layout, which another version of the application may have made. */
function readablePlayground(batch: TodayBriefBatch): TodayBriefPlaygroundDocument | undefined {
  try {
    const request = requestOf(batch);
    const content = normalizeTodayBriefContent(valueAt(batch, "harness", "playground", "content"), request);
    // Only the layout is new. The stored analysis must still match the one derived from this
    // content, so changed cards fail here too.
    const playground = { version: 1, content, spec: readableBriefSpec(content) };
    return verifyStoredTodayBriefPlayground({ ...(batch["harness"] as object), playground }, request);
  } catch {
    return undefined;
  }
}

/** The edition, if it can be shown: its cards and what they rest on are as they were accepted. */
export function readTodayBriefEdition(batch: TodayBriefBatch): TodayBriefEdition | undefined {
  const refreshed = refreshTodayBriefHarnessFields(batch);
  if (!Array.isArray(valueAt(refreshed, "narrative", "cards"))) return undefined;
  // The fallback takes the original batch, because the refreshed one has already lost the document
  // whose content is needed.
  const harness = refreshed["harness"] ?? readablePlayground(batch);
  return harness === undefined ? undefined : ({ ...refreshed, harness } as TodayBriefEdition);
}

/**
 * The stored edition without all that rests on withdrawn sources: their cards, facts and quotes. Undefined for one that
 * can't be read any more, as nobody could tell what it quotes.
 */
export function withoutTodayBriefSources(
  batch: TodayBriefBatch,
  withdrawnOf: (input: TodayBriefMaterials) => readonly string[],
): TodayBriefBatch | undefined {
  const edition = readTodayBriefEdition(batch);
  if (!edition?.harness || !edition.harnessFacts) return undefined;
  const { kind, localDate, narrativeLocale: locale, generatedAt, input, publication } = edition;
  const withdrawn = new Set(withdrawnOf(input));
  // One withdrawn source is enough: a fact that quotes a and b goes entirely when b is withdrawn.
  const isKept = ({ evidence }: { readonly evidence: readonly TodayBriefEvidence[] }) =>
    !evidence.some(({ sourceId }) => withdrawn.has(sourceId));
  const { profile } = input;
  const entries = profile?.entries.filter(isKept);
  const facts = { facts: edition.harnessFacts.facts.filter(isKept) };
  // Filtering can only shorten a list, so equal lengths mean that nothing was removed. Without a
  // profile both sides are undefined and count as equal.
  const isUntouched =
    facts.facts.length === edition.harnessFacts.facts.length && entries?.length === profile?.entries.length;
  // The same object goes back, with its publication version unchanged.
  if (isUntouched) return batch;
  // A card stays only if all its facts do. One that rests on f1 and f2 is dropped when f2 is gone,
  // even though f1 remains.
  const known = new Set(facts.facts.map(({ key }) => key));
  const { playground } = edition.harness;
  const ids = playground.content
    .filter(({ factKeys }) => factKeys.every((key) => known.has(key)))
    .map(({ id }) => id);
  const rest = { ...input, ...(profile && entries && { profile: { ...profile, entries } }) };
  const content = { kind, localDate, locale, generatedAt, input: rest, facts };
  // The new record starts at publication version 1, so the raised version has to come after the
  // spread: an edition at 1 becomes 2.
  return {
    ...createTodayBriefEdition(playground, content, ids),
    publication: { version: publication.version + 1 },
  };
}
