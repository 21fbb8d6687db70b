import * as z from "zod/mini";
import { isUnsafeKey, readOwnPath } from "../results/presentation.ts";
import { tryParse, type Schema } from "../validation/parse.ts";
import { boundedString, integer, list } from "../validation/schemas.ts";
import { isRecord, isString, parseGivenJson, parseJson } from "../validation/values.ts";
import { isJsonRenderSnapshot, MAX_JSON_RENDER_LENGTH } from "./blocks.ts";

/** A whole page of the daily brief takes several hundred. */
const MAX_ELEMENTS = 2000;
const MAX_DEPTH = 16;

/** What an icon may show. */
export const jsonRenderIconNames = [
  "Activity",
  "ArrowRight",
  "Bell",
  "BookOpen",
  "Bot",
  "Briefcase",
  "Building2",
  "CalendarDays",
  "ChartColumn",
  "CircleAlert",
  "CircleCheck",
  "Clock",
  "CloudSun",
  "Code",
  "FileText",
  "Flag",
  "GitCompareArrows",
  "Globe",
  "Layers",
  "Lightbulb",
  "ListChecks",
  "MapPin",
  "MessageSquare",
  "Newspaper",
  "Rocket",
  "Scale",
  "ShieldCheck",
  "Sparkles",
  "Target",
  "TrendingUp",
  "Users",
  "Wrench",
] as const;
export type JsonRenderIconName = (typeof jsonRenderIconNames)[number];

const label = boundedString(300);
const optionalLabel = z.nullish(label);
const tone = z.nullish(z.enum(["neutral", "blue", "teal", "green", "amber", "red"]));
const cell = z.nullable(z.union([boundedString(2000), z.number()]));
const figure = { label, value: z.number(), suffix: optionalLabel, detail: optionalLabel, tone };

const icon = z.nullish(z.enum(jsonRenderIconNames));
const gap = z.nullish(z.enum(["small", "medium", "large"]));
const paragraph = boundedString(8000);
const fieldName = boundedString(100, 1).check(z.refine((name) => !isUnsafeKey(name)));
const rows = <Item>(item: Schema<Item>) => list(item, 40, 1);

/** The components that a view may use, with their properties. */
export const jsonRenderComponents = {
  Page: z.object({ background: z.nullish(z.enum(["gradient", "plain"])) }),
  Stack: z.object({ direction: z.nullish(z.enum(["vertical", "horizontal"])), gap }),
  Grid: z.object({ columns: z.nullish(integer(1, 4)), gap }),
  /** A main area beside a narrow one; the last child stands in the narrow one. */
  BentoGrid: z.object({ sidebar: z.nullish(z.enum(["left", "right"])) }),
  Card: z.object({
    title: optionalLabel,
    description: z.nullish(paragraph),
    eyebrow: optionalLabel,
    variant: z.nullish(z.enum(["glass", "soft", "outline", "gradient", "plain"])),
    layout: z.nullish(z.enum(["stack", "split"])),
    width: z.nullish(z.enum(["reading", "full"])),
    tone,
    icon,
  }),
  Panel: z.object({
    title: optionalLabel,
    label: optionalLabel,
    description: z.nullish(paragraph),
    variant: z.nullish(z.enum(["rail", "soft", "plain"])),
    tone,
    icon,
  }),
  Timeline: z.object({ connectors: z.nullish(z.enum(["line", "none"])) }),
  Kicker: z.object({ text: label }),
  IconLabel: z.object({ text: label, icon, tone }),
  Icon: z.object({ name: z.enum(jsonRenderIconNames), tone }),
  Alert: z.object({ title: optionalLabel, text: paragraph, tone }),
  Divider: z.object({}),
  Event: z.object({
    title: label,
    date: optionalLabel,
    place: optionalLabel,
    detail: z.nullish(paragraph),
    tone,
  }),
  StageStrip: z.object({
    items: rows(
      z.object({
        label,
        detail: optionalLabel,
        state: z.nullish(z.enum(["complete", "current", "upcoming"])),
      }),
    ),
  }),
  ComparisonRows: z.object({
    columns: z.nullish(list(label, 4)),
    items: rows(z.object({ label, values: list(boundedString(2000), 4, 1) })),
  }),
  TagGroup: z.object({ items: rows(label), tone }),
  FactPanel: z.object({ title: optionalLabel, items: rows(z.object({ label, text: paragraph })) }),
  ActionPlan: z.object({
    title: optionalLabel,
    items: rows(z.object({ title: label, detail: z.nullish(paragraph) })),
  }),
  ConnectionStatus: z.object({ label, state: z.nullish(z.enum(["connected", "disconnected", "unknown"])) }),
  Heading: z.object({ text: label }),
  Text: z.object({ text: boundedString(8000), muted: z.nullish(z.boolean()) }),
  Badge: z.object({ text: label, tone }),
  List: z.object({ items: list(boundedString(2000), 100) }),
  Table: z.object({ columns: list(label, 20, 1), rows: list(list(cell, 20), 200) }),
  Input: z.object({ name: fieldName, label, placeholder: optionalLabel }),
  Textarea: z.object({ name: fieldName, label, placeholder: optionalLabel }),
  TextField: z.object({
    name: fieldName,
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

/** Half a view could mislead. */
const isDrawable = ({ elements, state = {}, root }: JsonRenderSpec): boolean => {
  const visit = (key: string): boolean => {
    const element = elements[key];
    return (
      element !== undefined &&
      resolveElementProps(element, state) !== undefined &&
      (element.children ?? []).every(visit)
    );
  };
  return visit(root);
};

/** The view in a snapshot's block, unless any of its elements can't be drawn. */
export function readSnapshotSpec(code: string): JsonRenderSpec | undefined {
  if (code.length > MAX_JSON_RENDER_LENGTH) return undefined;
  const specIn = (snapshot: unknown) => {
    const spec = isJsonRenderSnapshot(snapshot) ? tryParse(jsonRenderSpecSchema, snapshot.spec) : undefined;
    return spec && isDrawable(spec) ? spec : undefined;
  };
  // In a table, a long number stays a text. Figures and bars need a number.
  return specIn(parseGivenJson(code)) ?? specIn(parseJson(code));
}

const strictSpecSchema = z.lazy(() =>
  z
    .strictObject({
      root: z.string().check(z.minLength(1)),
      elements: z.record(
        z.string(),
        z.strictObject({
          type: z.enum(Object.keys(jsonRenderComponents) as JsonRenderComponentName[]),
          props: z.record(z.string(), z.unknown()),
          children: z.optional(list(z.string(), MAX_ELEMENTS)),
        }),
      ),
    })
    .check(z.refine(isTree)),
);

export interface StaticViewSpec {
  readonly root: string;
  readonly elements: Readonly<
    Record<
      string,
      {
        readonly type: JsonRenderComponentName;
        readonly props: Readonly<Record<string, unknown>>;
        readonly children?: readonly string[];
      }
    >
  >;
}

/**
 * A view without state, all of whose properties fit their components. Fails with the schema's issues, which tell a
 * model what to correct.
 */
export function parseJsonRenderSpec(spec: unknown): StaticViewSpec {
  const { root, elements } = z.parse(strictSpecSchema, spec);
  const issues = Object.entries(elements).flatMap(([id, { type, props }]) => {
    const result = z.strictObject(jsonRenderComponents[type].shape).safeParse(props);
    return (result.error?.issues ?? []).map((issue) => ({
      ...issue,
      path: ["elements", id, "props", ...issue.path],
    }));
  });
  if (issues.length > 0) throw new z.core.$ZodRealError(issues);
  return { root, elements } as StaticViewSpec;
}
