/*
 * Reduces a card's style table to a fixed vocabulary, and reads the attributes and character
 * references of its markup. `parseCardCreativeStyles` wraps `parseCreativeStyles`, which sends
 * each layer through `parseCreativeStyleLayer`; the result is built anew from checked names and
 * values, in a fixed order. Separately, `parseCreativeAttributes` passes each value to
 * `decodeCreativeEntities`. A breach isn't repaired: the first one found throws a failure whose
 * code begins with STYLE_ or CODE_.
 */
import { failureField } from "../../../errors/failures.ts";
import { hasOnlyKeys, isOneOf, isRecord } from "../../../validation/values.ts";
import { TodayBriefFailure, type TodayBriefFailureCode } from "../../briefFailure.ts";
import { creativeFailure } from "../generationFailure.ts";

/** Checks of cards that bring a style table and markup of their own. */

export const CREATIVE_LIMITS = { classes: 24, declarationsPerLayer: 12, characters: 6000 } as const;

/**
 * At most 40 characters. The leading letter also keeps out names like "10", which an object would
 * list before all others, whatever the sorting.
 */
const CLASS_NAME = /^[a-z][a-z0-9-]{0,39}$/;
const SPACES = ["0", "4px", "8px", "12px", "16px", "24px"];
const INKS = ["ink", "muted", "accent", "success", "warning", "danger"];

/** What a layer may declare, in the order in which it is kept. */
const DECLARATIONS: ReadonlyMap<string, readonly string[]> = new Map([
  ["display", ["block", "flex", "grid", "none"]],
  ["flex-direction", ["row", "column"]],
  ["grid-template-columns", ["1fr", "1fr 1fr", "1fr 1fr 1fr", "1fr 2fr", "2fr 1fr"]],
  ["align-items", ["start", "center", "end", "stretch", "baseline"]],
  ["justify-content", ["start", "center", "end", "space-between"]],
  ["gap", SPACES],
  ["padding", SPACES],
  ["border", ["none", "line", "accent"]],
  ["border-radius", ["0", "4px", "8px", "12px"]],
  ["background", ["none", "fill", "surface", "accent-soft"]],
  ["color", INKS],
  ["font-size", ["small", "base", "large", "title"]],
  ["font-weight", ["400", "500", "600"]],
  ["text-align", ["start", "center", "end"]],
]);

export type CreativeStyleLayer = Readonly<Record<string, string>>;
export interface CreativeStyleClass {
  readonly base?: CreativeStyleLayer;
  readonly narrow?: CreativeStyleLayer;
}
export type CreativeStyles = Readonly<Record<string, CreativeStyleClass>>;

export function parseCreativeStyleLayer(layer: unknown): CreativeStyleLayer {
  if (!isRecord(layer)) throw creativeFailure("STYLE_DECLARATION");
  const names = Object.keys(layer);
  if (names.length > CREATIVE_LIMITS.declarationsPerLayer) throw creativeFailure("STYLE_LIMIT");
  if (!names.every((name) => DECLARATIONS.has(name))) throw creativeFailure("STYLE_DECLARATION");
  // Walks the table instead of the layer, so that two layers with the same declarations come out
  // identical. Values must equal a listed string, which leaves no room for free CSS such as
  // "url(…)".
  const declared = [...DECLARATIONS].flatMap(([name, allowed]) => {
    if (!names.includes(name)) return [];
    const value = layer[name];
    if (!isOneOf(value, allowed)) throw creativeFailure("STYLE_DECLARATION");
    return [[name, value] as const];
  });
  return Object.fromEntries(declared);
}

