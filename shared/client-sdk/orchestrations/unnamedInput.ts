import { isFilledText, isRecord, recordsIn, type ValueRecord } from "../validation/values.ts";
import { isMissingValue, namesValues } from "./configuration.ts";
import type { GraphNode, OrchestrationGraph } from "./graph.ts";
import { graphStructure } from "./graphStructure.ts";
import { ANSWERING, isApproval } from "./stepRoles.ts";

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

const isModels = ({ componentKey }: GraphNode) =>
  componentKey !== "native.member" && ANSWERING.includes(componentKey);

const isTask = ({ componentKey }: GraphNode, config: ValueRecord) =>
  componentKey === "native.member" && !isApproval({ config });

/** Whether somebody only has something to do with what models have written, and may not be meant to read what that was made from. */
export function isBehindModels(graph: OrchestrationGraph, node: GraphNode, settings: ValueRecord): boolean {
  if (!isTask(node, settings)) return false;
  const { byId, bodyOf, upstreamOf } = graphStructure(graph);
  return [...upstreamOf(node)].some((id) => {
    const source = byId.get(id);
    return source && [source, ...bodyOf(source)].some(isModels);
  });
}

/** What the step gets beside the field's text, as long as its settings name no value. */
export function unnamedInput(
  node: GraphNode,
  field: string,
  settings: ValueRecord,
): "all" | "people" | "one" | undefined {
  const [own, isRead] = FIELDS.get(node.componentKey) ?? [];
  if (field !== own) return undefined;
  if (!isRead) return isFilledText(settings[field]) ? undefined : "one";
  if (namesValues([settings[field], settings["messages"]])) return undefined;
  return isTask(node, settings) ? "people" : "all";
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
