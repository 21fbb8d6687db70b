import { hasControlCharacter, parseJson } from "../validation/values.ts";

/** `SKILL.md`: its front matter, and the rules for a skill's name. */

export const MAX_SKILL_NAME_LENGTH = 120;
export const MAX_SKILL_DESCRIPTION_LENGTH = 2000;

export function isValidSkillName(text: string): boolean {
  const name = text.trim();
  return name !== "" && name.length <= MAX_SKILL_NAME_LENGTH && !hasControlCharacter(name);
}

/** The name that a bundle's text gives; empty when nothing of it is usable. */
export const toSkillName = (text: string): string =>
  text
    .trim()
    .replace(/[^A-Za-z0-9._\u4e00-\u9fff-]+/g, "-")
    .replace(/^-+|(?<!-)-+$/g, "")
    .slice(0, MAX_SKILL_NAME_LENGTH);

/** The lines between the two markers, and the text after them. */
function splitManifest(text: string): { lines: string[]; body: string } | undefined {
  const lines = text.split(/\r?\n/);
  if (lines[0]?.trim() !== "---") return undefined;
  const end = lines.findIndex((line, index) => index > 0 && line.trim() === "---");
  if (end < 0) return undefined;
  return { lines: lines.slice(1, end), body: lines.slice(end + 1).join("\n") };
}

const isQuoted = (value: string, quote: string) =>
  value.length > 1 && value.startsWith(quote) && value.endsWith(quote);

function unquote(value: string): string {
  if (isQuoted(value, "'")) return value.slice(1, -1).replaceAll("''", "'").trim();
  if (!isQuoted(value, '"')) return value.replace(/\s#.*/, "").trim();
  const parsed = parseJson(value);
  return (typeof parsed === "string" ? parsed : value.slice(1, -1)).trim();
}

/** Not a YAML parser: published manifests are often invalid YAML, with a colon in an unquoted description. */
function yamlScalar(lines: readonly string[], key: string): string {
  const index = lines.findIndex((line) => line.toLowerCase().startsWith(`${key}:`));
  if (index < 0) return "";
  const [first = "", ...rest] = lines.slice(index);
  const value = first.slice(key.length + 1).trim();
  const blockStyle = /^([>|])[+\-\d]{0,2}(?:\s+#.*)?$/.exec(value)?.[1];
  if (!blockStyle) return unquote(value || (rest.find((line) => line.trim())?.trim() ?? ""));
  const end = rest.findIndex((line) => /^\S/.test(line));
  const block = rest.slice(0, end < 0 ? undefined : end).map((line) => line.trim());
  return block.join(blockStyle === "|" ? "\n" : " ").trim();
}

/** Each is empty when the front matter doesn't give it. */
export function readSkillManifest(text: string): { name: string; description: string } {
  const lines = splitManifest(text)?.lines ?? [];
  return {
    name: yamlScalar(lines, "name"),
    description: yamlScalar(lines, "description").slice(0, MAX_SKILL_DESCRIPTION_LENGTH),
  };
}

/** For display: all that the front matter says, by its keys, and the Markdown after it. */
export function splitSkillFrontMatter(text: string): { rows: (readonly [string, string])[]; body: string } {
  const manifest = splitManifest(text);
  if (!manifest) return { rows: [], body: text };
  const entries: [key: string, first: string, ...rest: string[]][] = [];
  for (const line of manifest.lines) {
    const [, key, value = ""] = /^([\w-]+)\s*:(?:\s+(.*))?$/.exec(line) ?? [];
    if (key !== undefined) entries.push([key, value.trim()]);
    else if (entries.length > 0) entries.at(-1)?.push(line);
    else if (line.trim()) entries.push(["", line]);
  }
  const rows = entries.map(([key, first, ...rest]) => {
    const indent = Math.min(...rest.filter((line) => line.trim()).map((line) => line.search(/\S/)));
    const isQuotedWhole = isQuoted(first, "'") || isQuoted(first, '"');
    const start = /^[>|][+\-\d]{0,2}$/.test(first) ? "" : isQuotedWhole ? unquote(first) : first;
    return [key, [start, ...rest.map((line) => line.slice(indent))].join("\n").trim()] as const;
  });
  return { rows: rows.filter(([, value]) => value !== ""), body: manifest.body.trimStart() };
}

/** The manifest with this name and description, where its own say something else. */
export function withSkillTexts(
  text: string,
  wanted: { readonly name?: string | undefined; readonly description?: string | undefined },
): string {
  const manifest = splitManifest(text);
  if (!manifest) return text;
  const known = readSkillManifest(text);
  const { lines } = manifest;
  for (const key of ["name", "description"] as const) {
    const value = wanted[key];
    // A bundle's name is cleaned when it is imported, and still means the same.
    const isSame =
      key === "name" ? toSkillName(known.name) === toSkillName(value ?? "") : known[key] === value;
    if (value === undefined || isSame) continue;
    const start = lines.findIndex((line) => line.toLowerCase().startsWith(`${key}:`));
    const next = lines.findIndex((line, index) => index > start && /^\S/.test(line));
    const entry = `${key}: ${JSON.stringify(value)}`;
    if (start < 0) lines.push(entry);
    else lines.splice(start, (next < 0 ? lines.length : next) - start, entry);
  }
  return ["---", ...lines, "---", manifest.body].join("\n");
}

export const newSkillManifest = (name: string, description: string): string =>
  `---\nname: ${JSON.stringify(name)}\ndescription: ${JSON.stringify(description)}\n---\n\n# ${name}\n\n${description}\n`;
