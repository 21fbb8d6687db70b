/** Excel stores its newer functions under longer names, and knows them by no other. */
const NEWER =
  /"[^"]*"|(?<![\w.])(?:CONCAT|IFNA|IFS|ISOWEEKNUM|MAXIFS|MINIFS|SWITCH|TEXTJOIN|XLOOKUP|XMATCH|XOR|DAYS|(?:MODE|PERCENTILE|QUARTILE|RANK|STDEV|VAR)\.[A-Z]+)\(/gi;

export const storedFormula = (formula: string): string =>
  formula.replace(NEWER, (found) => (found.startsWith('"') ? found : `_xlfn.${found.toUpperCase()}`));

export const shownFormula = (formula: string): string => formula.replace(/\b_xlfn\.(?:_xlws\.)?/g, "");
