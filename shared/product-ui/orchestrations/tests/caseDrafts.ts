/*
 * Turns stored test cases into drafts that a form can edit, and back again. A draft keeps what
 * somebody types as text, so that unfinished JSON or numbers can stay on screen; the text is
 * parsed when caseOfDraft builds the case to send. Inputs are split between the form's own fields
 * and otherInputs, which takes what the form can't show. draftOfCase makes that split and
 * caseOfDraft undoes it, so both need the same form description.
 */
import { nameOfField, type EntryInputDescription } from "@corvane/client-sdk/orchestrations/entryInput.ts";
import type {
  OrchestrationTestAssertion,
  OrchestrationTestCase,
} from "@corvane/client-sdk/orchestrations/assistant/testSuites.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { declaredOutputSchema, nodePorts } from "@corvane/client-sdk/orchestrations/ports.ts";
import { sampleValueFromJsonSchema } from "@corvane/client-sdk/orchestrations/samples/samples.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import {
  isRecord,
  isString,
  parseGivenJson,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { initialEntryInput, type EntryInputValue } from "../runs/entry/EntryInputFields.tsx";

/**
 * Holds nodeId, path and value whichever type is chosen; caseOfDraft picks those that the type
 * needs.
 */
export interface CheckDraft {
  readonly id: string;
  readonly type: OrchestrationTestAssertion["type"];
  readonly nodeId: string;
  readonly path: string;
  readonly value: string;
}

export interface MockDraft {
  readonly id: string;
  readonly nodeId: string;
  /** JSON of the step's outputs. */
  readonly outputs: string;
}

/** A case as somebody fills it in. */
export interface CaseDraft {
  /**
   * Made afresh whenever a draft is built and left out by caseOfDraft, so it can't identify a
   * stored case.
   */
  readonly id: string;
  readonly name: string;
  readonly entry: EntryInputValue;
  readonly checks: readonly CheckDraft[];
  readonly allowSideEffects: boolean;
  /** JSON of the inputs that the flow's form has no field for, such as a webhook's payload. */
  readonly otherInputs: string;
  /** What steps give in the place of running. */
  readonly mocks: readonly MockDraft[];
}

export const newCheck = (type: CheckDraft["type"] = "RUN_STATUS", nodeId = ""): CheckDraft => ({
  id: crypto.randomUUID(),
  type,
  nodeId,
  path: "out",
  value: type === "RUN_STATUS" ? "COMPLETED" : "",
});

/** It starts the flow as a run by hand would. */
export function newCase(
  form: EntryInputDescription,
  nodes: readonly OrchestrationNode[],
  name: string,
): CaseDraft {
  // A form that collects input needs no sample. Otherwise the first webhook node gives one:
  // without a configured payload, otherInputs starts as a payload of {}.
  const webhook = form.collectInput
    ? undefined
    : nodes.find(({ componentKey }) => componentKey === "native.webhook");
  return {
    id: crypto.randomUUID(),
    name,
    entry: initialEntryInput(form),
    checks: [newCheck()],
    allowSideEffects: false,
    otherInputs: webhook ? jsonText({ payload: webhook.config["payload"] ?? {} }) : "",
    mocks: [],
  };
}

/** What a step gives, in its shape: only the values are left to fill in. */
export const newMock = (node: OrchestrationNode): MockDraft => ({
  id: crypto.randomUUID(),
  nodeId: node.id,
  outputs: jsonText(
    Object.fromEntries(
      nodePorts(node)
        .outputs.filter(({ name }) => name !== "error")
        .map(({ name }) => [name, sampleValueFromJsonSchema(declaredOutputSchema(node, name))]),
    ),
  ),
});

/**
 * An empty record becomes empty text, which recordIn reads as an empty record again.
 */
const jsonText = (value: ValueRecord) =>
  Object.keys(value).length > 0 ? JSON.stringify(value, undefined, 2) : "";

