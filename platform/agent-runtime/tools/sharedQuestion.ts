import { withAlikeSteps, type AlikeStep } from "@corvane/client-sdk/toolCalls/alikeSteps.ts";
import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { extensionOf } from "../sessions/prompt.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";

/** As a permission's card gets it. */
export interface AskedCall extends ValueRecord {
  readonly toolCallId: string;
  readonly title: string;
  readonly rawInput: unknown;
}

export interface Answer {
  readonly kind: string;
  /** Where nobody was asked. */
  readonly reason: string | undefined;
  /** It has answered another call, too: one no counts once. */
  readonly isShared?: true;
}

export async function askAbout(turn: Turn, translate: Translate, toolCall: AskedCall): Promise<Answer> {
  const response = await turn.request("session/request_permission", {
    toolCall,
    options: [
      { optionId: "allow_once", name: translate("allowOnce"), kind: "allow_once" },
      { optionId: "reject_once", name: translate("reject"), kind: "reject_once" },
      { optionId: "reject_always", name: translate("rejectAlways"), kind: "reject_always" },
    ],
  });
  const answer = isRecord(response) ? response : {};
  const outcome = isRecord(answer.outcome) ? answer.outcome : {};
  const { reason } = extensionOf(answer);
  return {
    kind: outcome.outcome === "selected" ? String(outcome.optionId) : "reject_once",
    reason: isString(reason) ? reason : undefined,
  };
}

/** A phone's message has 4,000 characters, and administrators read little more. */
const MAX_SHORT_LENGTH = 2_500;
const MAX_LENGTH = 50_000;

interface Waiting {
  readonly call: AskedCall;
  readonly decided: PromiseWithResolvers<Answer>;
  answer?: Answer;
}

const lengthOf = ({ title, rawInput }: AskedCall): number => title.length + JSON.stringify(rawInput).length;

const stepOf = ({ toolCallId: id, title, rawInput: input }: AskedCall): AlikeStep => ({ id, title, input });

/**
 * Like calls of one answer are brought to their question one after the other, and wait there. Then all are asked about at
 * once, in parts where that is too long to be read, and go on one after the other.
 */
export class SharedQuestion {
  readonly #turn: Turn;
  readonly #translate: Translate;
  readonly #waiting: Waiting[] = [];
  #arrived = Promise.withResolvers<void>();
  #isOver = false;

  constructor(turn: Turn, translate: Translate) {
    this.#turn = turn;
    this.#translate = translate;
  }

  /** Whatever a call asks later on is a question of its own. */
  get isOpen(): boolean {
    return !this.#isOver;
  }

  join(call: AskedCall): Promise<Answer> {
    const decided = Promise.withResolvers<Answer>();
    this.#waiting.push({ call, decided });
    this.#arrived.resolve();
    return decided.promise;
  }

  /** Resolves once the call has come to its question. Returns whether it has ended without one. */
  async hasEnded(running: Promise<unknown>): Promise<boolean> {
    const end = running.then(
      () => true,
      () => true,
    );
    const hasEnded = await Promise.race([this.#arrived.promise.then(() => false), end]);
    this.#arrived = Promise.withResolvers();
    return hasEnded;
  }

  /** Lets a call go on with the answer to it. */
  async decide(id: string): Promise<void> {
    this.#isOver = true;
    const index = this.#waiting.findIndex(({ call }) => call.toolCallId === id);
    const waiting = this.#waiting[index];
    if (!waiting) return;
    waiting.answer ??= await this.#ask(this.#waiting.slice(index));
    waiting.decided.resolve(waiting.answer);
  }

  /** Nobody answers any more. */
  end(failure: unknown): void {
    for (const { decided } of this.#waiting) decided.reject(failure);
  }

  async #ask(open: readonly Waiting[]): Promise<Answer> {
    const { assistantConversation, checksSteps } = this.#turn.prompt;
    let left = assistantConversation || checksSteps ? MAX_SHORT_LENGTH : MAX_LENGTH;
    const end = open.findIndex(({ call }, index) => (left -= lengthOf(call)) < 0 && index > 0);
    const part = end < 0 ? open : open.slice(0, end);
    const calls = part.map(({ call }) => call);
    const [first] = calls as [AskedCall];
    const others = calls.length - 1;
    const answer = await askAbout(
      this.#turn,
      this.#translate,
      others === 0
        ? first
        : {
            ...first,
            title: this.#translate("andMore", { name: first.title, count: String(others) }),
            rawInput: withAlikeSteps(calls.map(stepOf)),
          },
    );
    // Whoever refuses some of them doesn't want the rest either.
    for (const each of answer.kind === "allow_once" ? part : open)
      each.answer = { ...answer, isShared: true };
    return answer;
  }
}
