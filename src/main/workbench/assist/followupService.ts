/*
 * Puts one question to the workspace's model about a message sent during a running turn and parses
 * the answer into a decision. The steps go from scope to redaction check, model choice, renewed
 * scope, request and second renewal. Undefined means that no decision was reached, whereas an
 * aborted signal throws.
 */
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { WorkbenchModelOption } from "@corvane/client-sdk/modelProviders/options.ts";
import {
  parseWorkbenchFollowupDecision,
  workbenchFollowupPrompt,
} from "@corvane/client-sdk/workbench/followupPrompt.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import type { WorkbenchFollowupInput, WorkbenchFollowupPort } from "../ports.ts";
import { completionText, type UtilityModel } from "./utilityModel.ts";

/** These models reject `max_tokens`, whoever hosts them. */
const REASONING_MODEL = /^(?:gpt-[5-9]|o[1-9](?:-|$))/i;

/**
 * The result holds exactly one of the two fields. `gpt-5-mini`, `o3` and `o3-mini` match the
 * pattern, while `gpt-4o` does not and gets `max_tokens` unless its provider is OpenAI.
 */
const outputLimit = ({ provider, model, maxOutputTokens }: WorkbenchModelOption) =>
  provider.toUpperCase() === "OPENAI" || REASONING_MODEL.test(plainModelName(model))
    ? { max_completion_tokens: maxOutputTokens }
    : { max_tokens: maxOutputTokens };

/** Decides what a message sent during a turn means: a question to answer, or to stop, steer or queue. */
export class ControlPlaneWorkbenchFollowupService implements WorkbenchFollowupPort {
  readonly #utility: UtilityModel;

  constructor(utility: UtilityModel) {
    this.#utility = utility;
  }

  async resolve(
    workspaceId: string,
    sessionId: string,
    input: WorkbenchFollowupInput,
    model: WorkbenchModelSelection | undefined,
    signal: AbortSignal,
  ) {
    const utility = this.#utility;
    const first = await utility.scope(workspaceId);
    if (!(await utility.isContextUnprotected(first, sessionId))) return undefined;
    const option = await utility.choose(first, model);
    // Choosing a model takes requests of its own, so the scope is renewed afterwards. The question
    // then goes out with a fresh token, or not at all if the login has changed.
    const scope = option && (await utility.renew(first));
    if (!option || !scope) return undefined;
    signal.throwIfAborted();

    const prompt = workbenchFollowupPrompt(input);
    const response = await utility.ask(scope, option, prompt, signal, outputLimit(option));
    if (!response.ok) {
      // The unread body is cancelled so that it does not hold the connection.
      await response.body?.cancel();
      return undefined;
    }
    const text = completionText(await response.json());
    // This renewal serves only as a check: an answer that arrives after another login has taken
    // over is dropped.
    const isSameLogin = (await utility.renew(first)) !== undefined;
    signal.throwIfAborted();
    return isSameLogin && text !== undefined ? parseWorkbenchFollowupDecision(text) : undefined;
  }
}
