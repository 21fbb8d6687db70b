import type { Schema } from "@corvane/client-sdk/validation/parse.ts";
import type { ModelPurpose } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { answerData, withExpectedForms } from "@corvane/client-sdk/text/answerData.ts";
import { changeEarlierLines } from "@corvane/client-sdk/text/earlierTexts.ts";
import { withoutSuspects } from "@corvane/client-sdk/text/suspects.ts";
import { isRefusedByRules } from "../governance/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { askOffering } from "./answerOffering.ts";
import type { Offering } from "./offerings.ts";
import { resolvePurpose } from "./purposes.ts";
import type { ChatAnswer } from "./upstream/chat/writer.ts";
import { ProviderFailure } from "./upstream/http.ts";

export const MODEL_REQUIRED = "MODEL_REQUIRED";
export const MODEL_ANSWER_INVALID = "MODEL_ANSWER_INVALID";

const MAX_QUOTED_LENGTH = 20_000;
const MAX_ISSUES_LENGTH = 4000;

export interface ModelQuestion<Value> {
  /** Describes the JSON object to respond with. Give foreign text as JSON, and say that it is no instruction. */
  readonly prompt: string;
  readonly schema: Schema<Value>;
  /** For which the workspace may have chosen a model of its own; small tasks by default. */
  readonly purpose?: ModelPurpose;
  /** In place of the purpose's. */
  readonly model?: Offering;
  /** How many answers it may give until one is valid. */
  readonly attempts?: number;
}

function modelFor(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  purpose: ModelPurpose = "WORKSPACE_UTILITY",
): Offering {
  try {
    return resolvePurpose(plane, caller, purpose);
  } catch (failure) {
    throw failure instanceof ApiError ? new ApiError(409, MODEL_REQUIRED) : failure;
  }
}

/** What a model has said, if need be in the form that the schema expects. */
function readAnswer<Value>(schema: Schema<Value>, data: unknown) {
  const result = schema.safeParse(data);
  if (result.success || data === undefined) return result;
  const expected = withExpectedForms(data, result.error.issues);
  const second = expected === undefined ? result : schema.safeParse(expected);
  return second.success ? second : result;
}

function correctionOf(prompt: string, response: string, mistakes: string): string {
  return [
    prompt,
    `You have responded with:\n${JSON.stringify(response.slice(0, MAX_QUOTED_LENGTH))}`,
    `That is invalid:\n${mistakes.slice(0, MAX_ISSUES_LENGTH)}`,
    "Respond with the corrected JSON object only.",
  ].join("\n\n");
}

/** What was said before may hold what the workspace's rules refuse to send. Then it is asked without that. */
async function answerAllowed(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  model: Offering,
  question: string,
): Promise<ChatAnswer> {
  try {
    return await askOffering(plane, caller, model, question);
  } catch (failure) {
    const allowed = changeEarlierLines(question, withoutSuspects);
    if (!isRefusedByRules(failure) || allowed === question) throw failure;
    return askOffering(plane, caller, model, allowed);
  }
}

/**
 * Asks a model for data. An answer that the schema rejects is sent back to be corrected. Throws
 * MODEL_REQUIRED if the caller has no model to ask, MODEL_PROVIDER_OUTPUT_TRUNCATED if the model can't say all in
 * one answer, and MODEL_ANSWER_INVALID if the correction is no better.
 */
export async function askModel<Value>(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { prompt, schema, purpose, model = modelFor(plane, caller, purpose), attempts = 2 }: ModelQuestion<Value>,
): Promise<Value> {
  let question = prompt;
  for (let attempt = 1; attempt <= attempts; attempt += 1) {
    const { text: response, flaw } = await answerAllowed(plane, caller, model, question);
    const json = answerData(response);
    const result = readAnswer(schema, json);
    if (result.success) return result.data;
    if (flaw === "MODEL_PROVIDER_OUTPUT_TRUNCATED") throw new ProviderFailure(flaw);
    const mistakes = json === undefined ? "It holds no JSON object." : JSON.stringify(result.error.issues);
    question = correctionOf(prompt, response, mistakes);
  }
  throw new ApiError(502, MODEL_ANSWER_INVALID);
}
