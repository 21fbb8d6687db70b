import { isRecord, parseGivenJson, type ValueRecord } from "../validation/values.ts";
import { RESERVED_KEYS, type JsonRecord } from "./jsonRecord.ts";

export function parseValueFlowPayloadJson(text = ""): ValueRecord {
  if (text.trim() === "") return {};
  const value = parseGivenJson(text);
  if (value === undefined) throw new Error("VALUE_FLOW_PAYLOAD_JSON_INVALID");
  if (!isRecord(value)) throw new Error("VALUE_FLOW_PAYLOAD_OBJECT_REQUIRED");
  if (RESERVED_KEYS.some((key) => Object.hasOwn(value, key))) throw new Error("VALUE_FLOW_PAYLOAD_UNSAFE");
  return { ...value };
}

export interface ValueFlowLaunchForm {
  readonly businessObjectKey?: string;
  readonly businessObjectTitle?: string;
  readonly payloadJson?: string;
  readonly inputKey?: string;
  readonly inputValue?: string;
}

/** What is entered in a field of its own wins over the same key in the JSON. */
export function buildValueFlowLaunchInputs({
  payloadJson,
  inputKey,
  inputValue = "",
  ...businessObject
}: ValueFlowLaunchForm): JsonRecord {
  const { businessObjectKey, businessObjectTitle } = businessObject;
  return Object.fromEntries([
    ...Object.entries(parseValueFlowPayloadJson(payloadJson)),
    ...(inputKey ? [[inputKey, inputValue] as const] : []),
    ...Object.entries({ businessObjectKey, businessObjectTitle }).filter(([, text]) => text),
  ]) as JsonRecord;
}

/** What an instance is about, in the words of whoever started it. */
export function valueFlowInstanceTitle(inputs: JsonRecord, flowName = ""): string {
  const titles = [inputs["businessObjectTitle"], inputs["businessObjectKey"], flowName];
  return (titles.find((title) => typeof title === "string" && title !== "") as string | undefined) ?? "";
}
