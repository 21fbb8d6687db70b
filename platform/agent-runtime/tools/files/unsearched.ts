/** They hold texts, but not as a text file does. */
export const DOCUMENT = /\.(?:pdf|doc[xm]?|xls[xmb]?|ppt[xm]?|od[pst]|wps|et|dps|msg)$/i;

const MAX_NAMED = 10;

/** Names what could not be searched: whoever looks for something must not take it for absent. */
export function unsearchedNote(
  files: ReadonlySet<string>,
  what = "Not searched, but perhaps readable one by one",
): string[] {
  if (files.size === 0) return [];
  const names = [...files].slice(0, MAX_NAMED).join(", ");
  const more = files.size > MAX_NAMED ? ` and ${files.size - MAX_NAMED} more` : "";
  return [`(${what}: ${names}${more})`];
}
