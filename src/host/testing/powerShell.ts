import { chmod, writeFile } from "node:fs/promises";
import { createRequire } from "node:module";
import path from "node:path";
import { nodeScript } from "@corvane/node/nodeScript.ts";
import { onTestFinished, vi } from "vitest";
import { Language, Parser, type Node } from "web-tree-sitter";
import { temporaryFolder } from "./temporaryFolder.ts";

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

/**
 * For the rest of the test, PowerShell is a Node program that knows the `script` it was given. Returns its
 * folder.
 */
export async function standInPowerShell(program: string): Promise<string> {
  const folder = await temporaryFolder();
  const standIn = path.join(folder, "powershell.exe");
  const source = nodeScript(`
    const script = Buffer.from(process.argv.at(-1), "base64").toString("utf16le");
    ${program}`);
  await writeFile(standIn, source);
  await chmod(standIn, 0o755);
  vi.stubEnv("PATH", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  return folder;
}
