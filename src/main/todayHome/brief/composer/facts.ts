import type { TodayBriefFact } from "@corvane/client-sdk/todayHome/brief/facts.ts";
import { todayBriefSourceFingerprint } from "@corvane/client-sdk/todayHome/brief/fingerprint.ts";
import type { TodayBriefHarnessRequest } from "@corvane/client-sdk/todayHome/brief/request.ts";

/** Sentences that begin with a reference to something that only stood before them. */
const SUBJECTLESS = new RegExp(
  [
    "其(?![实中他余它次])",
    "该(?:模型|产品|工具|方案|技术|系统)",
    "这(?:标志着|意味着|为)",
    String.raw`(?:[Ii]ts?)(?![\p{L}\p{N}_])`,
    String.raw`[Tt]his (?:model|product|system|tool|technology)(?![\p{L}\p{N}_])`,
    "この(?:モデル|製品|技術|システム)",
    String.raw`이\s*(?:모델|제품|기술|시스템)`,
  ]
    .map((start) => `^(?:${start})`)
    .join("|"),
  "u",
);

const withoutSpace = (text: string) => text.normalize("NFKC").replace(/\s+/g, "");

/** Nobody could tell what such a piece of news is about: its evidence says no more than it does. */
const isFragment = ({ kind, text, evidence }: TodayBriefFact) =>
  kind === "news" &&
  SUBJECTLESS.test(text.trim()) &&
  evidence.every(({ quote }) => withoutSpace(quote) === withoutSpace(text));

export const todayBriefEditorialFacts = ({ facts }: TodayBriefHarnessRequest): TodayBriefFact[] =>
  facts.facts.filter((fact) => !isFragment(fact));

/** Whatever changes it starts a card from the beginning. */
export const briefContentSignature = (request: TodayBriefHarnessRequest): string =>
  todayBriefSourceFingerprint({
    generation: "single-card-v1",
    locale: request.locale,
    edition: [request.localDate, request.kind],
    preferences: request.input.briefPreferences,
    facts: todayBriefEditorialFacts(request),
  });
