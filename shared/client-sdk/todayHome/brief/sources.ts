import { timesForModels } from "../../schedules/day.ts";
import { todayBriefSourceFingerprint } from "./fingerprint.ts";
import type { TodayBriefEvidence, TodayBriefFileSource, TodayBriefMaterials } from "./materials.ts";

export const TODAY_BRIEF_SOURCE_KINDS = [
  "task",
  "notification",
  "external-todo",
  "conversation",
  "memory",
  "news",
  "file",
] as const;
export type TodayBriefSourceKind = (typeof TODAY_BRIEF_SOURCE_KINDS)[number];

export const todayBriefFileSourceId = ({
  folder,
  relativePath,
}: Pick<TodayBriefFileSource, "folder" | "relativePath">): string => `file:${folder}/${relativePath}`;

export const todayBriefSourceKind = (sourceId: string): TodayBriefSourceKind | undefined =>
  TODAY_BRIEF_SOURCE_KINDS.find((kind) => sourceId.startsWith(`${kind}:`));

const lines = (...parts: readonly (string | undefined)[]) => parts.filter((part) => part).join("\n");

/** The member's own words mostly stand in the excerpt of the conversation already. */
const linesBeyond = (excerpt: string, userExcerpt: string) =>
  userExcerpt
    .split("\n")
    .filter((line) => !excerpt.includes(line.trim()))
    .join("\n");

type EvidenceTexts = readonly (readonly [id: string, text: string])[];

const evidenceTexts = new WeakMap<TodayBriefMaterials, EvidenceTexts>();

/** Every source of the materials with the text that facts may quote, in the order of the lists. */
export function todayBriefEvidenceText(materials: TodayBriefMaterials): EvidenceTexts {
  const known = evidenceTexts.get(materials) ?? readEvidenceText(materials);
  evidenceTexts.set(materials, known);
  return known;
}

function readEvidenceText(materials: TodayBriefMaterials): (readonly [id: string, text: string])[] {
  const { tasks, notifications = [], externalTodoItems = [], conversations, memories } = materials;
  const { news = [], files = [] } = materials;
  return [
    ...tasks.map((task) => [`task:${task.id}`, lines(task.title, task.status, task.recentActivity)] as const),
    ...notifications.map(({ id, title, body }) => [`notification:${id}`, lines(title, body)] as const),
    ...externalTodoItems.map(
      ({ id, title, nodeName, summary, dueAt }) =>
        [`external-todo:${id}`, lines(title, nodeName, summary, dueAt)] as const,
    ),
    ...conversations.map(
      ({ id, title, excerpt = "", userExcerpt = "" }) =>
        [`conversation:${id}`, lines(title, excerpt, linesBeyond(excerpt, userExcerpt))] as const,
    ),
    ...memories.map(({ id, summary }) => [`memory:${id}`, summary] as const),
    ...news.map(
      ({ id, title, summary, publisher, publishedAt }) =>
        [`news:${id}`, lines(title, summary, publisher, publishedAt)] as const,
    ),
    ...files.map(
      (file) => [todayBriefFileSourceId(file), lines(file.relativePath, file.modifiedAt)] as const,
    ),
  ];
}

/** When sources were written, as far as that is known: "tomorrow" means something else in each. */
export function todayBriefSourceTimes(materials: TodayBriefMaterials): ReadonlyMap<string, string> {
  const { conversations, memories, news = [], externalTodoItems = [] } = materials;
  const times = new Map<string, string>();
  const timeOf = timesForModels();
  const add = (kind: TodayBriefSourceKind, id: string, time: string | undefined) =>
    // A bare date stays one.
    time !== undefined &&
    times.set(`${kind}:${id}`, /T.*Z$/.test(time) && Date.parse(time) ? timeOf(time) : time);
  for (const { id, updatedAt } of conversations) add("conversation", id, updatedAt);
  for (const { id, updatedAt } of memories) add("memory", id, updatedAt);
  for (const { id, publishedAt } of news) add("news", id, publishedAt);
  for (const { id, createdAt } of externalTodoItems) add("external-todo", id, createdAt);
  return times;
}

/** One signature for all sources together: a document belongs to the sources that it was composed from. */
export const todayBriefSourceSignature = (materials: TodayBriefMaterials): string =>
  todayBriefSourceFingerprint(todayBriefEvidenceText(materials));

/** Text as the brief compares it: neither width nor white space nor capitals count. */
export const comparableBriefText = (text: string): string =>
  text.normalize("NFKC").replace(/\s+/g, "").toLowerCase();

/** Tests whether sources hold what is quoted from them. Each source is normalised when it is first asked for. */
export function createTodayBriefEvidenceTest(
  materials: TodayBriefMaterials,
): (evidence: TodayBriefEvidence) => boolean {
  const texts = new Map(todayBriefEvidenceText(materials));
  const comparable = new Map<string, string>();
  return ({ sourceId, quote }) => {
    const text = texts.get(sourceId);
    if (text === undefined) return false;
    if (text.includes(quote)) return true;
    const known = comparable.get(sourceId) ?? comparableBriefText(text);
    comparable.set(sourceId, known);
    const wanted = comparableBriefText(quote);
    return wanted !== "" && known.includes(wanted);
  };
}
