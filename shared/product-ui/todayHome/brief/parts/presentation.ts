import { isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** A card in elements of the brief's own: what each part of it is, and then how it is shown. */
export interface BriefPart {
  readonly type: string;
  readonly props: ValueRecord;
  readonly children?: readonly string[];
}

export interface BriefCardSpec {
  readonly root: string;
  readonly elements: Readonly<Record<string, BriefPart>>;
}

const STRUCTURE = ["BriefCard", "Group", "Heading", "Kicker", "Lead", "Actions", "Action"];

/** The components that can show each family of parts. */
const FAMILIES = {
  status: ["Status"],
  event: ["Event"],
  step: ["Step"],
  comparison: ["Compare", "OptionBlock"],
  decision: ["Decision", "GateBlock"],
  prose: ["Prose"],
  detail: ["Detail"],
  facets: ["ValueRows", "InlineRows"],
  range: ["Metric"],
  bars: ["Metric"],
  metrics: ["Metric"],
} as const satisfies Record<string, readonly string[]>;

export type BriefPartComponent = (typeof FAMILIES)[keyof typeof FAMILIES][number];

const TEXT_FAMILIES = new Map<unknown, keyof typeof FAMILIES>([
  ["status", "status"],
  ["timeline", "event"],
  ["checklist", "step"],
  ["list", "step"],
  ["paired", "comparison"],
  ["comparison", "comparison"],
  ["decision", "decision"],
  ["metrics", "detail"],
]);

/** How figures are shown: on a scale between two others, as bars against each other, or each by itself. */
export function briefMetricPresentation({ kind, rows }: ValueRecord): "range" | "bars" | "metrics" {
  const figures: readonly unknown[] = Array.isArray(rows) ? rows : [];
  const values = figures.flatMap((row) => {
    if (!isRecord(row) || !isString(row["unit"]) || !Number.isFinite(row["value"])) return [];
    return isRecord(figures[0]) && row["unit"] === figures[0]["unit"] ? [row["value"] as number] : [];
  });
  if (values.length === 0 || values.length < figures.length) return "metrics";
  const [low = 0, middle = 0, high = 0] = values;
  if (kind === "range" && values.length === 3 && low < high && low <= middle && middle <= high)
    return "range";
  return (kind === "bars" || kind === "comparison") && values.length > 1 ? "bars" : "metrics";
}

/** What a part can be shown with; nothing for one that stays what it is. */
export function briefPresentationCandidates({
  type,
  props,
}: BriefPart): readonly BriefPartComponent[] | undefined {
  if (type === "FacetPart") return FAMILIES.facets;
  if (type === "MetricPart") return FAMILIES[briefMetricPresentation(props)];
  if (type !== "TextPart") return undefined;
  return FAMILIES[props["status"] ? "status" : (TEXT_FAMILIES.get(props["kind"]) ?? "prose")];
}

/** Cards whose signatures are equal look alike. */
export function briefLayoutSignature({ root, elements }: BriefCardSpec): string[] {
  const parts = Object.values(elements);
  const shown = parts.flatMap(({ type, props }) => {
    if (STRUCTURE.includes(type)) return [];
    return type === "Takeaway" ? `${type}:${String(props["treatment"])}` : type;
  });
  const hasFacets = parts.some(({ props }) => props["kind"] === "facets");
  return hasFacets ? [...shown, `composition:${String(elements[root]?.props["composition"])}`] : shown;
}

export function applyBriefPresentation(
  { root, elements }: BriefCardSpec,
  components: ReadonlyMap<string, string>,
  treatment: string,
  composition: string,
): BriefCardSpec {
  const shown = Object.entries(elements).map(([id, { type, props, ...element }]) => {
    const next = components.get(id) ?? (type === "Insight" ? "Takeaway" : type);
    const added = {
      ...(next === "Takeaway" && { treatment }),
      ...(id === root && { presentationVersion: 2, composition }),
    };
    return [id, { ...element, type: next, props: { ...props, ...added } }] as const;
  });
  return { root, elements: Object.fromEntries(shown) };
}

const LOOKS = ["plain", "rail"].flatMap((treatment) =>
  [0, 1].map((choice) => ({ treatment, choice, composition: choice === 0 ? "rows" : "inline" })),
);

/** Shows the cards of a page so that neighbours differ as far as their parts allow. */
export function presentBriefCards(cards: readonly BriefCardSpec[]): BriefCardSpec[] {
  let previous = "";
  return cards.map((card) => {
    const looks = LOOKS.map(({ treatment, choice, composition }) => {
      const components = Object.entries(card.elements).flatMap(([id, part]) => {
        const candidates = briefPresentationCandidates(part) ?? [];
        const component = candidates[choice] ?? candidates[0];
        return component ? [[id, component] as const] : [];
      });
      return applyBriefPresentation(card, new Map(components), treatment, composition);
    });
    const signatureOf = (look: BriefCardSpec) => JSON.stringify(briefLayoutSignature(look));
    const look = looks.find((each) => signatureOf(each) !== previous) ?? looks[0] ?? card;
    previous = signatureOf(look);
    return look;
  });
}

/** A layout without its own list of sources, which the page shows beside each card. */
export function withoutTopicSource<const Spec>(spec: Spec): Spec {
  if (!isRecord(spec) || !isString(spec["root"]) || !isRecord(spec["elements"])) return spec;
  const { "topic-source": source, ...elements } = spec["elements"];
  const root = elements[spec["root"]];
  if (source === undefined || !isRecord(root) || !Array.isArray(root["children"])) return spec;
  const children = root["children"].filter((id) => id !== "topic-source");
  return { ...spec, elements: { ...elements, [spec["root"]]: { ...root, children } } };
}
