const MAX_LENGTH = 155;

/** What file systems refuse, and what could make a name look like another. */
// oxlint-disable-next-line no-control-regex
const FORBIDDEN = /[\u0000-\u001f\u007f/\\:*?"<>|\u202a-\u202e\u2066-\u2069]/g;
const DEVICE = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

const cut = (name: string, length: number) => name.slice(0, length).replace(/[\ud800-\udbff]$/, "");

/** The name under which a page is saved. */
export function documentFilename(title: string, page: URL): string {
  const cleaned = title
    .replace(FORBIDDEN, "_")
    .trim()
    .replace(/(?<![. ])[. ]+$/, "");
  const name = cut(cleaned, MAX_LENGTH) || page.hostname.slice(0, MAX_LENGTH);
  return `${DEVICE.test(name) ? `_${cut(name, MAX_LENGTH - 1)}` : name}.docx`;
}