export function parseCreativeStyles(styles: unknown): CreativeStyles {
  if (styles === undefined || styles === null) return {};
  if (!isRecord(styles)) throw creativeFailure("STYLE_FIELDS");
  const names = Object.keys(styles);
  if (names.length > CREATIVE_LIMITS.classes) throw creativeFailure("STYLE_LIMIT");
  const classes = names.toSorted().map((name): readonly [string, CreativeStyleClass] => {
    if (!CLASS_NAME.test(name)) throw creativeFailure("STYLE_CLASS");
    const entry = styles[name];
    if (!isRecord(entry) || !hasOnlyKeys(entry, ["base", "narrow"])) throw creativeFailure("STYLE_FIELDS");
    // A layer that is undefined is left out, while an empty one stays as an empty object.
    const layers = (["base", "narrow"] as const).flatMap((layer) =>
      entry[layer] === undefined ? [] : [[layer, parseCreativeStyleLayer(entry[layer])] as const],
    );
    return [name, Object.fromEntries(layers)];
  });
  const parsed = Object.fromEntries(classes);
  // Measured on the rebuilt table, names and punctuation included. The counts alone would admit 24
  // × 2 × 12 = 576 declarations, which this limit leaves about ten characters each.
  if (JSON.stringify(parsed).length > CREATIVE_LIMITS.characters) throw creativeFailure("STYLE_LIMIT");
  return parsed;
}

/** Says which card of a layout has the wrong styles. */
export function parseCardCreativeStyles(styles: unknown, cardIndex: number): CreativeStyles {
  try {
    return parseCreativeStyles(styles);
  } catch (failure) {
    // The code is read from the failure's cause. Anything without a STYLE_ code is rethrown
    // untouched, so that other errors don't pass for a fault in the layout.
    const code = failureField((failure as Error).cause, "code");
    if (typeof code !== "string" || !code.startsWith("STYLE_")) throw failure;
    throw new TodayBriefFailure(
      code as TodayBriefFailureCode,
      "layout",
      { field: "code", cardIndex },
      failure,
    );
  }
}

const NAMED: ReadonlyMap<string, string> = new Map([
  ["amp", "&"],
  ["lt", "<"],
  ["gt", ">"],
  ["quot", '"'],
  ["apos", "'"],
]);

/**
 * Named references are case-sensitive, numeric ones aren't: "&#x41;" and "&#X41;" both give 65,
 * "A".
 */
function decodeReference(name: string): string {
  const known = NAMED.get(name);
  if (known !== undefined) return known;
  const [, hex, decimal] = /^#(?:x([0-9a-f]+)|([0-9]+))$/i.exec(name) ?? [];
  // For an unknown name neither group is set, so this becomes NaN, which fails every comparison
  // below and is refused like a number out of range.
  const point = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
  const isCharacter = point >= 1 && point <= 0x10ffff && !(point >= 0xd800 && point <= 0xdfff);
  if (!isCharacter) throw creativeFailure("CODE_ENTITY");
  return String.fromCodePoint(point);
}

/**
 * Control characters are looked for after decoding, so "&#10;" fails just as a literal line break
 * does.
 */
export function decodeCreativeEntities(text: string): string {
  // Replaced text isn't scanned again, so a reference can't be built out of another one.
  const decoded = text.replace(/&([^;\s]+);/g, (_reference, name: string) => decodeReference(name));
  // oxlint-disable-next-line no-control-regex
  if (/[\u0000-\u001f]/.test(decoded)) throw creativeFailure("CODE_ENTITY");
  return decoded;
}

/**
 * Being sticky, it matches only right at `lastIndex`, so stray text between attributes fails
 * instead of being skipped. The lookahead demands white space or the end after the closing quote,
 * which refuses `a="1"b="2"`.
 */
const ATTRIBUTE = /\s*([a-z][a-z0-9-]*)\s*=\s*(?:"([^"]*)"|'([^']*)')(?=\s|$)/y;

export function parseCreativeAttributes(text: string): ReadonlyMap<string, string> {
  const attributes = new Map<string, string>();
  // White space left at the end would start another round in which no attribute matches, and so
  // fail.
  const source = text.trimEnd();
  // Each match takes at least a name, "=" and two quotes, so the index always advances. The
  // expression is shared between calls, which is why the loop sets `lastIndex` itself.
  for (let index = 0; index < source.length; index = ATTRIBUTE.lastIndex) {
    ATTRIBUTE.lastIndex = index;
    const [, name, double, single = ""] = ATTRIBUTE.exec(source) ?? [];
    if (name === undefined || attributes.has(name)) throw creativeFailure("CODE_ATTRIBUTES");
    // `??` keeps an empty value in double quotes, as in `a=""`.
    attributes.set(name, decodeCreativeEntities(double ?? single));
  }
  return attributes;
}
