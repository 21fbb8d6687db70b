import { isCalendarDate } from "../../../usage/reportQuery.ts";
import { isRecord, isString, parseJson } from "../../../validation/values.ts";
import { wallClock } from "../../nextTime.ts";
import type { TodayBriefFact } from "../facts.ts";
import type { TodayBriefEvidence, TodayBriefMaterials, TodayBriefPreviousEdition } from "../materials.ts";
import { comparableBriefText, todayBriefEvidenceText } from "../sources.ts";
import type { BriefStorage } from "./factsCheckpoint.ts";
import type { TodayBriefEdition } from "./stored.ts";

/** What the member has been told before. */

const DAY_MS = 24 * 60 * 60_000;
const WINDOW_DAYS = 2;

interface PublishedBatch {
  readonly id: string;
  readonly localDate: string;
  readonly publication?: { readonly version: number };
}

/** The content of the current edition, of the day's others, and of those of the two days before. */
export function partitionRecentBriefEditions<const Batch extends PublishedBatch, Item>(
  {
    localDate,
    editionId,
    batches,
  }: { readonly localDate: string; readonly editionId: string; readonly batches: readonly Batch[] },
  itemsOf: (batch: Batch) => readonly Item[],
) {
  const seen = new Set<string>();
  const sameEdition: Item[] = [];
  const sameDay: Item[] = [];
  const recentDays: Item[] = [];
  for (const batch of batches) {
    if (!batch.publication) continue;
    const key = JSON.stringify([batch.id, batch.publication.version]);
    const distance = (Date.parse(localDate) - Date.parse(batch.localDate)) / DAY_MS;
    if (seen.has(key)) continue;
    seen.add(key);
    if (!Number.isInteger(distance) || distance < 0 || distance > WINDOW_DAYS) continue;
    const list = batch.id === editionId ? sameEdition : distance === 0 ? sameDay : recentDays;
    list.push(...itemsOf(batch));
  }
  return { sameEdition, sameDay, recentDays };
}

/** What the new edition must not tell again as if it were new. */
export function previousTodayBriefEdition(
  { id, localDate }: { readonly id: string; readonly localDate: string },
  editions: readonly TodayBriefEdition[],
): TodayBriefPreviousEdition | undefined {
  const { sameDay, recentDays } = partitionRecentBriefEditions(
    { localDate, editionId: id, batches: editions },
    ({ narrative }) => narrative.cards.map(({ title, insight }) => ({ title, summary: insight })),
  );
  const cards = [...sameDay, ...recentDays];
  const [latest] = editions.filter((edition) => edition.id !== id);
  return latest && cards.length > 0 ? { id: latest.id, localDate: latest.localDate, cards } : undefined;
}

/** Editions tell the same time by the clocks of where they were made. */
const minuteOf = (time: string) => Math.floor(Date.parse(time) / 60_000);

/** What tells one version of a source from the next. */
function sourceVersions(materials: TodayBriefMaterials): ReadonlyMap<string, string> {
  const { conversations, externalTodoItems = [] } = materials;
  return new Map([
    ...todayBriefEvidenceText(materials),
    // An edition keeps no more of a conversation than it quotes.
    ...conversations.map(({ id, updatedAt = "" }) => [`conversation:${id}`, updatedAt] as const),
    // A form that couldn't be read in time is no change.
    ...externalTodoItems.map(
      ({ id, title, nodeName, dueAt }) =>
        [`external-todo:${id}`, JSON.stringify([title, nodeName, dueAt && minuteOf(dueAt)])] as const,
    ),
  ]);
}

/** The ways in which a text may name a day. */
function dayNames(localDate: string): readonly string[] {
  const date = new Date(localDate);
  const [month, day] = [date.getUTCMonth() + 1, date.getUTCDate()];
  const english = (["long", "short"] as const).flatMap((style) => {
    const name = new Intl.DateTimeFormat("en-US", { month: style, timeZone: "UTC" }).format(date);
    return [`${name} ${day}`, `${day} ${name}`];
  });
  return [localDate, `${month}月${day}日`, `${month}월 ${day}일`, ...english].map(comparableBriefText);
}

const namesDay = (text: string, names: readonly string[]) => {
  const plain = comparableBriefText(text);
  return names.some((name) => new RegExp(`(?<!\\d)${name}(?!\\d)`).test(plain));
};

/**
 * The facts that are worth telling: not those that an edition has told whose sources are the same since, unless they have
 * come due. What else such a source says stays open for as long as the model knows that edition.
 */
