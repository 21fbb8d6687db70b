/*
 * Paints cells of a finished workbook by editing its XML as text. `withLooks` unzips it, and for
 * each cell that has a look appends a font, fill, border and format entry to one shared `styles`
 * string and points the cell's `s` at that entry. The small builders turn loosely typed values
 * into attributes and elements. Looks and sheets meet by position, the first list going to
 * sheet1.xml. The styles go back into the archive last, since any sheet may still add to them.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";

type Values = Readonly<Record<string, unknown>>;

/** A cell's `s`, as xlsx-js-style has it. */
interface CellLook {
  readonly font?: Values;
  readonly fill?: Values;
  readonly border?: Readonly<Record<string, Values | undefined>>;
  readonly alignment?: Values;
}

/** Of each sheet, the cells that have one. */
export type SheetLooks = readonly (readonly (readonly [cell: string, look: CellLook])[])[];

const STYLES = "xl/styles.xml";
const SIDES = ["left", "right", "top", "bottom"];
const ALIGNMENT = ["horizontal", "vertical", "wrapText", "textRotation", "indent"];

/** A script may give anything. */
const wordOf = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? `${value}`.replace(/[<>&"]/g, "") : "";

/**
 * Gives nothing for an empty word, so the attribute is left out. `true` becomes "1", `false`
 * vanishes, and a zero stays, since the text "0" counts as true.
 */
function attribute(name: string, value: unknown): string {
  const word = value === true ? "1" : wordOf(value);
  return word && ` ${name}="${word}"`;
}

/**
 * Takes "FFFF00" as well as { rgb } or { argb }, where `argb` wins. Only the last six hex digits
 * count and the colour is always opaque: "80ff0000" gives "FFFF0000". Without six such digits at
 * the end there is no element.
 */
function colorXml(name: string, color: unknown): string {
  const { rgb, argb = rgb } = (typeof color === "string" ? { rgb: color } : (color ?? {})) as Values;
  const [hex] = /[\da-f]{6}$/i.exec(wordOf(argb)) ?? [];
  return hex ? `<${name} rgb="FF${hex.toUpperCase()}"/>` : "";
}

function fontXml({ name, sz, size = sz, color, ...looks }: Values): string {
  const marks = { b: looks["bold"], i: looks["italic"], strike: looks["strike"], u: looks["underline"] };
  const signs = Object.entries(marks).map(([mark, isOn]) => (isOn ? `<${mark}/>` : ""));
  return `<font>${signs.join("")}<sz${attribute("val", size ?? 12)}/>${colorXml("color", color)}<name${attribute("val", name ?? "Calibri")}/></font>`;
}

const fillXml = ({ fgColor, bgColor }: Values) =>
  `<fill><patternFill patternType="solid">${colorXml("fgColor", fgColor ?? bgColor)}</patternFill></fill>`;

function borderXml(border: NonNullable<CellLook["border"]>): string {
  const sides = SIDES.map((side) => {
    const { style, color } = border[side] ?? {};
    return style
      ? `<${side}${attribute("style", style)}>${colorXml("color", color)}</${side}>`
      : `<${side}/>`;
  });
  return `<border>${sides.join("")}</border>`;
}

/** Gives the cells of a workbook, as SheetJS has written it, the looks that it leaves out. */
export function withLooks(workbook: Uint8Array, sheets: SheetLooks): Uint8Array {
  const parts = unzipSync(workbook);
  let styles = strFromU8(parts[STYLES] ?? new Uint8Array());
  // Appends to a list and returns the new entry's index, which is the old count: with count="3"
  // the entry gets 3 and the count becomes 4. A list without that attribute stays as it is, and
  // the index is 0.
  const add = (list: string, xml: string) => {
    let index = 0;
    styles = styles.replace(
      new RegExp(`<${list} count="(\\d+)">[^]*?(?=</${list}>)`),
      (all, count: string) => {
        index = Number(count);
        return all.replace(/\d+/, String(index + 1)) + xml;
      },
    );
    return index;
  };
  // Read before anything is added, so that a cell's old `s` still finds its number format. Without
  // it, a painted date would show as a plain number.
  const formats = Array.from(
    (/<cellXfs[^]*?<\/cellXfs>/.exec(styles)?.[0] ?? "").matchAll(/<xf numFmtId="(\d+)"/g),
    ([, format]) => format,
  );
  const known = new Map<string, number>();
  const styleOf = (look: CellLook, format = "0") => {
    // The format belongs to the key: one look on a date and on an amount needs two entries.
    const key = JSON.stringify([look, format]);
    const { font, fill, border, alignment } = look;
    const aligned = ALIGNMENT.map((name) => attribute(name, alignment?.[name])).join("");
    // The inner calls of `add` run while the text is put together, so `styles` already holds the
    // font, fill and border when the entry that points at them is appended.
    const index =
      known.get(key) ??
      add(
        "cellXfs",
        `<xf numFmtId="${format}" fontId="${font ? add("fonts", fontXml(font)) : 0}" fillId="${fill ? add("fills", fillXml(fill)) : 0}" borderId="${border ? add("borders", borderXml(border)) : 0}" xfId="0" applyNumberFormat="1" applyFont="1" applyFill="1" applyBorder="1" applyAlignment="1"><alignment${aligned}/></xf>`,
      );
    known.set(key, index);
    return index;
  };
  for (const [at, cells] of sheets.entries()) {
    const name = `xl/worksheets/sheet${at + 1}.xml`;
    const looks = new Map(cells);
    const xml = strFromU8(parts[name] ?? new Uint8Array());
    const painted = xml.replace(
      /<c r="([A-Z]+\d+)"(?: s="(\d+)")?/g,
      (cell, reference: string, style = "0") => {
        const look = looks.get(reference);
        return look ? `<c r="${reference}" s="${styleOf(look, formats[Number(style)])}"` : cell;
      },
    );
    if (cells.length > 0) parts[name] = strToU8(painted);
  }
  parts[STYLES] = strToU8(styles);
  return zipSync(parts);
}
