/*
 * Turns the source texts of a brief into facts backed by quotes, by asking a model about one chunk
 * of sources at a time. The checkpoint is opened before the chunking, since it decides which
 * sources still need reading. A few workers then drain one shared queue, and each answer goes into
 * the checkpoint as soon as it is there. The result is read back from the checkpoint, so it mixes
 * facts kept from earlier with new ones. Chunks without a usable answer leave a failure beside the
 * facts, while other errors reject the whole extraction.
 */
import { classifyTodayBriefFailure, type TodayBriefFailure } from "../../briefFailure.ts";
import type { TodayBriefExecution } from "../execution.ts";
import {
  buildTodayBriefFactsExtractionContent,
  chunkTodayBriefSources,
  todayBriefFactsRepairRequest,
  withoutSecrets,
  type TodayBriefExtractionSource,
} from "../extraction.ts";
import { MAX_BRIEF_FACTS, parseTodayBriefFactsResponse, type TodayBriefFact } from "../facts.ts";
import { todayBriefSourceFingerprint } from "../fingerprint.ts";
import { isUnusableTodayBriefAnswer, todayBriefMustStop } from "../generationFailure.ts";
import type { TodayBriefMaterials } from "../materials.ts";
import type { TodayBriefSource } from "../source.ts";
import { todayBriefEvidenceText } from "../sources.ts";
import { createForeignAmountTest, todayBriefNumberValues } from "../validation/numbers.ts";
import { openTodayBriefFactsCheckpoint, type BriefStorage } from "./factsCheckpoint.ts";

interface ExtractionOptions {
  readonly source: Pick<TodayBriefSource, "extractFacts" | "locale" | "storageKey">;
  readonly storage: BriefStorage;
  readonly execution: TodayBriefExecution;
  readonly input: TodayBriefMaterials;
  readonly generatedAt: string;
}

const AT_ONCE = 3;

/** Two chunks may use one name for two things. */
const withOwnKeys = (facts: readonly TodayBriefFact[]): TodayBriefFact[] =>
  facts.map((fact) => {
    // The evidence goes into the key, so equal names with different quotes stay apart in the
    // checkpoint, which files facts by kind and key. The same fact with the same quotes gets the
    // same key again and replaces itself.
    const origin = todayBriefSourceFingerprint([fact.kind, fact.evidence]);
    return { ...fact, key: `${fact.key.slice(0, 150)}-${origin.slice(-8)}` };
  });

const SPEAKER = /^(?:user|assistant): /;
const MAX_ADDED = 5;
const MAX_ADDED_LENGTH = 1000;
/** As many as a fact may have. */
const MAX_EVIDENCE = 50;

/** A model may quote less than it tells. Amounts are checked against the quotes, so the sentences that hold them join these. */
export function withAmountsQuoted(fact: TodayBriefFact, texts: ReadonlyMap<string, string>): TodayBriefFact {
  const { stands } = createForeignAmountTest(fact.evidence.map(({ quote }) => quote).join("\n"));
  // Bare numbers are not looked for. If the quotes hold all the other amounts, the fact is
  // returned as it came.
  const missing = todayBriefNumberValues(fact.text).filter((amount) => !amount.isBare && !stands(amount));
  if (missing.length === 0) return fact;
  const added = [...new Set(fact.evidence.map(({ sourceId }) => sourceId))].flatMap((sourceId) =>
    (texts.get(sourceId) ?? "")
      .split(/\n|(?<=[。！？!?；;])|(?<=\.)\s/)
      .map((sentence) => sentence.replace(SPEAKER, "").trim())
      .filter(({ length }) => length <= MAX_ADDED_LENGTH)
      .filter((sentence) => missing.some(createForeignAmountTest(sentence).stands))
      // What no model was shown is no evidence.
      .filter((sentence) => withoutSecrets(sentence) === sentence)
      .map((quote) => ({ sourceId, quote })),
  );
  // The fact's own quotes come first and survive the cut: with 48 of them, only 2 of 5 added
  // sentences fit.
  return { ...fact, evidence: [...fact.evidence, ...added.slice(0, MAX_ADDED)].slice(0, MAX_EVIDENCE) };
}

interface ExtractedFacts {
  readonly facts: readonly TodayBriefFact[];
  /** Why some of the sources have given none. */
  readonly failure?: TodayBriefFailure | undefined;
}

/**
 * What the sources say that is worth telling, with quotes. Sources that an earlier extraction has read, and that are
 * still the same, cost nothing.
 */
