/*
 * Builds the instruction that a step would send, without starting a run. The prompt's template
 * expressions become bracketed names first; then the component decides what is joined to that
 * text, and in which order. A model call gets an answer format, a worker its own instructions, and
 * a squad is asked with the finished task.
 */
import type {
  InstructionPreview,
  InstructionPreviewRequest,
} from "@corvane/client-sdk/controlPlane/operations/orchestrations.ts";
import { agentDirectory } from "../agents/services.ts";
import { findOffering, mayUse } from "../models/offerings.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { workSquads } from "../workItems/services.ts";
import { answerFormat, resultInstruction } from "./runs/components/models.ts";
import { splitTemplate } from "./runs/values.ts";

const inBrackets = (label: string) => `⟨${label}⟩`;

/** A step's text with everything that a run puts around it. Values that only a run has are named instead. */
export function previewInstruction(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { prompt, provider, modelId, instructionContext: context }: InstructionPreviewRequest,
): InstructionPreview {
  const { componentKey, workerId, references = {}, input, resultSchema } = context;
  // Only own keys count: a plain lookup of `constructor` would find an inherited function.
  const nameOf = (expression: string) =>
    Object.hasOwn(references, expression) ? (references[expression] ?? expression) : expression;
  const own = splitTemplate(
    prompt,
    (text) => text,
    (expression) => inBrackets(nameOf(expression)),
  ).join("");

  if (componentKey === "native.llm") {
    // An empty model id skips this check, so a step without a model still has a preview.
    const model = modelId && findOffering(plane, caller, "CHAT", provider, modelId);
    if (modelId && !(model && mayUse(model, caller))) throw new ApiError(422, "MODEL_NOT_AVAILABLE");
    return { instruction: joined([resultSchema && answerFormat(resultSchema), own]) };
  }
  // An empty input still shows as ⟨⟩; only an undefined one is left out.
  const task = joined([own, input !== undefined && inBrackets(input), resultInstruction(resultSchema)]);
  if (!workerId) return { instruction: task };
  if (componentKey !== "native.squad") {
    const { instructions } = plane.service(agentDirectory).profile(caller, workerId);
    return { instruction: joined([instructions, task]) };
  }
  const [squadOf] = plane.services(workSquads);
  if (!squadOf) throw new ApiError(404, "SQUAD_NOT_FOUND");
  return { instruction: joined([task, squadOf(caller, workerId, task).instructions]) };
}

/**
 * Empty parts are dropped too, so they leave no blank lines.
 */
const joined = (parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join("\n\n");
