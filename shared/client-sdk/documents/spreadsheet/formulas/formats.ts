export const isDateFormat = (format = ""): boolean =>
  /[yd]/i.test(format.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, ""));

export const isTimeFormat = (format = ""): boolean =>
  !isDateFormat(format) && /h/i.test(format.replace(/"[^"]*"|\\./g, ""));

/** An amount's result is an amount, and no format may hide its decimals. */
export function withDecimals(format: string | undefined, value: number): string | undefined {
  const shown = format?.includes("%") ? value * 100 : value;
  if (Number.isInteger(Number(shown.toPrecision(12)))) return format;
  return format?.replace(/(#,##0|^0)(%?|"[^"]*")$/, "$1.00$2");
}
