/*
 * Turns the code of a view into Markdown. `viewMarkdown` reads the heading first, then the spec,
 * and `blocksOf` walks the elements from the root down, adding a table, or a line with bullets and
 * children. What `undrawnTexts` returns for these blocks comes last, and empty blocks drop out
 * only when everything is joined. No state is kept between calls.
 */
import { plainAsCell, plainAsFile } from "../text/fileMarkdown.ts";
import { isString, type ValueRecord } from "../validation/values.ts";
import { readJsonRenderBlockHeading } from "./blocks.ts";
import { readSnapshotSpec, resolveElementProps, type JsonRenderSpec } from "./catalog.ts";
import { undrawnTexts } from "./undrawnTexts.ts";

type Cells = readonly (string | number | null)[];

const tableRow = (cells: Cells) => `| ${cells.map((cell) => plainAsCell(String(cell ?? ""))).join(" | ")} |`;

/** Cells beyond the last heading would be left out. */
export function tableMarkdown(header: Cells, rows: readonly Cells[]): string {
  // The header is in the list too, so there is a maximum even without rows. With the header ["A"]
  // and a row of three cells, the headings become "A", "" and "".
  const length = Math.max(...[header, ...rows].map((row) => row.length));
  const headings = Array.from({ length }, (_, at) => header[at] ?? "");
  return [headings, headings.map(() => "---"), ...rows].map(tableRow).join("\n");
}

/** Properties that only say how something looks. */
const LOOKS =
  /^(?:background|connectors|direction|gap|icon|layout|name|sidebar|size|tone|type|variant|width)$/;

/**
 * 0 is said, while null, booleans, objects and "" are not.
 */
const isSaid = (value: unknown): value is string | number =>
  typeof value === "number" || (isString(value) && value !== "");

/** Such as "Overdue: 3/12 invoices · since May". */
function lineOf({ title, label, value, total, suffix, ...others }: ValueRecord): string {
  // The first that is said leads the line, and the other goes behind the colon: title "Q1", label
  // "Sales" and value 5 give "Q1: Sales · 5".
  const [name = "", ...names] = [title, label].filter(isSaid);
  const figure = [value, total].filter(isSaid).join("/") + (isString(suffix) ? suffix : "");
  // Lists are spread by one level, so each of their texts stands alone; objects among them are
  // dropped by `isSaid` below.
  const rest = Object.entries(others).flatMap(([property, text]) => (LOOKS.test(property) ? [] : text));
  return [name, [...names, figure, ...rest].filter(isSaid).join(" · ")].filter(isSaid).join(": ");
}

interface Parts {
  readonly columns?: Cells | null;
  readonly rows?: readonly Cells[];
  readonly items?: readonly (string | ValueRecord)[];
  readonly labels?: readonly string[];
}

function blocksOf(spec: JsonRenderSpec, key: string): string[] {
  const element = spec.elements[key];
  const props = element && resolveElementProps(element, spec.state ?? {});
  if (!props) return [];
  const { columns, rows, items = [], labels = [], ...own } = props as ValueRecord & Parts;
  // Rows end the element here: its other properties and its children aren't among the returned
  // blocks.
  if (rows) return [tableMarkdown(columns ?? [], rows)];
  // An item like {label: "Price", values: [1, 2]} becomes the row "Price", 1, 2, so the order of
  // its properties matters. The empty heading stands above the first of them.
  if (element.type === "ComparisonRows")
    return [
      tableMarkdown(
        ["", ...(columns ?? [])],
        items.map((item) => Object.values(item).flat() as Cells),
      ),
    ];
  // A `valueLabel` is told among the other properties, so the number would say it twice. Without
  // one, 40 becomes "40%". `own` is a copy, which leaves the resolved properties as they were.
  if (element.type === "Progress") own["value"] = own["valueLabel"] ? undefined : `${String(own["value"])}%`;
  return [
    plainAsFile(lineOf(own)),
    items
      .map((item) => `- ${plainAsFile(isString(item) ? item : lineOf(item)).replaceAll("\n", "\n  ")}`)
      .join("\n"),
    ...(element.children ?? []).flatMap((child, at) => [
      plainAsFile(labels[at] ?? ""),
      ...blocksOf(spec, child),
    ]),
  ];
}

/** What a view says, for whoever can't draw it. Nothing for another block. */
export function viewMarkdown(code: string, language: string): string | undefined {
  const { title = "", fallbackText } = readJsonRenderBlockHeading(code, language) ?? {};
  if (fallbackText === undefined) return undefined;
  const spec = readSnapshotSpec(code);
  const drawn = spec
    ? [title && `**${plainAsCell(title)}**`, ...blocksOf(spec, spec.root)]
    : [plainAsFile(fallbackText)];
  // Needs the finished blocks, as it is told what they already say.
  const rest = undrawnTexts(code, drawn).map(plainAsFile);
  return [...drawn, ...rest].filter(Boolean).join("\n\n");
}
