/**
 * Writes each sign as a decimal reference, an ampersand as &#38;, in one pass, so nothing is
 * escaped twice.
 */
export const escapeHtml = (text: string): string =>
  text.replaceAll(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);
