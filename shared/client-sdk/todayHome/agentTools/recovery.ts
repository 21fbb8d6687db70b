import { formatMessage } from "@corvane/localization/messageFormat.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { isTransientReadFailure, wait } from "../../async/retry.ts";
import { failureCode } from "../../errors/failures.ts";
import { recordsIn, type ValueRecord } from "../../validation/values.ts";
import { toolAdvice } from "./advice.ts";
import type { TodayHomeToolExecutor } from "./executor.ts";
import type { ConfirmAction } from "./ports.ts";

/** How often a turn's model is helped on. After that, it gets the plain failure and has to stop. */
const BUDGET = 4;
const RETRY_AFTER_MS = 500;

const READS = /^corvane_(?:read|list|search)_/;

const SUBJECTS = ["id", "applicationId", "requestId", "title"] as const;

interface RecoveryOptions {
  readonly locale: Locale;
  /** Whether what these tools can't do may be done with the skills for the outside system. */
  readonly allowsWorkflow: boolean;
}

/** Tells the model what to do about a failure that it can do something about. */
export function createTodayHomeToolRecovery(
  invoke: TodayHomeToolExecutor,
  { locale, allowsWorkflow }: RecoveryOptions,
): TodayHomeToolExecutor {
  let left = BUDGET;
  /** What the member has left open stays open until they write again, however often the model tries. */
  const declined = new Set<string>();
  /** What they have agreed to on the card of another change. */
  const agreed = new Set<string>();

  const askOnce =
    (confirm: ConfirmAction, [subject = "", ...others]: readonly string[]): ConfirmAction =>
    async (card, consent) => {
      const [change = "", ...next] = consent?.changes ?? [];
      if (agreed.delete(change)) return "allowed";
      // An order is for one change, not for those that the agent puts beside it.
      const asked = next.length > 0 ? undefined : consent;
      const answer = declined.has(subject) ? "denied" : await confirm(card, asked);
      if (answer === "allowed") next.forEach((each) => agreed.add(each));
      if (answer === "denied") [subject, ...others].forEach((each) => declined.add(each));
      return answer;
    };

  function adviceOn(code = ""): string | undefined {
    const advice = toolAdvice.get(code);
    if (!advice || (code === "OSTREL_KELT_TODO_NOT_ACTIONABLE" && !allowsWorkflow)) return undefined;
    return formatMessage(advice, locale);
  }

  async function attempt(name: string, input: ValueRecord, confirm?: ConfirmAction): Promise<unknown> {
    const subjects = [input, ...recordsIn(input["next"])].map((change) =>
      JSON.stringify([name, ...SUBJECTS.map((key) => change[key])]),
    );
    try {
      return await invoke(name, input, confirm && askOnce(confirm, subjects));
    } catch (failure) {
      if (!READS.test(name) || !isTransientReadFailure(failure) || left <= 0) throw failure;
      left -= 1;
      await wait(RETRY_AFTER_MS, undefined);
      return invoke(name, input);
    }
  }

  return async (name, input, confirm) => {
    try {
      return await attempt(name, input, confirm);
    } catch (failure) {
      const code = failureCode(failure);
      const advice = adviceOn(code);
      if (advice === undefined || left <= 0) throw failure;
      left -= 1;
      return { ok: false, code, advice };
    }
  };
}
