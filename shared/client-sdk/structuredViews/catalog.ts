import * as z from "zod/mini";
import { isUnsafeKey, readOwnPath } from "../results/presentation.ts";
import { tryParse } from "../validation/parse.ts";
import { boundedString, integer, list } from "../validation/schemas.ts";
import { isRecord, isString } from "../validation/values.ts";

const MAX_ELEMENTS = 200;
const MAX_DEPTH = 16;

const label = boundedString(300);
const optionalLabel = z.nullish(label);
const tone = z.nullish(z.enum(["neutral", "blue", "green", "amber", "red"]));
const cell = z.nullable(z.union([boundedString(2000), z.number()]));
const figure = { label, value: z.number(), suffix: optionalLabel, detail: optionalLabel, tone };

/** The components that a view may use, with their properties. */
export const jsonRenderComponents = {
  Stack: z.object({ direction: z.nullish(z.enum(["vertical", "horizontal"])) }),
  Grid: z.object({ columns: z.nullish(integer(1, 4)) }),
  Card: z.object({ title: optionalLabel, description: optionalLabel }),
  Heading: z.object({ text: label }),
  Text: z.object({ text: boundedString(8000), muted: z.nullish(z.boolean()) }),
  Badge: z.object({ text: label, tone }),
  List: z.object({ items: list(boundedString(2000), 100) }),
  Table: z.object({ columns: list(label, 20, 1), rows: list(list(cell, 20), 200) }),
  TextField: z.object({
    name: boundedString(100, 1).check(z.refine((name) => !isUnsafeKey(name))),
    label,
    placeholder: optionalLabel,
    type: z.nullish(z.enum(["text", "email", "number", "date", "tel", "url"])),
    multiline: z.nullish(z.boolean()),
  }),
  Button: z.object({ label, variant: z.nullish(z.enum(["primary", "secondary"])), tone }),
  Tabs: z.object({ labels: list(label, 12, 1), variant: z.nullish(z.enum(["segmented", "line"])) }),
  Dialog: z.object({
    label,
    title: label,
    description: optionalLabel,
    size: z.nullish(z.enum(["small", "default", "large", "wide"])),
  }),
  MetricStrip: z.object({ items: list(z.object({ ...figure, total: z.nullish(z.number()) }), 12) }),
  Metric: z.object({ ...figure, variant: z.nullish(z.enum(["plain", "card"])) }),
  BarChart: z.object({ title: label, items: list(z.object({ label, value: z.number() }), 100) }),
  Progress: z.object({ label, value: z.number().check(z.gte(0), z.lte(100)), valueLabel: optionalLabel }),
};

export type JsonRenderComponentName = keyof typeof jsonRenderComponents;
export type JsonRenderProps<Name extends JsonRenderComponentName> = z.infer<
  (typeof jsonRenderComponents)[Name]
>;

const element = z.object({
  type: z.enum(Object.keys(jsonRenderComponents) as JsonRenderComponentName[]),
  props: z.optional(z.record(z.string(), z.unknown())),
  children: z.optional(list(z.string(), MAX_ELEMENTS)),
});

interface ElementTree {
  readonly root: string;
  readonly elements: Readonly<Record<string, { readonly children?: readonly string[] | undefined }>>;
}

/** Every element is used once at most, so a spec can neither loop nor multiply. */
function isTree({ root, elements }: ElementTree): boolean {
  const seen = new Set<string>();
  const visit = (key: string, depth: number): boolean => {
    if (seen.has(key) || seen.size >= MAX_ELEMENTS || depth > MAX_DEPTH || !Object.hasOwn(elements, key))
      return false;
    seen.add(key);
    return elements[key]?.children?.every((child) => visit(child, depth + 1)) ?? true;
  };
  return visit(root, 0);
}

export const jsonRenderSpecSchema = z
  .object({
    root: z.string(),
    elements: z.record(z.string(), element),
    state: z.optional(z.record(z.string(), z.unknown())),
  })
  .check(z.refine(isTree));

export type JsonRenderSpec = z.infer<typeof jsonRenderSpecSchema>;
export type JsonRenderState = Readonly<Record<string, unknown>>;

/** The value at a JSON Pointer. */
export function readViewState(state: JsonRenderState, pointer: string): unknown {
  const segments = pointer
    .split("/")
    .slice(1)
    .map((segment) => segment.replaceAll("~1", "/").replaceAll("~0", "~"));
  return segments.some(isUnsafeKey) ? undefined : readOwnPath(state, segments);
}

/** An element's checked properties. A property `{"$state": pointer}` takes its value from the state. */
export function resolveElementProps(
  { type, props = {} }: JsonRenderSpec["elements"][string],
  state: JsonRenderState,
): object | undefined {
  const resolved = Object.entries(props).map(([name, value]) => [
    name,
    isRecord(value) && isString(value["$state"]) ? readViewState(state, value["$state"]) : value,
  ]);
  return tryParse<object>(jsonRenderComponents[type], Object.fromEntries(resolved));
}
