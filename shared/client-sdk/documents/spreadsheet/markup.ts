/*
 * Small helpers for reading the parts of a workbook: scanners for its elements, and readers for
 * text, attributes and numbers. The two number readers give undefined, not NaN, for what they
 * can't use.
 */
import { attributesOf, decodeXmlEntities, XmlScanner, type XmlElement } from "../xml.ts";

/** How the parts of a workbook are scanned: any letter case, and a namespace prefix only where it is allowed. */
export const prefixed = (names: string) => new XmlScanner(names, { ignoreCase: true });
export const unprefixed = (names: string) => new XmlScanner(names, { ignoreCase: true, prefixed: false });

export const decodeText = (text = ""): string => decodeXmlEntities(text, "\uFFFD");

export const attribute = (element: XmlElement | undefined, name: string): string | undefined =>
  attributesOf(element).get(name);

export function finiteNumber(text: string | undefined): number | undefined {
  // Number("") is 0, so blank text is made NaN here and counts as missing.
  const value = text?.trim() ? Number(text) : Number.NaN;
  return Number.isFinite(value) ? value : undefined;
}

export function indexNumber(text: string | undefined): number | undefined {
  // Accepts "0" and "12", but neither "-1" nor "1.5".
  const value = finiteNumber(text);
  return value !== undefined && Number.isInteger(value) && value >= 0 ? value : undefined;
}

export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));
