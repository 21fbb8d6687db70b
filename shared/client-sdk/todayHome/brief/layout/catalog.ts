import { jsonRenderComponents, type JsonRenderComponentName } from "../../../structuredViews/catalog.ts";
import type { Schema } from "../../../validation/parse.ts";
import { isRecord, ownValue, type ValueRecord } from "../../../validation/values.ts";

/** An element of a layout on its way from a model to a page. */
export interface LayoutElement {
  readonly type: JsonRenderComponentName;
  readonly props: ValueRecord;
  readonly children?: readonly string[];
}

export type LayoutElements = Map<string, LayoutElement>;

interface PropsSchema extends Schema<object> {
  readonly shape: Readonly<Record<string, Schema>>;
}

/** Forms and connections are no part of an edited page. */
const FORBIDDEN: ReadonlySet<string> = new Set(["Input", "Textarea", "ConnectionStatus"]);

/** What the daily brief is laid out with: all components, and no actions. */
export const demoCatalog = {
  components: jsonRenderComponents as unknown as Readonly<Record<JsonRenderComponentName, PropsSchema>>,
  isAllowed: (type: unknown): type is JsonRenderComponentName =>
    typeof type === "string" && Object.hasOwn(jsonRenderComponents, type) && !FORBIDDEN.has(type),
};

/** The schema of one property, if the component declares it. */
export function propSchema(type: JsonRenderComponentName, name: string): Schema | undefined {
  const { shape } = demoCatalog.components[type];
  return ownValue(shape, name);
}

/** All texts of a value, wherever they stand in it. */
export function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  return isRecord(value) ? Object.values(value).flatMap(textsIn) : [];
}
