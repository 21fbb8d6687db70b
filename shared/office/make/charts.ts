/*
 * Turns chart descriptions into the XML parts of a workbook package and splices them into an
 * existing file. For each chart, addCharts looks up its sheet, finds or creates that sheet's
 * drawing, writes a chart part and anchors a frame for it in the drawing. Changed text gathers in
 * parts.changed and enters the zip only after the last chart, so each step has to work through
 * parts to build on the earlier ones. A new part is reachable only with its content type from
 * register and a relationship from relate, whose id the referring XML repeats.
 */
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { strToU8, unzipSync, zipSync } from "fflate";
import { WorkbookParts } from "../edit/workbookParts.ts";
import { withElement } from "../revise/sheetParts.ts";
import { openParts } from "../text/parts.ts";
import { sheetsOf } from "../text/workbook.ts";

/** Cells of a chart, with what is in them: a file that came by mail is shown before it is calculated. */
interface ChartCells {
  /** Such as "'My sheet'!$B$2:$B$13". */
  readonly cells: string;
  /**
   * The position in this list becomes the point's index, so it needs one entry for each of the
   * cells, in their order.
   */
  readonly values: readonly (string | number)[];
  /** Of days, which are numbers there. */
  readonly format?: string;
}

export interface WorkbookChart {
  readonly sheet: string;
  readonly type: "bar" | "column" | "line" | "pie";
  readonly title?: string;
  /** Of its upper left cell, from 0. */
  readonly column: number;
  readonly row: number;
  /**
   * The order gives the series their index and colour, and the first one's label format is used
   * for the whole category axis.
   */
  readonly series: readonly {
    readonly name?: ChartCells;
    readonly labels?: ChartCells;
    readonly values: ChartCells;
  }[];
}

const OFFICE = "http://schemas.openxmlformats.org";
const [CHART, DRAWING, RELATIONS] = [
  `${OFFICE}/drawingml/2006/chart`,
  `${OFFICE}/drawingml/2006/spreadsheetDrawing`,
  `${OFFICE}/officeDocument/2006/relationships`,
];
const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const SPACES = `xmlns:a="${OFFICE}/drawingml/2006/main" xmlns:r="${RELATIONS}"`;
/**
 * The size of a chart in cells: one at column 2, row 3 reaches to column 10, row 19.
 */
const [COLUMNS, ROWS] = [8, 16];

function cellsOf(element: string, { cells, values, format }: ChartCells): string {
  // Series values are numeric whatever the list holds. Names and labels are text unless they bring
  // a format, as days do.
  const kind = element === "c:val" || format !== undefined ? "num" : "str";
  // Text gives no point in a numeric cache but still counts in ptCount: 5, "", 7 gives points 0
  // and 2 of 3, so 7 stays with the third category.
  const points = values.flatMap((value, at) =>
    kind === "str" || typeof value === "number"
      ? `<c:pt idx="${at}"><c:v>${escapeHtml(String(value))}</c:v></c:pt>`
      : [],
  );
  const code = kind === "num" ? `<c:formatCode>${escapeHtml(format ?? "General")}</c:formatCode>` : "";
  return `<${element}><c:${kind}Ref><c:f>${escapeHtml(cells)}</c:f><c:${kind}Cache>${code}<c:ptCount val="${values.length}"/>${points.join("")}</c:${kind}Cache></c:${kind}Ref></${element}>`;
}

function axis(kind: "cat" | "val", side: string, format = "General"): string {
  // Each axis names the other as the one it crosses. chartXml repeats the ids 1 and 2 in its
  // plots, so all these places have to change together.
  const [own, other] = kind === "cat" ? [1, 2] : [2, 1];
  const lines = kind === "val" ? "<c:majorGridlines/>" : "";
  const end =
    kind === "val"
      ? '<c:crossBetween val="between"/>'
      : '<c:auto val="1"/><c:lblAlgn val="ctr"/><c:lblOffset val="100"/>';
  // The schema fixes the order of these child elements, so a new one can't go just anywhere.
  return `<c:${kind}Ax><c:axId val="${own}"/><c:scaling><c:orientation val="minMax"/></c:scaling><c:delete val="0"/><c:axPos val="${side}"/>${lines}<c:numFmt formatCode="${escapeHtml(format)}" sourceLinked="1"/><c:tickLblPos val="nextTo"/><c:crossAx val="${other}"/><c:crosses val="autoZero"/>${end}</c:${kind}Ax>`;
}

