import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** Stands for whichever model the workspace uses for questions about pictures. */
export const VISION_MODEL = "__workspace_vision__";

const TOOL_FIELDS = ["tools", "tool_choice", "functions", "function_call"];

const holdsImage = (message: unknown): boolean =>
  isRecord(message) &&
  message["role"] === "user" &&
  Array.isArray(message["content"]) &&
  message["content"].some((part) => isRecord(part) && part["type"] === "image_url");

/** Whether a user asks about a picture and nothing else is wanted: this way is no second road to a model. */
export const asksAboutImage = (body: ValueRecord): boolean =>
  !TOOL_FIELDS.some((field) => Object.hasOwn(body, field)) &&
  Array.isArray(body["messages"]) &&
  body["messages"].some(holdsImage);

/** The request for the model that answers it. The settings were those of the model that asks. */
export function visionRequest(body: ValueRecord, model: string): ValueRecord {
  const { temperature: _temperature, reasoning_effort: _effort, thinking: _thinking, ...rest } = body;
  return { ...rest, model };
}
