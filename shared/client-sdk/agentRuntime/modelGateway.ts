import { isString, valueAt } from "../validation/values.ts";

/** Models may think so long before they say anything. A lost connection shows much earlier, by TCP's keep-alive. */
export const MAX_MODEL_SILENCE_MS = 30 * 60_000;

/** The model gateway cuts off a response that grows past this; retrying it is pointless. */
export const MAX_MODEL_RESPONSE_BYTES = 8 * 1024 * 1024;
export const RESPONSE_TOO_LARGE = "WORKBENCH_MODEL_GATEWAY_RESPONSE_TOO_LARGE";

/**
 * What a chat request names as its model. Throws unless the content is JSON. Decoding a long conversation
 * costs more than parsing it, and JSON's syntax is ASCII, so the bytes are decoded only for another name.
 */
export function requestedModel(content: { toString(encoding: "latin1" | "utf8"): string }): unknown {
  const model = valueAt(JSON.parse(content.toString("latin1")), "model");
  const isAscii = !isString(model) || /^\p{ASCII}*$/u.test(model);
  return isAscii ? model : valueAt(JSON.parse(content.toString("utf8")), "model");
}
