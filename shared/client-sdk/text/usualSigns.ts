// Signs that mean the same, as they stand in a set of a regular expression.
export const QUOTES = `"“”„‟«»「」『』`;
export const APOSTROPHES = "'‘’‚‛´";
export const DASHES = String.raw`\-‐-―−`;
export const BLANKS = String.raw` \u00A0\u1680\u2000-\u200A\u202F\u205F\u3000\uFEFF`;
export const anyOf = (signs: string) => new RegExp(`[${signs}]`, "g");
const ANY_QUOTE = anyOf(QUOTES);
const ANY_APOSTROPHE = anyOf(`${APOSTROPHES}\``);
const ANY_DASH = anyOf(DASHES);

/** Models write these for all kinds of blanks, quotation marks and dashes. */
export const usualSigns = (text: string): string =>
  text
    .replace(ANY_QUOTE, '"')
    .replace(ANY_APOSTROPHE, "'")
    .replace(ANY_DASH, "-")
    .replace(/[\s\u200B\uFEFF]+/g, " ");
