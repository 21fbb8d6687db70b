/*
 * Plays the steps of a script in place of the agent's work. Prompts come in through `runTurn` and
 * other calls through the peer that `before` wraps; both pick a play by session and method and do
 * its steps in order. The steps of one play share a record of names, through which an answer from
 * the client reaches later steps. A step that yields a value ends the play, and a special symbol
 * marks that none has, so that null or undefined can still be an answer.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { INTERNAL_ERROR, RequestFailure, type Connection, type Peer } from "../protocol/connection.ts";
import type { RunTurn, TurnEnd } from "../sessions/turn.ts";
import type { Script, Step } from "./script.ts";

/** A play that ends without a response leaves the call to the runtime itself. */
const NO_RESPONSE = Symbol("unanswered");

/**
 * The longest delay that Node's timers take; a larger one would fire after 1 ms.
 */
const FOREVER_MS = 2 ** 31 - 1;

const PERMISSION_OPTIONS = [
  { optionId: "allow", name: "Allow", kind: "allow_once" },
  { optionId: "always", name: "Always allow", kind: "allow_always" },
  { optionId: "reject", name: "Reject", kind: "reject_once" },
];

const chunk = (kind: string, text: string): object => ({
  sessionUpdate: kind,
  content: { type: "text", text },
});

const sessionOf = ({ sessionId }: ValueRecord): string => (typeof sessionId === "string" ? sessionId : "");

/** Puts the running values in the place of their names, at any depth. */
function fill<Value>(value: Value, names: ValueRecord): Value {
  // Only a whole string is replaced: "$answer" is, "Got $answer" isn't. Before the first request
  // the name isn't set, so it stays as text.
  if (typeof value === "string" && Object.hasOwn(names, value)) return names[value] as Value;
  if (Array.isArray(value)) return value.map((item) => fill(item, names)) as Value;
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, fill(item, names)])) as Value;
}

/** Plays a script instead of working. */
export class ScriptedAgent {
  readonly #script: Script;
  readonly #connection: () => Connection;
  readonly #calls = new Map<string, number>();
  #permissions = 0;

  constructor(script: Script, connection: () => Connection) {
    this.#script = script;
    this.#connection = connection;
  }

  readonly runTurn: RunTurn = async (turn) => {
    const result = await this.#play("session/prompt", turn.session.id, turn.signal);
    return (result === NO_RESPONSE ? { stopReason: "end_turn" } : result) as TurnEnd;
  };

  /** Plays what the script has for a method, and leaves the rest to the runtime. */
  before(agent: Peer): Peer {
    // Prompts are left to the agent, since they are played in `runTurn`, where the turn's signal
    // can end them.
    const plays = (method: string) => method !== "session/prompt" && this.#script[method] !== undefined;
    return {
      request: async (method, params) => {
        if (!plays(method)) return agent.request(method, params);
        const result = await this.#play(method, sessionOf(params));
        return result === NO_RESPONSE ? agent.request(method, params) : result;
      },
      notify: (method, params) => {
        // The agent never sees a notification that has plays, even if the play is empty; this is
        // how a script has cancellations ignored.
        if (plays(method)) void this.#play(method, sessionOf(params));
        else agent.notify(method, params);
      },
    };
  }

  async #play(method: string, sessionId: string, signal = new AbortController().signal): Promise<unknown> {
    const plays = this.#script[method] ?? [];
    const key = `${sessionId} ${method}`;
    const call = this.#calls.get(key) ?? 0;
    // Counted before the first await, so that overlapping calls of a session take different plays.
    this.#calls.set(key, call + 1);
    const names: ValueRecord = { $session: sessionId };
    // With two plays, calls 0, 1 and 2 take plays 0, 1 and 1. An empty list gives index -1, and so
    // no steps.
    for (const step of plays[Math.min(call, plays.length - 1)] ?? []) {
      signal.throwIfAborted();
      // Filled just before it is done, because the step before may have changed `$answer`.
      const result = await this.#do(fill(step, names), names, signal);
      if (result !== NO_RESPONSE) return result;
    }
    return NO_RESPONSE;
  }

  async #do(step: Step, names: ValueRecord, signal: AbortSignal): Promise<unknown> {
    const sessionId = String(names.$session);
    const update = (content: object) =>
      this.#connection().notify("session/update", { sessionId, update: content });
    if ("say" in step) {
      const text = typeof step.say === "string" ? step.say : JSON.stringify(step.say);
      update(chunk("agent_message_chunk", text));
    } else if ("think" in step) update(chunk("agent_thought_chunk", step.think));
    else if ("update" in step) update(step.update);
    else if ("request" in step) {
      const limit = step.withdrawAfter === undefined ? [] : [AbortSignal.timeout(step.withdrawAfter)];
      // The play's own signal must come first, as `#request` tells it from the time limit by its
      // position.
      names.$answer = await this.#request(step.request, { sessionId, ...step.params }, [signal, ...limit]);
    } else if ("permission" in step) {
      const toolCall = {
        toolCallId: `permission-${++this.#permissions}`,
        title: step.permission,
        kind: "execute",
      };
      const params = { sessionId, toolCall, options: PERMISSION_OPTIONS };
      names.$answer = await this.#request("session/request_permission", params, [signal]);
    } else if ("flood" in step) await this.#flood(step.flood, step.perSecond ?? Infinity, update, signal);
    else if ("wait" in step) await delay(step.wait, undefined, { signal });
    else if ("silent" in step) await delay(FOREVER_MS, undefined, { signal });
    else if ("write" in step) this.#connection().write(step.write);
    else if ("complain" in step) process.stderr.write(step.complain);
    else if ("answer" in step) return step.answer;
    else if ("fail" in step) throw new RequestFailure(step.code ?? INTERNAL_ERROR, step.fail, step.data);
    else {
      // Exiting doesn't wait for pending writes, so a backed-up output gets to drain first.
      await this.#connection().drained();
      process.exit(step.exit);
    }
    return NO_RESPONSE;
  }

  async #request(method: string, params: ValueRecord, signals: AbortSignal[]): Promise<unknown> {
    try {
      return { result: await this.#connection().request(method, params, AbortSignal.any(signals)) };
    } catch (failure) {
      // A cancelled play ends here. A withdrawn request or an error from the client becomes the
      // answer instead, and the play goes on.
      signals[0]?.throwIfAborted();
      const { code, message, data } = failure as RequestFailure;
      return { error: { code, message, data } };
    }
  }

  async #flood(count: number, perSecond: number, update: (content: object) => void, signal: AbortSignal) {
    const start = performance.now();
    for (let sent = 0; sent < count; sent++) {
      // Measured from the start, so that delays don't add up: at 100 per second, update 50 is due
      // after 500 ms, and at 420 ms it waits 80. An infinite rate makes every update due at 0, so
      // none waits.
      const ahead = (sent / perSecond) * 1_000 - (performance.now() - start);
      if (ahead > 0) await delay(ahead, undefined, { signal });
      update(chunk("agent_message_chunk", `${sent}\n`));
      await this.#connection().drained();
      signal.throwIfAborted();
    }
  }
}
