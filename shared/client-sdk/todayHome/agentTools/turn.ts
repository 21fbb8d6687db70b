import type { Locale } from "@corvane/localization/locales.ts";
import { failureCode } from "../../errors/failures.ts";
import { UNKNOWN_OUTCOME, type WorkflowTarget } from "../../externalTodos/workflow.ts";
import type { ActionCard } from "../../toolCalls/actionCard.ts";
import type { UsersOwn } from "../../toolCalls/usersOwn.ts";
import type { ValueRecord } from "../../validation/values.ts";
import type { ConfirmAction, Consent, TodayHomeToolInput, TodayHomeToolPorts } from "./ports.ts";

/** One turn of a conversation, as the tools see it. */
export interface ToolTurn {
  readonly input: TodayHomeToolInput;
  readonly ports: TodayHomeToolPorts;
  readonly timeZone: string;
  readonly now: () => number;
  /** Steps that the results of this turn have offered. */
  readonly offeredSteps: WorkflowTarget[];
  /** Pages that the agent still has to read of the forms that it has begun, by to-do and form version. */
  readonly unreadPages: Map<string, Set<number>>;
  /** Does it once, however often the agent asks for it. */
  readonly once: <Result>(subject: string, action: () => Promise<Result>) => Promise<Result>;
}

export interface ToolCall extends ToolTurn {
  /** Fails unless the member has clicked on what the card shows, or has given their consent before. */
  readonly requireClick: (card: ActionCard, consent?: Consent) => Promise<void>;
  /** Whether somebody could click. */
  readonly isAttended: boolean;
}

export interface HomeTool {
  readonly usersOwn: UsersOwn;
  run(input: unknown, call: ToolCall): Promise<ValueRecord>;
}

/** All of the home page is the user's own. */
export const READS: UsersOwn = { tells: "personal", changes: false };
export const CHANGES: UsersOwn = { tells: "personal", changes: true };

export const defineHomeTool = <Input>(
  usersOwn: UsersOwn,
  read: (input: unknown) => Input,
  run: (input: Input, call: ToolCall) => Promise<ValueRecord>,
): HomeTool => ({ usersOwn, run: async (input, call) => run(read(input), call) });

export const localeOf = ({ input }: ToolTurn): Locale => input.context.locale ?? "zh-CN";

export async function requireClick(
  confirm: ConfirmAction | undefined,
  card: ActionCard,
  consent?: Consent,
): Promise<void> {
  const answer = (await confirm?.(card, consent)) ?? "unasked";
  if (answer === "denied") throw new Error("TODAY_HOME_ACTION_DECLINED");
  if (answer === "unasked") throw new Error("TODAY_HOME_ACTION_NEEDS_CLICK");
}

/** Runs each action once in a turn. */
export function onceInTurn(): ToolTurn["once"] {
  const done = new Map<string, Promise<unknown>>();
  return <Result>(subject: string, action: () => Promise<Result>): Promise<Result> => {
    const earlier = done.get(subject);
    if (earlier) return earlier as Promise<Result>;
    const doing = action();
    done.set(subject, doing);
    // What was refused may be tried again, as after a login. What may have happened is not.
    doing.catch((failure: unknown) => {
      if (failureCode(failure) !== UNKNOWN_OUTCOME) done.delete(subject);
    });
    return doing;
  };
}
