import path from "node:path";

/** Programs that run the file that they are given. */
const INTERPRETER =
  /^(?:(?:ba|da|fi|k|z)?sh|source|\.|python[\d.]*|py|uv|node|deno|bun|tsx|ts-node|ruby|perl|php|lua|rscript|osascript|pwsh|powershell|cmd|awk)(?:\.exe)?$/i;
const SCRIPT = /\.(?:[cm]?[jt]sx?|py|rb|pl|php|lua|r|(?:ba|z)?sh|ps1|bat|cmd|awk|scpt)$/i;
const WORD = /(?:"[^"]*"|'[^']*'|[^\s"'<>])+/g;

/** After these comes the program. */
const LEADING = /^(?:\w+=.*|sudo|env|nohup|time|exec|command|nice|xargs)$/;

/** Programs that read in a file of a usual name what to run. */
const MAKE = /^(?:[bgn]|mingw32-)?make(?:\.exe)?$/i;
const MAKEFILE = /^(?:gnu)?makefile$|\.mk$/i;
const RECIPE_READERS: readonly (readonly [program: RegExp, file: RegExp])[] = [
  [/^(?:c?npm|npx|pnpm|pnpx|yarn|bunx?|--run)(?:\.cmd|\.exe)?$/i, /^package\.json$/i],
  [MAKE, MAKEFILE],
];

/** A Makefile of another name is a script like any other. */
function otherMakefiles(words: readonly string[]): string[] {
  if (!words.some((word) => MAKE.test(path.basename(word)))) return [];
  const named = words.map((word, index) =>
    word === "-f" ? words[index + 1] : /^(?:-f|--(?:make)?file=)(.+)/.exec(word)?.[1],
  );
  return named.flatMap((file) => (file && !MAKEFILE.test(path.basename(file)) ? [file] : []));
}

/**
 * The paths, from the working folder, of what a command may run of the folder's files, as far as can be read. Of the
 * `recipes`, which agents have changed, all count that its programs may read: packages and Makefiles call each other.
 */
export function namedScripts(command: string, recipes: readonly string[] = [], folder = "."): string[] {
  const found = new Set<string>();
  let here = folder;
  for (const stage of command.match(/(?:"[^"]*"|'[^']*'|[^\n;&|()`"'])+/g) ?? []) {
    const words = (stage.match(WORD) ?? []).map((word) => word.replace(/["']/g, ""));
    const [program = "", target = ""] = words;
    if (program === "cd") here = path.isAbsolute(target) ? target : path.join(here, target);
    const at = words.findIndex((word) => INTERPRETER.test(path.basename(word)));
    const given = at < 0 ? [] : words.slice(at + 1).filter((word) => !word.startsWith("-"));
    for (const inner of given)
      if (/\s/.test(inner)) namedScripts(inner, recipes, here).forEach((each) => found.add(each));
    const run = given.filter((word, index) => index === 0 || SCRIPT.test(word));
    const started = words.filter((word) => !LEADING.test(word)).slice(0, 1);
    const programs = at < 0 ? started.filter((each) => /[\\/]/.test(each)) : run;
    for (const word of [...programs, ...otherMakefiles(words)])
      found.add(path.isAbsolute(word) ? word : path.join(here, word));
    for (const [reader, file] of RECIPE_READERS)
      if (words.some((word) => reader.test(path.basename(word))))
        for (const recipe of recipes) if (file.test(path.basename(recipe))) found.add(recipe);
  }
  return [...found];
}
