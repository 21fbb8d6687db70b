import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** Stands for whichever model the workspace uses for questions about pictures. */
export const VISION_MODEL = "__workspace_vision__";

const TOOL_FIELDS = ["tools", "tool_choice", "functions", "function_call"];

const holdsImage = (message: unknown): boolean =>
  isRecord(message) &&
  message["role"] === "user" &&
  Array.isArray(message["content"]) &&
  message["content"].some((part) => isRecord(part) && part["type"] === "image_url");

/** Whether this is only a user's question about an image: the route must not give general access to a model. */
export const asksAboutImage = (body: ValueRecord): boolean =>
  !TOOL_FIELDS.some((field) => Object.hasOwn(body, field)) &&
  Array.isArray(body["messages"]) &&
  body["messages"].some(holdsImage);

/** The request for the vision model. The original settings were meant for the calling model. */
export function visionRequest(body: ValueRecord, model: string): ValueRecord {
  const { temperature: _temperature, reasoning_effort: _effort, thinking: _thinking, ...rest } = body;
  return { ...rest, model };
}