export async function extractTodayBriefFacts({
  source,
  storage,
  execution,
  input,
  generatedAt,
}: ExtractionOptions): Promise<ExtractedFacts> {
  const { locale, storageKey } = source;
  // What the companion remembers are statements already.
  const texts = todayBriefEvidenceText(input).filter(([id]) => !id.startsWith("memory:"));
  const known = new Map(texts);
  // A changed text gives another fingerprint, which no longer matches the stored one, so that
  // source is read again.
  const signatures = new Map(texts.map(([id, text]) => [id, todayBriefSourceFingerprint(text)]));
  const checkpoint = openTodayBriefFactsCheckpoint(storage, storageKey, signatures, generatedAt);
  let failed: TodayBriefFailure | undefined;
  const chunks = chunkTodayBriefSources(
    input,
    undefined,
    (id) => signatures.has(id) && !checkpoint.isRead(id),
  );

  // Asks once and, after an unusable answer, once more with a repair request. A truncated or
  // filtered chunk of several pieces is halved instead, 5 into 3 and 2, and each half starts
  // afresh. The halves run one after the other, so a split adds no parallel requests.
  async function ask(chunk: readonly TodayBriefExtractionSource[]): Promise<{
    readonly facts: readonly TodayBriefFact[];
    readonly isComplete: boolean;
    readonly wasSplit?: boolean;
  }> {
    let content = buildTodayBriefFactsExtractionContent(chunk, locale);
    for (let isRepair = false; ; isRepair = true) {
      try {
        const summary = await source.extractFacts(
          { locale, execution: execution.ref, input } as never,
          content,
        );
        const { facts, rejectedReasons } = parseTodayBriefFactsResponse(summary, input);
        // No facts and no rejections is a valid answer: the sources had nothing to tell. If
        // everything was rejected, the throw lands in the catch below, like a failed call.
        if (facts.length === 0 && Object.keys(rejectedReasons).length > 0)
          throw new Error("TODAY_BRIEF_FACTS_INVALID");
        const told = facts.map((fact) => withAmountsQuoted(fact, known));
        return { facts: withOwnKeys(told), isComplete: true };
      } catch (failure) {
        const classified = classifyTodayBriefFailure(failure, "facts");
        const { code, details } = classified;
        const isAnswer = isUnusableTodayBriefAnswer(classified) || code === "CONTENT_FILTERED";
        if (todayBriefMustStop(failure) || !isAnswer) throw failure;
        if (chunk.length > 1 && (code === "TRUNCATED" || code === "CONTENT_FILTERED")) {
          const middle = Math.ceil(chunk.length / 2);
          const halves = [await ask(chunk.slice(0, middle)), await ask(chunk.slice(middle))];
          return {
            facts: halves.flatMap(({ facts }) => facts),
            isComplete: halves.every(({ isComplete }) => isComplete),
            wasSplit: true,
          };
        }
        // A single filtered piece is not asked about again. Giving up returns normally, so the
        // worker goes on to the next chunk.
        if (isRepair || code === "CONTENT_FILTERED") {
          failed = classified;
          await execution.update({
            action: "failure",
            stage: "facts",
            failure: { code, details: { ...details } },
          });
          return { facts: [], isComplete: false };
        }
        await execution.update({ action: "repair", stage: "facts" });
        content = todayBriefFactsRepairRequest(content, code);
      }
    }
  }

  const waiting = [...chunks];
  // Pieces left per source, as one source may span chunks. With pieces in two chunks the count
  // goes 2, 1, 0, and only the step that reaches 0 marks it as read. An incomplete chunk never
  // lowers it, so the source is asked about again next time.
  const unread = new Map<string, number>();
  for (const { sourceId } of chunks.flat()) unread.set(sourceId, (unread.get(sourceId) ?? 0) + 1);
  async function work(): Promise<void> {
    // Nothing is awaited between the shift and its use, so no two workers get the same chunk.
    for (let chunk = waiting.shift(); chunk; chunk = waiting.shift()) {
      const answer = await ask(chunk);
      if (answer.isComplete)
        for (const { sourceId } of chunk) unread.set(sourceId, (unread.get(sourceId) ?? 0) - 1);
      const read = new Set(chunk.map(({ sourceId }) => sourceId).filter((id) => unread.get(id) === 0));
      // Facts of an incomplete chunk still count for this run. The next opening drops those whose
      // sources were not read to the end.
      checkpoint.step({ read: [...read], ...answer });
    }
  }
  // Waits for all workers even if one throws, so the others' answers reach the checkpoint before
  // the error is passed on.
  const results = await Promise.allSettled(Array.from({ length: AT_ONCE }, work));
  const rejected = results.find((result) => result.status === "rejected");
  if (rejected) throw rejected.reason;
  return { facts: checkpoint.facts().slice(0, MAX_BRIEF_FACTS), failure: failed };
}
