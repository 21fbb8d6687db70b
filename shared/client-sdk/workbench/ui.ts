import { absentOr, hasFields, isFilledText, isIdentifier, type ValueTest } from "../validation/values.ts";

/** An agent asks the people at its conversation something that takes more than an answer in words. */
export const WORKBENCH_UI_METHOD = "corvane/session/workbench_ui";

export interface WorkbenchUiCommand {
  readonly title: string;
  readonly components: readonly WorkbenchUiComponent[];
}

/** A choice where there are options, else a text. */
export interface WorkbenchUiComponent {
  readonly id: string;
  readonly label: string;
  readonly options?: readonly WorkbenchUiOption[];
}

export interface WorkbenchUiOption {
  readonly id: string;
  readonly label: string;
}

const isLabel: ValueTest = (value) => isFilledText(value) && value.length <= 1000;

/** From one to twenty, each with an id of its own. */
const listOf =
  (test: ValueTest): ValueTest =>
  (value) =>
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= 20 &&
    value.every(test) &&
    new Set(value.map((item: { id: string }) => item.id)).size === value.length;

const isOption: ValueTest = (value) => hasFields(value, { id: isIdentifier, label: isLabel });
const isComponent: ValueTest = (value) =>
  hasFields(value, { id: isIdentifier, label: isLabel, options: absentOr(listOf(isOption)) });

export function parseWorkbenchUiCommand(value: unknown): WorkbenchUiCommand {
  if (hasFields(value, { title: isLabel, components: listOf(isComponent) })) {
    return value as unknown as WorkbenchUiCommand;
  }
  throw new Error("WORKBENCH_UI_INPUT_INVALID");
}
