import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { taskOf, type Prompt } from "./prompt.ts";
import type { Session } from "./session.ts";

export type GoalDisposition = "waiting" | "paused" | "blocked" | "complete";

/** How a turn ended, as the client is told. */
export interface TurnEnd {
  readonly stopReason: "end_turn" | "max_tokens" | "max_turn_requests" | "refusal" | "cancelled";
  readonly awaitingUserInput?: true;
  readonly recoveryDisposition?: "waiting_external";
  readonly goalDisposition?: GoalDisposition;
}

/** Works on one prompt to its end. It settles soon after the turn's signal has fired. */
export type RunTurn = (turn: Turn) => Promise<TurnEnd>;

export class TurnStopped extends Error {
  readonly goalDisposition: GoalDisposition | undefined;

  constructor(goalDisposition?: GoalDisposition) {
    super("TURN_STOPPED");
    this.goalDisposition = goalDisposition;
  }
}

/** One prompt at work, and all that it may say. After its end it says nothing more. */
export class Turn {
  readonly session: Session;
  readonly prompt: Prompt;
  readonly #stopping = new AbortController();
  #steering: Prompt[] = [];
  #steered = new AbortController();
  readonly #endings: (() => Promise<void>)[] = [];
  #ended = false;
  /** How often in a row the user has refused something. */
  refusals = 0;

  constructor(session: Session, prompt: Prompt) {
    this.session = session;
    this.prompt = prompt;
  }

  /** Fires when the turn is to stop. */
  get signal(): AbortSignal {
    return this.#stopping.signal;
  }

  /** Fires when the user has written something more. What can wait goes on; an answer being written doesn't. */
  get steered(): AbortSignal {
    return this.#steered.signal;
  }

  stop(goalDisposition?: GoalDisposition): void {
    this.#stopping.abort(new TurnStopped(goalDisposition));
  }

  /** Gives a further message into the turn, or says that it comes too late. */
  steer(prompt: Prompt): boolean {
    if (this.#ended || this.signal.aborted) return false;
    this.#steering.push(prompt);
    this.#steered.abort();
    return true;
  }

  /** Puts what the user has written meanwhile into the conversation. */
  takeSteering(): void {
    if (!this.#steering.length) return;
    for (const prompt of this.#steering) this.session.record("turn.steered", taskOf(prompt));
    this.#steering = [];
    this.#steered = new AbortController();
  }

  /** From here on further messages are refused. False when one came before that: it is still to be read. */
  end(): boolean {
    if (this.#steering.length && !this.signal.aborted) return false;
    this.#ended = true;
    return true;
  }

  /** What is left running is put away with the turn. */
  atEnd(ending: () => Promise<void>): void {
    this.#endings.push(ending);
  }

  async putAway(): Promise<void> {
    await Promise.all(this.#endings.map((ending) => ending()));
  }

  update(update: object): void {
    if (!this.#ended) this.session.update(update);
  }

  request(method: string, params: ValueRecord): Promise<unknown> {
    return this.session.request(method, params, this.signal);
  }
}
