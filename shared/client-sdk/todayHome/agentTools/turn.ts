import { failureCode } from "../../errors/failures.ts";
import { UNKNOWN_OUTCOME } from "../../externalTodos/workflow.ts";
import type { ValueRecord } from "../../validation/values.ts";
import type { TodayHomeToolInput, TodayHomeToolPorts } from "./ports.ts";
import {
  isAgreement,
  isRefusal,
  isRequested,
  requestWords,
  withoutPageTexts,
  type RequestedAction,
} from "./requests.ts";

/** One turn of a conversation, as the tools see it. */
export interface ToolTurn {
  readonly input: TodayHomeToolInput;
  readonly ports: TodayHomeToolPorts;
  readonly timeZone: string;
  readonly now: () => number;
  /** Fails with the code unless it is allowed, or the member has said yes since the last attempt. */
  readonly demand: (subject: string, isAllowed: boolean, code: string) => void;
  /** Fails unless the member has asked for such an action. */
  readonly require: (action: RequestedAction, subject: string) => void;
  /** What the member has asked for in this turn. */
  readonly words: () => string;
  /** Does it once, however often the agent asks for it. */
  readonly once: <Result>(subject: string, action: () => Promise<Result>) => Promise<Result>;
}

export interface HomeTool {
  run(input: unknown, turn: ToolTurn): Promise<ValueRecord>;
}

export const defineHomeTool = <Input>(
  read: (input: unknown) => Input,
  run: (input: Input, turn: ToolTurn) => Promise<ValueRecord>,
): HomeTool => ({ run: async (input, turn) => run(read(input), turn) });

interface ToolTurnOptions {
  readonly timeZone: string;
  readonly now: () => number;
}

export function createToolTurn(
  input: TodayHomeToolInput,
  ports: TodayHomeToolPorts,
  { timeZone, now }: ToolTurnOptions,
): ToolTurn {
  /** The member's messages that have joined the turn, which began with the first. */
  const prompts = [input.prompt];
  const refused = new Map<string, string>();
  const done = new Map<string, Promise<unknown>>();

  function words(): string {
    if (prompts.at(-1) !== input.prompt) prompts.push(input.prompt);
    const current = requestWords(input);
    return isRefusal(input.prompt)
      ? current
      : [current, ...prompts.map((prompt) => requestWords({ prompt, history: [] }))].join("\n");
  }

  /** Without what the page has put into a message when its member clicked on a card or a moment. */
  function ownWords(): string {
    const { selected } = input.context;
    const isMomentWork = selected?.kind === "moment" && selected.intent === "work";
    return isMomentWork && input.prompt === prompts[0] ? "" : withoutPageTexts(words(), input.context);
  }

  function demand(subject: string, isAllowed: boolean, code: string): void {
    const refusedFor = refused.get(subject);
    const isConfirmed = refusedFor !== undefined && refusedFor !== input.prompt && isAgreement(input.prompt);
    if (isAllowed || isConfirmed) return;
    refused.set(subject, input.prompt);
    throw new Error(code);
  }

  return {
    input,
    ports,
    timeZone,
    now,
    words,
    demand,
    require: (action, subject) =>
      demand(subject, isRequested(action, ownWords()), "TODAY_HOME_ACTION_NOT_REQUESTED"),
    once<Result>(subject: string, action: () => Promise<Result>): Promise<Result> {
      const earlier = done.get(subject);
      if (earlier) return earlier as Promise<Result>;
      const doing = action();
      done.set(subject, doing);
      // What was refused may be tried again, as after a login. What may have happened is not.
      doing.catch((failure: unknown) => {
        if (failureCode(failure) !== UNKNOWN_OUTCOME) done.delete(subject);
      });
      return doing;
    },
  };
}
