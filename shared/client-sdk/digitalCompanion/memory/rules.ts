import { todayBriefSourceFingerprint } from "../../todayHome/brief/fingerprint.ts";
import type { DigitalCompanionMemory, MemorySource } from "./items.ts";
import { normalizeMemoryKey } from "./keys.ts";
import type { CompanionMatter, CompanionMemoryKind, CompanionMemoryReasonCode } from "./vocabulary.ts";

/** What holds for a single fact. `merging.ts` has the rules for lists of them. */

/** Where a memory operation works; facts of other workspaces stay out of it. */
export interface MemoryScope {
  readonly workspaceId: string;
}

const DAY = 86_400_000;

const REASON_CODES: Partial<Record<CompanionMemoryKind, CompanionMemoryReasonCode>> = {
  preference: "STABLE_PREFERENCE",
  goal: "LONG_TERM_GOAL",
};
const TTL_DAYS: Partial<Record<CompanionMemoryKind, number>> = { preference: 730, goal: 365 };

export const defaultReasonCode = (kind: CompanionMemoryKind): CompanionMemoryReasonCode =>
  REASON_CODES[kind] ?? "REUSABLE_CONTEXT";

export const defaultMemoryTtlDays = (kind: CompanionMemoryKind): number => TTL_DAYS[kind] ?? 180;

export const memoryExpiry = (kind: CompanionMemoryKind, from: Date, days = defaultMemoryTtlDays(kind)) =>
  new Date(from.getTime() + days * DAY).toISOString();

