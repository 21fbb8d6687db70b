import { isUnsafeKey } from "../results/presentation.ts";
import {
  isFilledText,
  isRecord,
  isString,
  ownValue,
  recordsIn,
  type ValueRecord,
} from "../validation/values.ts";
import { isMissingValue } from "./configuration.ts";
import type { OrchestrationNode } from "./graph.ts";
import type { OrchestrationCallContract } from "./productRecords.ts";
import { valueText } from "./typedValues.ts";

/** What a flow asks of whoever starts it. A published version's entry form says the same. */
export interface EntryInputDescription {
  readonly collectInput: boolean;
  readonly showInput: boolean;
  readonly inputRequired: boolean;
  readonly acceptFiles: boolean;
  readonly filesRequired?: boolean | undefined;
  readonly defaultInput: string;
  /** Each with a name, a type, and what its type needs. */
  readonly fields: readonly ValueRecord[];
}

export const nameOfField = ({ name }: ValueRecord): string => (isString(name) ? name.trim() : "");

/** As text, like all that a form gives. A switch that must be set says no until somebody turns it on. */
export function defaultOfField({ defaultValue, type, required }: ValueRecord): string {
  const given = valueText(defaultValue ?? "");
  return given === "" && type === "boolean" && required === true ? "false" : given;
}

export function describeEntryInput(
  nodes: readonly Pick<OrchestrationNode, "componentKey" | "config">[],
): EntryInputDescription {
  const entry = nodes.find(({ componentKey }) => componentKey === "native.user-input");
  if (!entry)
    return {
      collectInput: false,
      showInput: false,
      inputRequired: false,
      acceptFiles: false,
      defaultInput: "",
      fields: [],
    };
  const { showInput, inputRequired, acceptFiles, filesRequired, input_value: input, fields } = entry.config;
  const isShown = showInput !== false;
  return {
    collectInput: true,
    showInput: isShown,
    inputRequired: isShown && inputRequired !== false,
    acceptFiles: acceptFiles !== false,
    ...(typeof filesRequired === "boolean" && { filesRequired }),
    defaultInput: isShown && isString(input) ? input : "",
    fields: Array.isArray(fields)
      ? fields.filter((field): field is ValueRecord => isRecord(field) && isFilledText(field["name"]))
      : [],
  };
}

type CallInputs = OrchestrationCallContract["inputs"];

/** What a step must give that calls the orchestration. What has a default value can be left out. */
export const callInputs = (
  nodes: readonly Pick<OrchestrationNode, "componentKey" | "config">[],
): CallInputs =>
  nodes
    .filter(({ componentKey }) => componentKey === "native.user-input")
    .flatMap(({ config }) => [
      ...(config["showInput"] === false
        ? []
        : [{ name: "input", label: "", type: "string", required: config["inputRequired"] === true }]),
      ...recordsIn(config["fields"]).flatMap((field) => {
        const { label, type, required } = field;
        const name = nameOfField(field);
        if (name === "") return [];
        return [
          {
            name,
            label: isFilledText(label) ? label : name,
            type: isFilledText(type) ? type : "string",
            required: required === true && defaultOfField(field) === "",
          },
        ];
      }),
    ]);

/** A call gives these by itself: what came to its step. */
const PASSED_ON = ["input", "files"];

/** The required fields that a call leaves empty. */
export const missingCallFields = (inputs: CallInputs, given: ValueRecord): CallInputs =>
  inputs.filter(
    ({ name, required }) =>
      required && !PASSED_ON.includes(name) && !isUnsafeKey(name) && isMissingValue(ownValue(given, name)),
  );

/** Nothing that must be given is missing. Files name the field that they belong to, or "files". */
export function isEntryInputComplete(
  { showInput, inputRequired, filesRequired, fields }: EntryInputDescription,
  input: string,
  values: Readonly<Record<string, string>>,
  files: readonly { readonly key: string }[] = [],
): boolean {
  const hasFiles = (key: string) => files.some((file) => file.key === key);
  const isGiven = (field: ValueRecord) => {
    const name = nameOfField(field);
    return field["type"] === "attachment" ? hasFiles(name) : isFilledText(ownValue(values, name));
  };
  return (
    (!(showInput && inputRequired) || isFilledText(input)) &&
    (filesRequired !== true || hasFiles("files")) &&
    fields.every((field) => field["required"] !== true || isGiven(field))
  );
}
