import path from "node:path";

/** Programs that run the file that they are given. */
const INTERPRETER =
  /^(?:(?:ba|da|fi|k|z)?sh|source|\.|eval|su|tclsh|python[\d.]*|py|uv|node|deno|bun|tsx|ts-node|ruby|perl|php|lua|rscript|osascript|pwsh|powershell|cmd|awk)(?:\.exe)?$/i;
const SCRIPT = /\.(?:[cm]?[jt]sx?|py|rb|pl|php|lua|r|(?:ba|z)?sh|ps1|bat|cmd|awk|scpt)$/i;
const WORD = /(?:"[^"]*"|'[^']*'|[^\s"'<>])+/g;

/** After these comes the program. */
const LEADING =
  /^(?:\w+=.*|sudo|doas|env|nohup|setsid|stdbuf|time|timeout|watch|exec|command|nice|busybox|parallel|xargs)$/;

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

/** What may stand before an interpreter that really runs. */
const BEFORE = /^(?:-.*|\d+|[{}!]+|do|then|else|if|elif|while|until)$/;
const SHELL = /^(?:\w*sh|source|\.|eval|su)(?:\.exe)?$/i;
/** The program itself follows, or a module's name. In a shell, "-e" means something else. */
const INLINE = /^(?:-\w*[cem]|-p|--(?:eval|print|command)|-command)$/i;
const SHELL_INLINE = /^-(?:\w*c|command)$/i;
/** The program comes from whatever is piped in. */
const FROM_INPUT = /^(?:-s?|\/dev\/stdin)$/;
const SUBSTITUTION = /\$\(|`/;
/** A name that only the shell, or another program, knows. */
const UNKNOWN = /\$(?!\()|\{\}/;

/** Shells read `\\sh` as they read `sh`. */
const programOf = (word: string): string =>
  /^\\?\w+(?:\\\w+)?$/.test(word) ? word.replaceAll("\\", "") : path.basename(word);

export interface NamedScripts {
  /** Their paths from the working folder. A wildcard stands for all that it fits. */
  readonly paths: readonly string[];
  /** Something else may run, whose name can't be told from the command. */
  readonly runsMore: boolean;
  /** Other programs hand a program over, so that all files count. */
  readonly isHanded: boolean;
  /** Those that run by their own names. One that isn't there yet is made by the command itself. */
  readonly started: readonly string[];
}

/** Each word that may name a file. */
export const wordsOfCommand = (command: string): readonly string[] =>
  command.match(/[^\s"'`$();&|<>]+/g) ?? [];

/**
 * What a command may run of the folder's files, as far as can be read. Of the `recipes`, which agents have changed, all
 * count that its programs may read: packages and Makefiles call each other. Where other programs hand a program over, it
 * may come from each file that the `whole` command names.
 */
export function namedScripts(
  command: string,
  recipes: readonly string[] = [],
  folder = ".",
  whole = command,
): NamedScripts {
  const found = new Set<string>();
  const begun = new Set<string>();
  let [runsMore, isHanded] = [false, false];
  let here = folder;
  const placeOf = (word: string) => (path.isAbsolute(word) ? word : path.join(here, word));
  const add = (word: string) => found.add(placeOf(word));
  for (const { 0: stage, index } of command.matchAll(/(?:"[^"]*"|'[^']*'|[^\n;&|()`"'])+/g)) {
    const words = (stage.replace(/(?<=\s)\d(?=[<>])/g, "").match(WORD) ?? []).map((word) =>
      word.replace(/["']/g, ""),
    );
    const [program = "", target = ""] = words;
    if (program === "cd") here = path.isAbsolute(target) ? target : path.join(here, target);
    const leads = (end: number) =>
      words.slice(0, end).every((word) => LEADING.test(word) || BEFORE.test(word));
    const at = words.findIndex(
      // Elsewhere a full stop is the folder.
      (word, place) => INTERPRETER.test(programOf(word)) && (word !== "." || leads(place)),
    );
    const interpreter = programOf(words[at] ?? "");
    const isShell = SHELL.test(interpreter);
    const rest = at < 0 ? [] : words.slice(at + 1);
    const given = rest.filter((word) => !word.startsWith("-"));
    for (const inner of given) {
      if (!/\s/.test(inner)) continue;
      const named = namedScripts(inner, recipes, here, whole);
      named.paths.forEach((each) => found.add(each));
      named.started.forEach((each) => begun.add(each));
      isHanded ||= named.isHanded;
      runsMore ||= named.runsMore && isShell;
    }
    const run = given.filter((word, place) => place === 0 || SCRIPT.test(word));
    const started = words.filter((word) => !LEADING.test(word) && !BEFORE.test(word)).slice(0, 1);
    const inline = isShell ? SHELL_INLINE : INLINE;
    const isInline = rest.some((word) => inline.test(word)) || interpreter === "awk";
    const programs = at < 0 ? started.filter((each) => /[\\/]/.test(each)) : run;

    const isRun = at >= 0 && (leads(at) || /^-(?:exec|ok)/.test(words[at - 1] ?? ""));
    const [first = ""] = at < 0 ? started : given;
    const hasInput =
      /(?<!\|)\|&?\s*$/.test(command.slice(0, index)) || /^[`(]/.test(command.slice(index + stage.length));
    const readsInput = !isInline && (given.length === 0 || rest.some((word) => FROM_INPUT.test(word)));
    if ((isRun && hasInput && readsInput) || first === "$" || (isRun && SUBSTITUTION.test(first))) {
      isHanded = true;
      wordsOfCommand(whole).forEach(add);
    } else if ((isRun || at < 0) && !isInline && UNKNOWN.test(first)) runsMore = true;
    // What such a shell runs stands in a variable, or is handed over by another program.
    else if (isRun && isShell && isInline && (given.length === 0 || /^(?:\$\{?\w+\}?|\{\})$/.test(first)))
      runsMore = true;
    else if (isRun && !isInline && first !== "") begun.add(placeOf(first));
    else if (at < 0) programs.forEach((each) => begun.add(placeOf(each)));

    for (const word of [...programs, ...otherMakefiles(words)]) add(word);
    for (const [reader, file] of RECIPE_READERS)
      if (words.some((word) => reader.test(path.basename(word))))
        for (const recipe of recipes) if (file.test(path.basename(recipe))) found.add(recipe);
  }
  return { paths: [...found], runsMore, isHanded, started: [...begun] };
}
