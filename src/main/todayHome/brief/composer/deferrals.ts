import type { TodayBriefContentCard } from "@corvane/client-sdk/todayHome/brief/content.ts";
import {
  recordTodayBriefFailure,
  type TodayBriefExecution,
} from "@corvane/client-sdk/todayHome/brief/execution.ts";
import { todayBriefSourceFingerprint } from "@corvane/client-sdk/todayHome/brief/fingerprint.ts";
import type { TodayBriefHarnessRequest } from "@corvane/client-sdk/todayHome/brief/request.ts";
import {
  classifyTodayBriefFailure,
  type TodayBriefFailure,
} from "@corvane/client-sdk/todayHome/briefFailure.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { sameCardContent } from "./cards.ts";
import { save, savedValue } from "./checkpoints.ts";
import { briefContentSignature } from "./facts.ts";

type Checkpoints = TodayBriefExecution["state"]["checkpoints"];

/** A card that has failed, with what its stages had finished, to be tried again in a later attempt. */
export interface DeferredCard {
  /** The facts that it was to be written from. */
  readonly scopeKeys: readonly string[];
  /** The facts that no other card may take meanwhile. */
  readonly blockedKeys: readonly string[];
  readonly versions: Readonly<Record<string, string>>;
  readonly attempt: number;
  readonly failure: { readonly code: string; readonly stage: string };
  /** A topic that the model declined stays so while the previous edition and the finished cards are the same. */
  readonly selection?: string;
  readonly retainedSignatures?: readonly string[];
  readonly stages: Checkpoints;
}

const STAGES = [
  "draft",
  "partial-draft",
  "editorial",
  "semantic-review",
  "semantic-correction",
  "verified-content",
];

/** Read by whoever drives the composition: this card was put off, so call again. */
export const DEFERRED = { reason: "CARD_DEFERRED" };

export const NO_NEW_TOPIC_STAGE = "no-new-topic";

/**
 * The execution as one card sees it. A stage has one checkpoint for all cards, so each card keeps copies of its own:
 * that is what makes it go on where it was.
 */
export function scopedExecution(
  execution: TodayBriefExecution,
  stages: Checkpoints = {},
): TodayBriefExecution {
  const own = new Map(Object.entries(stages));
  const view = () => ({
    ...execution.state,
    checkpoints: { ...execution.state.checkpoints, ...Object.fromEntries(own) },
  });
  return {
    ref: execution.ref,
    get state() {
      return view();
    },
    async update(command) {
      const { checkpoints } = await execution.update(command);
      const fresh = command.action === "checkpoint" ? checkpoints[command.stage] : undefined;
      if (command.action === "checkpoint" && fresh) own.set(command.stage, fresh);
      return view();
    },
  };
}

interface DeferralOptions {
  readonly execution: TodayBriefExecution;
  /** Of the edition. */
  readonly signature: string;
  readonly versions: ReadonlyMap<string, string>;
  readonly selection: string;
  readonly retained: readonly TodayBriefContentCard[];
}

const retainedSignature = (card: TodayBriefContentCard) => todayBriefSourceFingerprint(sameCardContent(card));

/** The cards that were put off, as far as their material is still the same. */
export function readDeferrals({ execution, signature, versions, selection, retained }: DeferralOptions) {
  const signatures = retained.map(retainedSignature);
  const stored = savedValue(execution, "deferred-cards", signature);
  let records = (Array.isArray(stored) ? (stored as DeferredCard[]) : []).filter(
    (record) =>
      record.scopeKeys.every((key) => versions.has(key) && versions.get(key) === record.versions[key]) &&
      (record.selection === undefined || record.selection === selection) &&
      (record.retainedSignatures ?? []).every((each) => signatures.includes(each)),
  );
  const keep = () => save(execution, "deferred-cards", signature, records);
  const blocksAny =
    (keys: readonly string[]) =>
    ({ blockedKeys }: DeferredCard) =>
      blockedKeys.some((key) => keys.includes(key));

  return {
    get records(): readonly DeferredCard[] {
      return records;
    },
    blocking: (keys: readonly string[]) => records.find(blocksAny(keys)),

    async clear(keys: readonly string[]): Promise<void> {
      const rest = records.filter((record) => !blocksAny(keys)(record));
      if (rest.length === records.length) return;
      records = rest;
      await keep();
    },

    /** Puts a card off and returns the failure as it was recorded. */
    async add(
      request: TodayBriefHarnessRequest,
      view: TodayBriefExecution,
      failure: unknown,
    ): Promise<TodayBriefFailure> {
      const content = briefContentSignature(request);
      const draft = savedValue(view, "draft", content) as readonly TodayBriefContentCard[] | undefined;
      const scopeKeys = request.facts.facts.map(({ key }) => key);
      const blockedKeys = draft ? draft.flatMap(({ factKeys }) => factKeys) : scopeKeys;
      const classified = classifyTodayBriefFailure(failure, "single-card");
      const isSkip = classified.code === "NO_NEW_TOPIC";
      const stages = STAGES.flatMap((stage) => {
        const checkpoint = view.state.checkpoints[stage];
        return checkpoint?.signature === content ? [[stage, checkpoint] as const] : [];
      });
      records = [
        ...records.filter((record) => !blocksAny(blockedKeys)(record)),
        present({
          scopeKeys,
          blockedKeys,
          versions: Object.fromEntries(scopeKeys.map((key) => [key, versions.get(key) ?? ""])),
          attempt: execution.state.attempts,
          failure: { code: classified.code, stage: classified.stage },
          selection: isSkip ? selection : undefined,
          retainedSignatures: isSkip ? signatures : undefined,
          stages: Object.fromEntries(stages),
        }) as DeferredCard,
      ];
      let recorded = classified;
      if (isSkip) await execution.update({ action: "skip", stage: classified.stage });
      else recorded = await recordTodayBriefFailure(execution, classified);
      await keep();
      return recorded;
    },
  };
}

export type Deferrals = ReturnType<typeof readDeferrals>;
