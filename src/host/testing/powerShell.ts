import { createRequire } from "node:module";
import { Language, Parser, type Node } from "web-tree-sitter";

let language: Promise<Language> | undefined;

async function loadLanguage(): Promise<Language> {
  await Parser.init();
  return Language.load(
    createRequire(import.meta.url).resolve("tree-sitter-powershell/tree-sitter-powershell.wasm"),
  );
}

function* errorsIn(node: Node): Iterable<string> {
  if (node.isError || node.isMissing) yield `${node.startPosition.row + 1}: ${node.text || node.type}`;
  else if (node.hasError) for (const child of node.children) if (child) yield* errorsIn(child);
}

/**
 * The places, by line, where a script isn't PowerShell, for machines that can't run it. The grammar takes
 * typographic quotes for letters, and refuses types with their assembly (`[Name,Assembly]`).
 */
export async function powerShellErrors(script: string): Promise<string[]> {
  language ??= loadLanguage();
  const powerShell = await language;
  const parser = new Parser();
  parser.setLanguage(powerShell);
  const tree = parser.parse(script);
  const errors = tree ? [...errorsIn(tree.rootNode)] : ["no tree"];
  tree?.delete();
  parser.delete();
  return errors;
}
