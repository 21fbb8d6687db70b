import { hash } from "node:crypto";
import { recordsIn } from "@corvane/client-sdk/validation/values.ts";
import type { ChatRequest } from "../../chatRequest.ts";
import type { Upstream } from "../endpoints.ts";

/** What a provider has refused in a request, so that the next attempt does without it. */
export type Adjustment =
  | "withoutCounts"
  | "withThoughts"
  | "withoutThoughts"
  | "withoutOwnItems"
  | "withoutSummaries"
  | "withoutThinking"
  | "withoutEffort"
  | "withLowLimit"
  | "withLowestLimit"
  | "withPlainSchemas";

/** Also of servers that count the question in. */
const LIMIT = /max.?(?:output.?|completion.?)?tokens|in the completion/i;

/**
 * Models of one provider differ, accounts have different rights, and items made under another account's key
 * can't be read. The first that fits the refusal is tried.
 */
const REFUSALS: readonly (readonly [RegExp, Adjustment])[] = [
  [/stream_options|include_usage/i, "withoutCounts"],
  [
    /reasoning_content.{0,80}(?:missing|must|require|pass)|(?:missing|require).{0,80}reasoning_content/i,
    "withThoughts",
  ],
  [/reasoning_content|extra_content/i, "withoutThoughts"],
  [
    /encrypted.content|signature.{0,40}thinking|thinking.{0,40}signature|thought.?signature|different conversation|reasoning.{0,20}item|items are not persisted/i,
    "withoutOwnItems",
  ],
  [/reasoning.summar/i, "withoutSummaries"],
  [/\beffort|thinking.?level/i, "withoutEffort"],
  [LIMIT, "withLowLimit"],
  [LIMIT, "withLowestLimit"],
  [/thinking/i, "withoutThinking"],
  [/schema|function.?(?:declarations|parameters)/i, "withPlainSchemas"],
];

/** Servers of one's own may know fewer fields than any provider, and say no more than "Bad request". */
const OWN_SERVER_REFUSALS: typeof REFUSALS = [...REFUSALS, [/^/, "withoutCounts"]];

/** Other conversations have other items, tools and lengths, and one that is under way must not change. */
const OF_CONVERSATION: readonly Adjustment[] = [
  "withoutOwnItems",
  "withLowLimit",
  "withLowestLimit",
  "withPlainSchemas",
];

const MAX_LEARNED = 1000;
/** What has been refused once isn't sent to the same place again. */
const learned = new Set<string>();

/** The adjustments of one request. */
export class Adjustments {
  readonly #active = new Set<Adjustment>();
  readonly #useless = new Set<Adjustment>();
  readonly #refusals: typeof REFUSALS;
  readonly #upstream: Upstream;
  readonly #chat: ChatRequest;
  #model: string | undefined;
  #conversation: string | undefined;

  constructor(upstream: Upstream, chat: ChatRequest, isOwnServer: boolean) {
    this.#refusals = isOwnServer ? OWN_SERVER_REFUSALS : REFUSALS;
    this.#upstream = upstream;
    this.#chat = chat;
    if (learned.size === 0) return;
    for (const [, adjustment] of REFUSALS)
      if (this.#keys(adjustment).every((key) => learned.has(key))) this.#active.add(adjustment);
  }

  /** The model's comes first: only where that is known is the conversation worth reading. */
  *#keys(adjustment: Adjustment): Generator<string> {
    const { apiKey, baseUrl, model } = this.#upstream;
    this.#model ??= hash("sha256", JSON.stringify([apiKey, baseUrl, model]));
    yield `${this.#model} ${adjustment}`;
    if (!OF_CONVERSATION.includes(adjustment)) return;
    this.#conversation ??= hash("sha256", JSON.stringify(recordsIn(this.#chat.body["messages"]).slice(0, 2)));
    yield `${this.#model} ${adjustment} ${this.#conversation}`;
  }

  has(adjustment: Adjustment): boolean {
    return this.#active.has(adjustment);
  }

  /** Returns what this refusal gives to try, if that is something new. */
  adopt(refusal: string): Adjustment | undefined {
    const isNew = (adjustment: Adjustment) => !this.#active.has(adjustment) && !this.#useless.has(adjustment);
    const [, found] =
      this.#refusals.find(([pattern, adjustment]) => isNew(adjustment) && pattern.test(refusal)) ?? [];
    if (found) this.#active.add(found);
    return found;
  }

  /** Call this when an adjustment leaves the request as it was. */
  drop(adjustment: Adjustment): void {
    this.#active.delete(adjustment);
    this.#useless.add(adjustment);
  }

  /** Call this when the provider has taken the request: only then was it this that it had refused. */
  remember(): void {
    for (const adjustment of this.#active) for (const key of this.#keys(adjustment)) learned.add(key);
    for (const oldest of learned) {
      if (learned.size <= MAX_LEARNED) break;
      learned.delete(oldest);
    }
  }
}
