/** How texts link to the platform's files. */

const ADDRESS = /attachment:\/\/([\da-f-]{36})/gi;
const FILE_LINK = new RegExp(String.raw`\[((?:\\.|[^\\\]]){1,300})\]\(${ADDRESS.source}\)`, "gi");

export const fileLink = (id: string, name: string): string =>
  `[${name.replace(/[[\]]/g, "\\$&")}](attachment://${id})`;

/** With the names that the text gives them. */
export const linkedFiles = (text: string): { readonly id: string; readonly name: string }[] =>
  Array.from(text.matchAll(FILE_LINK), ([, name = "", id = ""]) => ({
    id: id.toLowerCase(),
    name: name.replace(/\\([[\]])/g, "$1"),
  }));

/** Including files that the text names only by their address. */
export const linkedFileIds = (text: string): string[] => [
  ...new Set(Array.from(text.matchAll(ADDRESS), ([, id = ""]) => id.toLowerCase())),
];
