import type { ModelAnswer } from "../model/answer.ts";
import { ModelFailure } from "../model/failure.ts";
import type { ModelRequest } from "../model/request.ts";
import { modelCallUpdate, usageUpdate } from "../protocol/updates.ts";
import { isGoalBudgetSpent } from "../sessions/goal.ts";
import type { ModelSettings } from "../sessions/settings.ts";
import type { Turn, TurnEnd } from "../sessions/turn.ts";
import { systemPrompt } from "../texts/system.ts";
import type { Words } from "../texts/words.ts";
import { toolsFor } from "../tools/toolTable.ts";
import type { Tool, ToolResult } from "../tools/tool.ts";
import { compact } from "./compaction.ts";
import { say, Speech, type PartialAnswer } from "./speech.ts";
import { callUsageOf, tokensOfAll, tokensOfText, usageOf } from "./tokens.ts";
import { callTool } from "./callTool.ts";

/** So often in a row the same tools may come to the same outcome: then the model goes round in circles. */
const MAX_REPEATS = 20;
/** Consecutive times that the model is prompted to continue. */
const MAX_AUTO_CONTINUES = 3;

const GO_ON = "Go on exactly where you stopped.";
const EMPTY = "Your answer was empty. Go on, or say what came out.";
const GOAL_OPEN = "The goal is still open. Go on until it is reached, or call finish.";
const ON_HOLD: ToolResult = { text: "Not run: a question to the user came first." };
const PICTURES = "These are the pictures that you have opened.";

/** The steps of one turn: the model answers, its tools run, until it has nothing more to do. */
export class Work {
  readonly #turn: Turn;
  readonly #model: ModelSettings;
  readonly #words: Words;
  readonly #speech: Speech;
  #tools: readonly Tool[] = [];
  /** What the provider has counted, and how many messages that was. */
  #counted: { tokens: number; messages: number } | undefined;
  #compactedLength = 0;
  #autoContinues = 0;
  #lastStep = "";
  #repeats = 0;

  constructor(turn: Turn, model: ModelSettings, words: Words) {
    this.#turn = turn;
    this.#model = model;
    this.#words = words;
    this.#speech = new Speech(turn, model, words);
  }

  async run(): Promise<TurnEnd> {
    const turn = this.#turn;
    for (let step = 0; ; step += 1) {
      // Each message of the user has the full number of steps.
      if (turn.takeSteering()) step = this.#repeats = this.#autoContinues = 0;
      const end = this.#stopAtLimit(step) ?? (await this.#step());
      // A message that arrives at the last moment is still answered.
      if (end && turn.closeSteering()) return end;
    }
  }

