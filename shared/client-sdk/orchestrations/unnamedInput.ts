import { isFilledText, isRecord, recordsIn, type ValueRecord } from "../validation/values.ts";
import { isMissingValue, namesValues } from "./configuration.ts";

/** Where a step says what it goes on with. Whoever reads gets all that led there if nothing is named, a program one thing. */
const FIELDS = new Map<string, readonly [field: string, isRead: boolean]>([
  ["native.llm", ["system_prompt", true]],
  ["native.ai-worker", ["task_template", true]],
  ["native.digital-employee", ["instructions", true]],
  ["native.squad", ["instructions", true]],
  ["native.member", ["instructions", true]],
  ["native.output", ["template", false]],
  ["native.orchestration", ["input", false]],
]);

/** What the step gets beside the field's text, as long as its settings name no value. */
export function unnamedInput(
  componentKey: string,
  field: string,
  { [field]: text, messages }: ValueRecord,
): "all" | "one" | undefined {
  const [own, isRead] = FIELDS.get(componentKey) ?? [];
  if (field !== own) return undefined;
  if (isRead) return namesValues([text, messages]) ? undefined : "all";
  return isFilledText(text) ? undefined : "one";
}

/** The field in which a program's step should name what it gives on, and doesn't. */
export function missingName(componentKey: string, settings: ValueRecord): string | undefined {
  const [field = "", isRead = true] = FIELDS.get(componentKey) ?? [];
  const { fields, output_variables: variables, file_sources: files } = settings;
  const others = [
    ...(isRecord(fields) ? Object.values(fields) : []),
    ...recordsIn(variables).map(({ value }) => value),
    files,
  ];
  return !isRead && [settings[field], ...others].every(isMissingValue) ? field : undefined;
}
