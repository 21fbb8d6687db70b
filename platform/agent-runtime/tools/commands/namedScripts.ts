import path from "node:path";

/** Programs that run the file that they are given. */
const INTERPRETER =
  /^(?:(?:ba|da|fi|k|z)?sh|source|\.|python[\d.]*|py|uv|node|deno|bun|tsx|ts-node|ruby|perl|php|lua|rscript|osascript|pwsh|powershell|cmd|awk)(?:\.exe)?$/i;
const SCRIPT = /\.(?:[cm]?[jt]sx?|py|rb|pl|php|lua|r|(?:ba|z)?sh|ps1|bat|cmd|awk|scpt)$/i;
const WORD = /(?:"[^"]*"|'[^']*'|[^\s"'<>])+/g;

/** After these comes the program. */
const LEADING = /^(?:\w+=.*|sudo|env|nohup|time|exec|command|nice|xargs)$/;

/** The paths, from the working folder, of what a command may run of the folder's files, as far as can be read. */
export function namedScripts(command: string, folder = "."): string[] {
  const found = new Set<string>();
  let here = folder;
  for (const stage of command.match(/(?:"[^"]*"|'[^']*'|[^\n;&|()`"'])+/g) ?? []) {
    const words = (stage.match(WORD) ?? []).map((word) => word.replace(/["']/g, ""));
    const [program = "", target = ""] = words;
    if (program === "cd") here = path.isAbsolute(target) ? target : path.join(here, target);
    const at = words.findIndex((word) => INTERPRETER.test(path.basename(word)));
    const given = at < 0 ? [] : words.slice(at + 1).filter((word) => !word.startsWith("-"));
    for (const inner of given)
      if (/\s/.test(inner)) namedScripts(inner, here).forEach((each) => found.add(each));
    const run = given.filter((word, index) => index === 0 || SCRIPT.test(word));
    const started = words.filter((word) => !LEADING.test(word)).slice(0, 1);
    for (const word of at < 0 ? started.filter((each) => /[\\/]/.test(each)) : run)
      found.add(path.isAbsolute(word) ? word : path.join(here, word));
  }
  return [...found];
}
