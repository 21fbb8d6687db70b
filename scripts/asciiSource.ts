import { parseAst } from "rolldown/parseAst";
import type { Plugin } from "rolldown";

const escaped = (text: string) =>
  // A backslash before such a character only names it, and would now name the escape's own.
  text.replace(/(\\*)([^\0-\x7f])/g, (_, slashes: string, character: string) => {
    const kept = slashes.length % 2 === 0 ? slashes : slashes.slice(1);
    return `${kept}\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`;
  });

interface Range {
  readonly start: number;
  readonly end: number;
}

/** The texts of `String.raw` templates, in order. */
function rawTexts(code: string): readonly Range[] {
  const found: Range[] = [];
  const visit = (value: unknown): void => {
    if (typeof value !== "object" || value === null) return;
    if ("type" in value && value.type === "TaggedTemplateExpression") {
      const { tag, quasi } = value as unknown as { tag: Range; quasi: { quasis: readonly Range[] } };
      if (code.slice(tag.start, tag.end) === "String.raw") found.push(...quasi.quasis);
    }
    for (const child of Object.values(value)) visit(child);
  };
  visit(parseAst(code));
  return found.toSorted((one, other) => one.start - other.start);
}

/** The same program in ASCII only. One other character makes the engine keep a whole file at two bytes each. */
export function asciiSource(code: string): string {
  if (!/[^\0-\x7f]/.test(code)) return code;
  let result = "";
  let position = 0;
  for (const { start, end } of code.includes("String.raw") ? rawTexts(code) : []) {
    result += escaped(code.slice(position, start));
    // Escapes mean nothing there, but values do.
    result += code
      .slice(start, end)
      .replace(/\\*[^\0-\x7f]+/g, (text) => `\${${escaped(JSON.stringify(text))}}`);
    position = end;
  }
  return result + escaped(code.slice(position));
}

export const asciiChunks = {
  name: "ascii-chunks",
  // After the minifier, which would write the characters themselves again.
  generateBundle(_options, bundle) {
    for (const file of Object.values(bundle)) {
      if (file.type !== "chunk") continue;
      const code = asciiSource(file.code);
      // The messages of some languages would only grow.
      if (code.length < 1.5 * file.code.length) file.code = code;
    }
  },
} satisfies Plugin;