/** How a request to remember begins. */
const REQUEST = /^\s*(?:请你|请|麻烦你|帮我)?(?:记住|记得|记下|别忘|不要忘)/;
/** What changes when somebody comes to like something, or no longer does it. Nothing else says the same of a subject. */
const LIKING =
  /我更?(?:不再|不)?(?:喜欢|讨厌|偏好|习惯|通常|一直)|我的(?:偏好|习惯)|\bi\s+(?:(?:do not|don['’]t|no longer)\s+)?(?:like|love|prefer|dislike|hate|usually|always)\b|\bmy\s+preference\b/g;

/** What somebody usually does they may well dislike. */
const HABIT =
  /我更?(?:不再|不)?(?:习惯|通常|一直)|我的习惯|\bi\s+(?:(?:do not|don['’]t|no longer)\s+)?(?:usually|always)\b/;

const withoutLiking = (content: string) => content.toLowerCase().replace(REQUEST, "").replace(LIKING, "");

const MAX_TOPIC_LENGTH = 96;

/** The first characters that fit, none of them cut in half. */
function startOf(text: string, maximum: number): string {
  const start = text.slice(0, maximum);
  return /[\ud800-\udbff]$/.test(start) ? start.slice(0, -1) : start;
}

/** The key of a fact that comes without one. Long ones may differ only at their end. */
export function defaultMemoryKey(kind: CompanionMemoryKind, content: string): string {
  const whole = withoutLiking(content)
    .replace(/[^\p{L}\p{N}]+/gu, "_")
    .replace(/^_+|_+$/g, "");
  const mark = whole.length > MAX_TOPIC_LENGTH ? `_${todayBriefSourceFingerprint(whole)}` : "";
  const topic = startOf(whole, MAX_TOPIC_LENGTH - mark.length) + mark;
  return normalizeMemoryKey(`${kind}:${topic || "general"}`) || `${kind}:general`;
}

/** A fact that was only marked keeps its key, and with it its place in the library. */
export const keyAfterEdit = (
  memory: DigitalCompanionMemory,
  { kind, content }: Pick<DigitalCompanionMemory, "kind" | "content">,
): string =>
  memory.matterRef !== undefined || (memory.kind === kind && memory.content === content)
    ? memory.memoryKey
    : defaultMemoryKey(kind, content);

/** "1.5" is not "15". */
const PUNCTUATION = /[\s，。！？、!?;；"“”'‘’（）()]|(?<!\d)[.,:：]|[.,:：](?!\d)/g;

/** Two texts with the same comparable form are the same fact. */
export const comparableMemoryContent = (text: string): string => text.replace(PUNCTUATION, "").toLowerCase();

/** "I like tea" and "I don't like tea" have the same one. */
export function memorySubject(content: string): string {
  const subject = comparableMemoryContent(withoutLiking(content));
  if (subject === "") return comparableMemoryContent(content);
  return HABIT.test(content.toLowerCase()) ? `habit ${subject}` : subject;
}

/** The user has asked for it, corrected it or marked it, so it goes only when they say so. */
export const isAskedFor = ({
  source,
  pinned = false,
}: Pick<DigitalCompanionMemory, "source"> & { readonly pinned?: boolean }): boolean =>
  source !== "model" || pinned;

/** The user has said or written it for this very purpose, and not in a file with many others. */
export const isWish = (
  memory: Pick<DigitalCompanionMemory, "source" | "importOrigin"> & { readonly pinned?: boolean },
): boolean => isAskedFor(memory) && (memory.pinned === true || memory.importOrigin === undefined);

/** When the member last had a say in it, which may be long before it was learned. */
export const settledAt = ({
  updatedAt,
  learnedAt,
  sourceOccurredAt = updatedAt,
}: DigitalCompanionMemory): number => Date.parse(updatedAt === learnedAt ? sourceOccurredAt : updatedAt);

/** How much of a query stands in a content, from 0 to 1; both in comparable form. */
export function memoryTextOverlap(query: string, content: string): number {
  if (content.includes(query) || query.includes(content)) return 1;
  const characters = Array.from(query);
  if (characters.length < 2) return 0;
  const pairs = characters.slice(1).map((character, index) => characters[index] + character);
  return pairs.filter((pair) => content.includes(pair)).length / pairs.length;
}

export const memoryVisibleToScope = (
  memory: Pick<DigitalCompanionMemory, "scope" | "workspaceId">,
  { workspaceId }: MemoryScope,
): boolean => memory.scope === "account" || memory.workspaceId === workspaceId;

export const isForgotten = ({ forgotten, lifecycle, profileOrigin }: DigitalCompanionMemory): boolean =>
  (forgotten ?? lifecycle?.forgotten ?? profileOrigin?.forgotten) === true;

/** Neither replaced, lapsed nor forgotten. */
export const isKnown = (memory: DigitalCompanionMemory): boolean =>
  memory.status === "active" && !isForgotten(memory);

export const companionMatterIsOpen = ({ lifecycle }: CompanionMatter): boolean =>
  lifecycle?.state === "open" && !lifecycle.forgotten;

/** Whether a newer statement may change what is known of a matter, or open it. */
export function mayUpdateCompanionMatter(
  memory: CompanionMatter | undefined,
  draft: CompanionMatter,
): boolean {
  if (!memory?.lifecycle) return true;
  const { forgotten, userControlled } = memory.lifecycle;
  return !forgotten && (!userControlled || draft.lifecycle?.userControlled === true);
}

/** Forgets one fact. It stays in the list, so that no other source brings it back. */
export function forgetMemory(
  memory: DigitalCompanionMemory,
  at: string,
  source?: MemorySource,
): DigitalCompanionMemory {
  const matter = memory.lifecycle ? forgetCompanionMatter(memory, at) : memory;
  return { ...forgetTodayBriefCompanionMemory(matter, at), ...(source && { forgottenFor: source }) };
}

export const forgetCompanionMatter = (
  memory: DigitalCompanionMemory,
  at: string,
): DigitalCompanionMemory => ({
  ...memory,
  lifecycle: { state: "closed", ...memory.lifecycle, updatedAt: at, forgotten: true },
});

/** Also marks where a fact of the profile came from, which may offer it again. */
export const forgetTodayBriefCompanionMemory = (
  { profileOrigin, ...memory }: DigitalCompanionMemory,
  at: string,
): DigitalCompanionMemory => ({
  ...memory,
  ...(profileOrigin && { profileOrigin: { ...profileOrigin, forgotten: true } }),
  forgotten: true,
  updatedAt: at,
});

/** The same fact under another id, as it was before it was forgotten. */
export function rememberAgain(
  memory: DigitalCompanionMemory,
  id: string,
  at: string,
): DigitalCompanionMemory {
  const { forgotten: _, forgottenFor: _for, lifecycle, profileOrigin, ...kept } = memory;
  const { forgotten: _closed, ...matter } = lifecycle ?? { state: "closed" };
  return {
    ...kept,
    ...(lifecycle && { lifecycle: matter }),
    ...(profileOrigin && { profileOrigin: { ...profileOrigin, forgotten: undefined } }),
    id,
    updatedAt: at,
  };
}

/** What a model concluded loses half of its confidence over its kind's lifetime; what the user said stays. */
export function digitalPartnerMemoryConfidence(memory: DigitalCompanionMemory, now: Date): number {
  if (memory.source !== "model" || memory.pinned) return memory.confidence;
  const age = Math.max(0, now.getTime() - Date.parse(memory.lastConfirmedAt));
  return memory.confidence * 0.5 ** (age / (defaultMemoryTtlDays(memory.kind) * DAY));
}

export const hasExpired = ({ pinned, expiresAt, ...matter }: DigitalCompanionMemory, now: Date): boolean =>
  !pinned &&
  !companionMatterIsOpen(matter) &&
  expiresAt !== undefined &&
  Date.parse(expiresAt) <= now.getTime();