  #stopAtLimit(step: number): TurnEnd | undefined {
    const turn = this.#turn;
    if (isGoalBudgetSpent(turn)) {
      say(turn, this.#words("budgetSpent"));
      return { stopReason: "end_turn", goalDisposition: "budget_limited" };
    }
    if (step < turn.session.settings.maxSteps && this.#repeats < MAX_REPEATS) return undefined;
    say(turn, this.#words("manySteps"));
    return { stopReason: "max_turn_requests" };
  }

  async #step(): Promise<TurnEnd | undefined> {
    const turn = this.#turn;
    this.#tools = await toolsFor(turn);
    const answer = await this.#answer().catch((failure: unknown) => {
      if (!(failure instanceof ModelFailure)) throw failure;
      return this.#suspend(failure);
    });
    if ("stopReason" in answer) return answer;
    return "isPartial" in answer ? undefined : this.#goOn(answer);
  }

  /** Ends the turn so that it can be continued, when waiting may resolve the failure. */
  #suspend(failure: ModelFailure): TurnEnd {
    const { problem, message: reason } = failure;
    if (problem === "unreachable") {
      say(this.#turn, this.#words("modelAway", { reason }));
      return { stopReason: "end_turn", recoveryDisposition: "waiting_external" };
    }
    if (problem !== "usage-limited" || this.#turn.prompt.mode !== "GOAL") throw failure;
    say(this.#turn, this.#words("usageLimited", { reason }));
    return { stopReason: "end_turn", goalDisposition: "usage_limited" };
  }

  async #answer(): Promise<ModelAnswer | PartialAnswer> {
    const { session } = this.#turn;
    for (let isSecond = false; ; isSecond = true) {
      const request = this.#request();
      const tokens = this.#estimate(request);
      const { autoCompact, compactPercent, contextTokens } = this.#model;
      const hasGrown = request.messages.length > this.#compactedLength + 2;
      if (
        autoCompact &&
        tokens > (contextTokens * compactPercent) / 100 &&
        (hasGrown || !this.#compactedLength)
      ) {
        await this.#compact(false);
        continue;
      }
      try {
        const answer = await this.#speech.answer(request);
        if ("isPartial" in answer) {
          if (answer.text) session.record("model.answered", { text: answer.text });
          return answer;
        }
        const { text, thought, tools } = answer;
        session.record("model.answered", { text, thought, tools, model: this.#model.model });
        this.#report(answer.tokens, tokens + tokensOfText(text + thought));
        const usage = callUsageOf(answer, tokens);
        session.countTokens(usage.inputTokens + usage.outputTokens);
        if (session.hasCapability("modelCallUsage")) this.#turn.update(modelCallUpdate(usage));
        return answer;
      } catch (failure) {
        if (!(failure instanceof ModelFailure)) throw failure;
        if (failure.problem !== "too-long" || isSecond || !autoCompact) throw failure;
        await this.#compact(true);
      }
    }
  }

  #request(): ModelRequest {
    return {
      system: systemPrompt(this.#turn),
      messages: this.#turn.session.conversation.messages,
      tools: this.#tools.map(describe),
    };
  }

  #estimate({ system, messages, tools }: ModelRequest): number {
    const counted = this.#counted;
    if (counted) return counted.tokens + tokensOfAll(messages.slice(counted.messages));
    return tokensOfText(system) + tokensOfText(JSON.stringify(tools)) + tokensOfAll(messages);
  }

  #report(counted: number | undefined, estimated: number): void {
    const { messages } = this.#turn.session.conversation;
    if (counted) this.#counted = { tokens: counted, messages: messages.length };
    this.#turn.update(usageUpdate(usageOf(this.#model, counted ?? estimated, !counted)));
  }

  async #compact(reactive: boolean): Promise<void> {
    await compact(this.#turn, this.#model, this.#words, { automatic: true, reactive });
    this.#counted = undefined;
    this.#compactedLength = this.#turn.session.conversation.messages.length;
  }

  /** Does what the answer asks for. Gives the end when there is nothing more to do. */
  async #goOn({ text, tools, finish }: ModelAnswer): Promise<TurnEnd | undefined> {
    if (tools.length) {
      this.#autoContinues = 0;
      return this.#callTools(tools);
    }
    if (finish === "content_filter") {
      say(this.#turn, this.#words("filtered"));
      return { stopReason: "refusal" };
    }
    const isCut = finish === "length";
    const isGoalOpen = this.#turn.prompt.mode === "GOAL";
    const urge = isCut ? GO_ON : !text.trim() ? EMPTY : isGoalOpen ? GOAL_OPEN : undefined;
    if (urge && this.#autoContinues < MAX_AUTO_CONTINUES) {
      this.#autoContinues += 1;
      this.#turn.session.record("turn.urged", { text: urge });
      return undefined;
    }
    if (!text.trim()) throw new ModelFailure("refused", "MODEL_ANSWER_EMPTY");
    return { stopReason: isCut ? "max_tokens" : "end_turn" };
  }

  async #callTools(requests: ModelAnswer["tools"]): Promise<TurnEnd | undefined> {
    const { session, signal } = this.#turn;
    const images: string[] = [];
    const step: string[] = [];
    let end: ToolResult | undefined;
    for (const request of requests) {
      await session.remembered();
      signal.throwIfAborted();
      // The user's next message can answer only one delegation.
      const isOnHold = end && session.conversation.pendingDelegation;
      const result = isOnHold ? ON_HOLD : await callTool(this.#turn, this.#tools, request, this.#words);
      session.record("tool.finished", { id: request.id, output: result.text });
      step.push(request.name, request.input, result.text);
      images.push(...(result.images ?? []));
      if (result.end) end = result;
    }
    this.#countRepeats(step.join("\n"));
    if (images.length) session.record("pictures.shown", { text: PICTURES, images });
    if (end?.closing) say(this.#turn, end.closing);
    return end?.end;
  }

  #countRepeats(step: string): void {
    this.#repeats = step === this.#lastStep ? this.#repeats + 1 : 0;
    this.#lastStep = step;
  }
}

const describe = ({ name, description, parameters }: Tool) => ({ name, description, parameters });