/** Files can't be kept with a case, so they have no field. */
export const caseForm = (form: EntryInputDescription): EntryInputDescription => ({
  ...form,
  acceptFiles: false,
  filesRequired: false,
  fields: form.fields.filter(({ type }) => type !== "attachment"),
});

/**
 * Sorts the inputs by whether the form can show them. With one form field named city,
 * inputs.fields of { city, old } puts city into entry.fields and leaves { fields: { old } } in
 * otherInputs, next to a webhook's payload.
 */
export function draftOfCase(
  { name, inputs, mockOutputs, assertions, allowSideEffects }: OrchestrationTestCase,
  form: EntryInputDescription,
): CaseDraft {
  const { input, fields, ...others } = inputs;
  // An input that isn't text, or that the form doesn't show, moves to otherInputs instead of being
  // lost on the next save.
  const hasInput = form.showInput && isString(input);
  const names = new Set(form.fields.map(nameOfField));
  const given = Object.entries(isRecord(fields) ? fields : {});
  const unknown = Object.fromEntries(given.filter(([key]) => !names.has(key)));
  return {
    id: crypto.randomUUID(),
    name,
    entry: {
      input: hasInput ? input : "",
      fields: Object.fromEntries(
        given.flatMap(([key, value]) => (names.has(key) ? [[key, valueText(value)]] : [])),
      ),
      files: [],
    },
    checks: assertions.map(({ type, nodeId = "", path = "out", value }) => ({
      id: crypto.randomUUID(),
      type,
      nodeId,
      path,
      value: valueText(value ?? ""),
    })),
    allowSideEffects,
    otherInputs: jsonText({
      ...others,
      ...(input !== undefined && !hasInput && { input }),
      ...(Object.keys(unknown).length > 0 && { fields: unknown }),
    }),
    mocks: Object.entries(mockOutputs).map(([nodeId, outputs]) => ({
      id: crypto.randomUUID(),
      nodeId,
      outputs: JSON.stringify(outputs, undefined, 2),
    })),
  };
}

/**
 * Text that isn't blank may hold a list or a number, so callers check the result with isRecord.
 */
const recordIn = (text: string): unknown => (text.trim() === "" ? {} : parseGivenJson(text));

export const isRecordText = (text: string): boolean => isRecord(recordIn(text));

/** What is sent; a parser says whether it is whole. */
export function caseOfDraft(draft: CaseDraft, form: EntryInputDescription): unknown {
  const { name, entry, checks, allowSideEffects, otherInputs, mocks } = draft;
  const others = recordIn(otherInputs);
  // One text that doesn't hold a record makes the whole case undefined, rather than sending it
  // with a part left out.
  if (!isRecord(others) || !mocks.every(({ outputs }) => isRecordText(outputs))) return undefined;
  // The form's fields come last, so they win over fields of the same name in otherInputs.
  const fields = { ...(isRecord(others["fields"]) && others["fields"]), ...entry.fields };
  // entry.input likewise replaces an input from otherInputs when the form shows one. Of two mocks
  // for one step, the later counts.
  return {
    name,
    inputs: {
      ...others,
      ...(form.showInput && { input: entry.input }),
      ...(Object.keys(fields).length > 0 && { fields }),
    },
    mockOutputs: Object.fromEntries(mocks.map(({ nodeId, outputs }) => [nodeId, recordIn(outputs)])),
    assertions: checks.map(({ type, nodeId, path, value }) => {
      // These two are sent without nodeId and path, and their value stays text even if it looks
      // like a number.
      if (type === "RUN_STATUS" || type === "ERROR_CONTAINS") return { type, value };
      if (type === "NODE_SUCCEEDED") return { type, nodeId };
      // Numbers and data compare as such.
      return {
        type,
        nodeId,
        ...(path.trim() && { path: path.trim() }),
        value: parseGivenJson(value) ?? value,
      };
    }),
    allowSideEffects,
  };
}
