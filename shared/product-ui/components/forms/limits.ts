import type { Translate } from "@corvane/localization";

/** What a field says about a value that would be refused: always with the limits. */

export interface NumberLimits {
  readonly min: number;
  readonly max?: number;
  /** By default only whole numbers are right. */
  readonly allowsFractions?: boolean;
}

export function numberError(
  text: string,
  { min, max = Infinity, allowsFractions = false }: NumberLimits,
  t: Translate,
): string | undefined {
  const isNumber = (allowsFractions ? /^[-\d.e]+$/ : /^-?\d{1,15}$/).test(text.trim());
  const value = Number(text);
  if (isNumber && value >= min && value <= max) return undefined;
  if (max === Infinity) return t("common.limits.minimum", { min });
  return t(allowsFractions ? "common.limits.number" : "common.limits.wholeNumber", { min, max });
}

export function lengthError(text: string, max: number, t: Translate): string | undefined {
  return text.length > max ? t("common.limits.length", { max, length: text.length }) : undefined;
}

/** What a field shows that holds more than can be saved. */
export const excessError = (text: string, max: number, t: Translate): string | undefined =>
  text.length > max ? t("common.limits.excess", { count: text.length - max }) : undefined;

/** Of a field that takes one entry a line. */
export function linesError(
  lines: readonly string[],
  { lines: maxLines, length }: { readonly lines: number; readonly length: number },
  t: Translate,
): string | undefined {
  if (lines.length > maxLines) return t("common.limits.lines", { max: maxLines, count: lines.length });
  const tooLong = lines.findIndex((line) => line.length > length);
  return tooLong < 0 ? undefined : t("common.limits.lineLength", { line: tooLong + 1, max: length });
}