/** Without a theme, a workbook's charts have no colours of their own. */
const COLORS = ["4472C4", "ED7D31", "A5A5A5", "FFC000", "5B9BD5", "70AD47"];
/**
 * The colours repeat after six: index 7 takes the second one again, as 7 % 6 is 1.
 */
const fillOf = (at: number) => `<a:solidFill><a:srgbClr val="${COLORS[at % COLORS.length]}"/></a:solidFill>`;

function chartXml({ type, title, series }: WorkbookChart): string {
  const all = series.map(({ name, labels, values }, at) => {
    // A pie colours its points, one entry for each value, while the other types colour the series
    // as a whole.
    const looks = {
      bar: `<c:spPr>${fillOf(at)}</c:spPr><c:invertIfNegative val="0"/>`,
      column: `<c:spPr>${fillOf(at)}</c:spPr><c:invertIfNegative val="0"/>`,
      line: `<c:spPr><a:ln w="28575">${fillOf(at)}</a:ln></c:spPr><c:marker><c:symbol val="none"/></c:marker>`,
      pie: values.values
        .map((_, point) => `<c:dPt><c:idx val="${point}"/><c:spPr>${fillOf(point)}</c:spPr></c:dPt>`)
        .join(""),
    };
    return `<c:ser><c:idx val="${at}"/><c:order val="${at}"/>${name ? cellsOf("c:tx", name) : ""}${looks[type]}${labels ? cellsOf("c:cat", labels) : ""}${cellsOf("c:val", values)}${type === "line" ? '<c:smooth val="0"/>' : ""}</c:ser>`;
  });
  const days = series[0]?.labels?.format;
  const axes = '<c:axId val="1"/><c:axId val="2"/>';
  // Bars and columns share an element and differ in barDir. The sides of their axes swap with it:
  // categories are at the left for bars and at the bottom for columns. A pie has no axes.
  const plots = {
    bar: `<c:barChart><c:barDir val="bar"/><c:grouping val="clustered"/>${all.join("")}${axes}</c:barChart>${axis("cat", "l", days)}${axis("val", "b")}`,
    column: `<c:barChart><c:barDir val="col"/><c:grouping val="clustered"/>${all.join("")}${axes}</c:barChart>${axis("cat", "b", days)}${axis("val", "l")}`,
    line: `<c:lineChart><c:grouping val="standard"/>${all.join("")}<c:marker val="1"/>${axes}</c:lineChart>${axis("cat", "b", days)}${axis("val", "l")}`,
    pie: `<c:pieChart><c:varyColors val="1"/>${all.join("")}<c:firstSliceAng val="0"/></c:pieChart>`,
  };
  const heading = title
    ? `<c:title><c:tx><c:rich><a:bodyPr/><a:lstStyle/><a:p><a:r><a:t>${escapeHtml(title)}</a:t></a:r></a:p></c:rich></c:tx><c:overlay val="0"/></c:title>`
    : "";
  // A pie's legend names its slices, so even a single series needs one.
  const hasLegend = type === "pie" || series.length > 1;
  const legend = hasLegend ? '<c:legend><c:legendPos val="r"/><c:overlay val="0"/></c:legend>' : "";
  // Without a title, autoTitleDeleted has to be 1, or a chart of one series may show that series'
  // name as its title.
  return `${XML}<c:chartSpace xmlns:c="${CHART}" ${SPACES}><c:chart>${heading}<c:autoTitleDeleted val="${title ? 0 : 1}"/><c:plotArea><c:layout/>${plots[type]}</c:plotArea>${legend}<c:plotVisOnly val="1"/></c:chart></c:chartSpace>`;
}

function frame({ column, row }: WorkbookChart, number: number, id: string): string {
  const corner = (name: string, x: number, y: number) =>
    `<xdr:${name}><xdr:col>${x}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${y}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:${name}>`;
  // The anchor declares all its prefixes itself, as it may go into a drawing whose root has others
  // or none. Chart numbers are unique, so the added frames' ids are too.
  return `<xdr:twoCellAnchor xmlns:xdr="${DRAWING}" ${SPACES}>${corner("from", column, row)}${corner("to", column + COLUMNS, row + ROWS)}<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="${1000 + number}" name="Chart ${number}"/><xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr><xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm><a:graphic><a:graphicData uri="${CHART}"><c:chart xmlns:c="${CHART}" r:id="${id}"/></a:graphicData></a:graphic></xdr:graphicFrame><xdr:clientData/></xdr:twoCellAnchor>`;
}

