import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { MAX_AGENT_PROMPT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import type { AgentRunResult, DelegateModel } from "@corvane/client-sdk/workbench/delegates.ts";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";

const MAX_ANSWER_LENGTH = 5000;
const MAX_QUESTION_LENGTH = 1200;

/** What a run executes with: it must still be the same when the run goes on. */
export type AgentRunBinding = Pick<
  AgentDelegate,
  "provider" | "model" | "runtimeId" | "modelFallback" | "configurationVersion"
>;

const sameOptionalWorkbenchModel = (
  one: DelegateModel | undefined,
  other: DelegateModel | undefined,
): boolean => one?.provider === other?.provider && one?.model === other?.model;

export const sameAgentRunBinding = (one: AgentRunBinding, other: AgentRunBinding): boolean =>
  one.provider === other.provider &&
  one.model === other.model &&
  one.runtimeId === other.runtimeId &&
  one.configurationVersion === other.configurationVersion &&
  sameOptionalWorkbenchModel(one.modelFallback, other.modelFallback);

/** A run that waits for the user, kept from one turn to the next. */
export interface AgentRunContinuation {
  /** As it was when it paused. */
  readonly delegate: AgentDelegate;
  readonly prompt: string;
  /** Its output is the question. */
  readonly result: AgentRunResult;
}

export const sameAgentRunContinuationBinding = (
  { delegate: paused }: AgentRunContinuation,
  delegate: AgentDelegate,
): boolean => paused.id === delegate.id && sameAgentRunBinding(paused, delegate);

/** For a new run that takes up one which ended blocked. */
export function boundedAgentRunContinuationPrompt(
  { prompt, result }: AgentRunContinuation,
  answer: string,
): string {
  return [
    "继续完成上一轮被澄清问题暂停的同一项任务。",
    `上一轮澄清问题：${shortenText(result.output.trim(), MAX_QUESTION_LENGTH, { locale: "zh-CN" })}`,
    `用户本轮补充：${shortenText(answer, MAX_ANSWER_LENGTH, { locale: "zh-CN" })}`,
    `上一轮原任务：\n${trimText(prompt)}`,
  ]
    .join("\n")
    .slice(0, MAX_AGENT_PROMPT_LENGTH);
}
