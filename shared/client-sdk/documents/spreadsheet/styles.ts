/*
 * Turns a workbook's stylesheet into CSS declarations. `themeSpreadsheetColors` comes first, as
 * fonts, fills and borders may name a colour by its theme number. `parseSpreadsheetStyles` then
 * reads those three lists and combines their entries for each cell format, which refers to them by
 * position. The position of a format in the result is what a cell's style number selects.
 */
import { attributesOf, type XmlElement } from "../xml.ts";
import { attribute, clamp, finiteNumber, indexNumber, prefixed, unprefixed } from "./markup.ts";

/** Workbooks count light before dark, although the theme lists dark first. */
const THEME_SLOTS = "lt1|dk1|lt2|dk2|accent1|accent2|accent3|accent4|accent5|accent6|hlink|folhlink".split(
  "|",
);

const scan = {
  scheme: prefixed("clrScheme"),
  slots: prefixed(THEME_SLOTS.join("|")),
  themeColor: prefixed("srgbClr|sysClr"),
  bold: unprefixed("b"),
  italic: unprefixed("i"),
  strike: unprefixed("strike"),
  color: unprefixed("color"),
  size: unprefixed("sz"),
  fillColor: unprefixed("fgColor"),
  alignment: unprefixed("alignment"),
  sides: ["left", "right", "top", "bottom"].map((side) => [side, prefixed(side)] as const),
};

/** Old prices and what was called off stand there to be seen as such. */
export const STRUCK_OUT = "text-decoration:line-through";
export const BOLD = "font-weight:700";

type Theme = readonly (string | undefined)[];

/**
 * Keeps the last six digits, so "FFBFBFBF" becomes "#bfbfbf" without its alpha. Anything but six
 * or eight hex digits gives undefined, which lets callers fall back.
 */
const rgbColor = (value = "") =>
  /^(?:[\da-f]{2})?[\da-f]{6}$/i.test(value) ? `#${value.slice(-6).toLowerCase()}` : undefined;

/**
 * The result follows THEME_SLOTS, since colours refer to it by index. A slot the scheme lacks
 * stays undefined and keeps its place, so the later ones don't shift.
 */
export function themeSpreadsheetColors(xml: string): Theme {
  const colors = new Map<string, string>();
  for (const { name, content } of scan.slots.all(scan.scheme.first(xml)?.content ?? "")) {
    const color = attributesOf(scan.themeColor.first(content));
    // A system colour has a name as its value.
    colors.set(name, rgbColor(color.get("val")) ?? rgbColor(color.get("lastClr")) ?? "#000000");
  }
  return THEME_SLOTS.map((name) => colors.get(name));
}

/**
 * An explicit RGB value wins over a theme number. Without either, index -1 finds nothing and the
 * result is undefined.
 */
function spreadsheetColor(element: XmlElement | undefined, theme: Theme): string | undefined {
  const color = attributesOf(element);
  return rgbColor(color.get("rgb")) ?? theme[indexNumber(color.get("theme")) ?? -1];
}

/**
 * The element alone switches the property on; only a `val` of "0" or "false" switches it off.
 */
const isOn = (flag: XmlElement | undefined) =>
  flag !== undefined && !/^(?:0|false)$/i.test(attribute(flag, "val") ?? "");

/**
 * Drops empty and missing declarations, so no stray semicolons appear.
 */
const joined = (declarations: readonly (string | false | undefined)[]) =>
  declarations.filter(Boolean).join(";");

function fontStyle({ content }: XmlElement, theme: Theme): string {
  const color = spreadsheetColor(scan.color.first(content), theme);
  // A missing size counts as 11 points, which gives 15px. The smallest, 8 points, would be 11px
  // and is raised to 12px below.
  const points = clamp(finiteNumber(attribute(scan.size.first(content), "val")) ?? 11, 8, 32);
  return joined([
    color && `color:${color}`,
    isOn(scan.bold.first(content)) && BOLD,
    isOn(scan.italic.first(content)) && "font-style:italic",
    isOn(scan.strike.first(content)) && STRUCK_OUT,
    `font-size:${Math.max(12, Math.round((points * 4) / 3))}px`,
  ]);
}

/**
 * In a solid fill the foreground colour is the one that covers the cell.
 */
function fillStyle({ content }: XmlElement, theme: Theme): string {
  const color = spreadsheetColor(scan.fillColor.first(content), theme);
  return color ? `background:${color}` : "";
}

/**
 * A side needs both its element and a `style` to get a line. A thin side without a colour becomes
 * "1px solid #bfbfbf"; heavier styles get 2px, and double lines are drawn solid as well.
 */
function borderStyle({ content }: XmlElement, theme: Theme): string {
  return joined(
    scan.sides.map(([name, scanner]) => {
      const side = scanner.first(content);
      const style = attribute(side, "style");
      if (!side || !style) return undefined;
      const color = spreadsheetColor(scan.color.first(side.content), theme) ?? "#bfbfbf";
      return `border-${name}:${["medium", "thick", "double"].includes(style) ? 2 : 1}px solid ${color}`;
    }),
  );
}

/** One list of CSS declarations for each cell format. No text of the file gets into them. */
export function parseSpreadsheetStyles(xml: string, theme: Theme): string[] {
  // Looks only inside the parent, because `xf` elements also occur in `cellStyleXfs`. Entries that
  // yield an empty string stay in the list, or the ids after them would point to the wrong entry.
  const list = (parent: string, child: string, read: (element: XmlElement, theme: Theme) => string) =>
    Array.from(prefixed(child).all(prefixed(parent).first(xml)?.content ?? ""), (element) =>
      read(element, theme),
    );
  const fonts = list("fonts", "font", fontStyle);
  const fills = list("fills", "fill", fillStyle);
  const borders = list("borders", "border", borderStyle);
  // A format without an id uses entry 0. An id past the end of its list finds undefined, which
  // `joined` leaves out.
  const styles = list("cellXfs", "xf", (format) => {
    const ids = attributesOf(format);
    const alignment = attributesOf(scan.alignment.first(format.content));
    // Returns the matching word from `known`, not the file's own text, so an unknown alignment
    // falls back to the default.
    const aligned = (axis: string, known: readonly string[]) =>
      known.find((value) => value === alignment.get(axis));
    return joined([
      fills[indexNumber(ids.get("fillId")) ?? 0],
      fonts[indexNumber(ids.get("fontId")) ?? 0],
      `text-align:${aligned("horizontal", ["center", "right", "justify"]) ?? "left"}`,
      `vertical-align:${aligned("vertical", ["top", "bottom"]) ?? "middle"}`,
      "white-space:pre-wrap",
      borders[indexNumber(ids.get("borderId")) ?? 0],
    ]);
  });
  // Keeps an entry at index 0 for cells of a workbook without formats.
  return styles.length > 0 ? styles : [""];
}