export function untoldTodayBriefFacts(
  facts: readonly TodayBriefFact[],
  input: TodayBriefMaterials,
  editions: readonly Pick<TodayBriefEdition, "localDate" | "input" | "harnessFacts">[],
  { localDate, timeZone }: { readonly localDate: string; readonly timeZone: string },
): TodayBriefFact[] {
  const versions = sourceVersions(input);
  const wallAt = wallClock(timeZone);
  const dueDays = new Map<string, string>(
    input.externalTodoItems?.flatMap(({ id, dueAt }) => {
      const time = Date.parse(dueAt ?? "");
      if (dueAt === undefined || Number.isNaN(time)) return [];
      // A bare date is that day everywhere.
      const day = isCalendarDate(dueAt) ? dueAt : new Date(wallAt(time)).toISOString().slice(0, 10);
      return [[`external-todo:${id}`, day] as const];
    }),
  );
  const today = dayNames(localDate);
  const told = editions.map((edition) => ({
    day: edition.localDate,
    isKnown: Date.parse(localDate) - Date.parse(edition.localDate) <= WINDOW_DAYS * DAY_MS,
    versions: sourceVersions(edition.input),
    quotes: Map.groupBy(
      edition.harnessFacts?.facts.flatMap(({ evidence }) => evidence) ?? [],
      ({ sourceId }) => sourceId,
    ),
  }));

  function isTold({ sourceId, quote }: TodayBriefEvidence): boolean {
    const text = comparableBriefText(quote);
    const due = dueDays.get(sourceId) ?? (namesDay(quote, today) ? localDate : "");
    return told.some(({ day, isKnown, versions: before, quotes }) => {
      const known = quotes.get(sourceId);
      const hasComeDue = day < due && due <= localDate;
      if (!known || before.get(sourceId) !== versions.get(sourceId) || hasComeDue) return false;
      return (
        !isKnown ||
        known.some((each) => {
          const other = comparableBriefText(each.quote);
          return other.includes(text) || text.includes(other);
        })
      );
    });
  }
  // Statements about the member say whom to write for.
  return facts.filter(({ kind, evidence }) => kind === "profile" || !evidence.every(isTold));
}

export interface DisplayedTodayBriefEdition {
  readonly batchId: string;
  readonly generatedAt: string;
  readonly signature: string;
  readonly displayedAt: string;
  readonly surface?: "library" | "harness";
}

const MAX_LENGTH = 32_000;
const MAX_DISPLAYED = 30;
const FIELDS = ["batchId", "generatedAt", "signature", "displayedAt", "surface"];
const displayedKey = (storageKey: string) => `${storageKey}:displayed-editions`;

function isDisplayed(value: unknown): value is DisplayedTodayBriefEdition {
  if (!isRecord(value) || Object.keys(value).some((name) => !FIELDS.includes(name))) return false;
  const { batchId, generatedAt, signature, displayedAt, surface } = value;
  return (
    isString(batchId) &&
    batchId.length <= 80 &&
    isString(signature) &&
    signature.length <= 100 &&
    isString(generatedAt) &&
    isString(displayedAt) &&
    Date.parse(displayedAt) >= Date.parse(generatedAt) &&
    (!("surface" in value) || surface === "library" || surface === "harness")
  );
}

export function readDisplayedTodayBriefEditions(
  storage: Pick<Storage, "getItem">,
  storageKey: string,
): DisplayedTodayBriefEdition[] {
  try {
    const text = storage.getItem(displayedKey(storageKey)) ?? "[]";
    const list = text.length > MAX_LENGTH ? [] : parseJson(text);
    return Array.isArray(list) ? list.filter(isDisplayed).slice(-MAX_DISPLAYED) : [];
  } catch {
    return [];
  }
}

/** Whether it is on this desktop's page for the first time. */
export function recordDisplayedTodayBriefEdition(
  storage: BriefStorage,
  storageKey: string,
  { id, generatedAt, harness }: Pick<TodayBriefEdition, "id" | "generatedAt" | "harness">,
  now = Date.now(),
): boolean {
  const known = readDisplayedTodayBriefEditions(storage, storageKey);
  if (known.some((each) => each.batchId === id && each.generatedAt === generatedAt)) return false;
  const entry: DisplayedTodayBriefEdition = {
    batchId: id,
    generatedAt,
    signature: harness?.sourceSignature ?? "",
    // A desktop whose clock runs ahead may have written it.
    displayedAt: new Date(Math.max(now, Date.parse(generatedAt))).toISOString(),
    surface: "harness",
  };
  try {
    storage.setItem(displayedKey(storageKey), JSON.stringify([...known, entry].slice(-MAX_DISPLAYED)));
  } catch {
    // Then it counts as new once more.
  }
  return true;
}