/** Adds charts to a workbook, beside those that its sheets have. */
export function addCharts(workbook: Uint8Array, charts: readonly WorkbookChart[]): Uint8Array {
  const files = unzipSync(workbook);
  const parts = new WorkbookParts(openParts(workbook), Object.keys(files));
  // One above the highest number in use, counting parts added in this call: chart1 and chart3 lead
  // to 4, and gaps stay. Other names count as 0, so the first number is 1.
  const freeNumber = (pattern: RegExp) => {
    const names = [...parts.names, ...parts.changed.keys()];
    return Math.max(0, ...names.map((name) => Number(pattern.exec(name)?.[1] ?? 0))) + 1;
  };
  // The entry brings its own default namespace, so it is also right in a list whose elements have
  // a prefix.
  const register = (part: string, kind: string) =>
    parts.change("[Content_Types].xml", (types) =>
      types.replace(
        /<\/(?:\w+:)?Types>/,
        `<Override xmlns="${OFFICE}/package/2006/content-types" PartName="/${part}" ContentType="application/vnd.openxmlformats-officedocument.${kind}+xml"/>$&`,
      ),
    );
  const relate = (part: string, type: string, target: string) => {
    // The relationships of xl/drawings/drawing1.xml are in xl/drawings/_rels/drawing1.xml.rels. A
    // part that has none yet gets a new list.
    const name = part.replace(/([^/]+)$/, "_rels/$1.rels");
    const relations =
      parts.read(name) ||
      `${XML}<Relationships xmlns="${OFFICE}/package/2006/relationships"></Relationships>`;
    // For xl/charts/chart4.xml this is chart4Added. The target's number was free, so ids added
    // here don't collide.
    const id = `${type}${target.replace(/\D/g, "")}Added`;
    const relation = `<Relationship xmlns="${OFFICE}/package/2006/relationships" Id="${id}" Type="${RELATIONS}/${type}" Target="/${target}"/>`;
    // A self-closed list is opened first, since the entry goes in before the closing tag.
    parts.changed.set(
      name,
      relations
        .replace(/<((?:\w+:)?Relationships)([^<>]*)\/>/, "<$1$2></$1>")
        .replace(/<\/(?:\w+:)?Relationships>/, `${relation}$&`),
    );
    return id;
  };
  const drawingOf = (sheet: string): string => {
    // A sheet refers to one drawing at most, so new charts have to join the one that is there.
    const known = parts.related(sheet).find(({ type }) => type === "drawing")?.target;
    if (known !== undefined) return known;
    const drawing = `xl/drawings/drawing${freeNumber(/^xl\/drawings\/drawing(\d+)\.xml$/)}.xml`;
    parts.changed.set(drawing, `${XML}<xdr:wsDr xmlns:xdr="${DRAWING}"></xdr:wsDr>`);
    register(drawing, "drawing");
    const id = relate(sheet, "drawing", drawing);
    // The element takes the prefix of the sheet's root, x:drawing under x:worksheet, and declares
    // r itself because the root may lack it.
    parts.change(sheet, (xml) => {
      const [, prefix = ""] = /<(\w+:)?worksheet[\s>]/.exec(xml) ?? [];
      return withElement(xml, "drawing", `<${prefix}drawing xmlns:r="${RELATIONS}" r:id="${id}"/>`);
    });
    return drawing;
  };
  for (const chart of charts) {
    // A chart whose sheet isn't in the workbook is skipped without an error.
    const sheet = sheetsOf(parts.read).find(({ name }) => name === chart.sheet);
    if (!sheet) continue;
    const drawing = drawingOf(sheet.part);
    // Asked for anew each time, as the chart before has taken a number.
    const number = freeNumber(/^xl\/charts\/chart(\d+)\.xml$/);
    const part = `xl/charts/chart${number}.xml`;
    parts.changed.set(part, chartXml(chart));
    register(part, "drawingml.chart");
    const id = relate(drawing, "chart", part);
    parts.change(drawing, (xml) =>
      xml
        .replace(/<((?:\w+:)?wsDr)([^<>]*)\/>/, "<$1$2></$1>")
        .replace(/<\/(?:\w+:)?wsDr>/, (end) => frame(chart, number, id) + end),
    );
  }
  // Only changed parts are encoded again. The others go back with the bytes they had.
  for (const [name, xml] of parts.changed) files[name] = strToU8(xml);
  return zipSync(files);
}
