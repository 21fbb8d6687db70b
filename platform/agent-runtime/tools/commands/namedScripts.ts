import path from "node:path";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import { runByProgram } from "./inlinePrograms.ts";
import {
  ABOUT,
  BEFORE,
  CARRIERS,
  COMMAND_FILES,
  DESKTOP_OPENING,
  ENCODED,
  EVALUATING,
  FILE,
  findCode,
  FROM_INPUT,
  GIT_TEXT,
  INTERPRETER,
  INTERPRETER_INSIDE,
  LEADING,
  LOADED,
  MAX_DEPTH,
  NAMES_PROGRAM,
  ONLY_TEXT,
  OPENING,
  otherMakefiles,
  PYTHON,
  PYTHON_FILE,
  READING_COMMANDS,
  RECIPE_READERS,
  RUN_WHEN_OPENED,
  RUNNING_OBJECT,
  SAVING,
  SCHEDULING,
  SCRIPT,
  SETS_VARIABLE,
  SHELL,
  SYSTEM_FOLDER,
  TEXT_UNLESS,
  TOOLS,
  UNKNOWN,
  WINDOWS_SHELL,
} from "./knownPrograms.ts";
import { stagesOf, takeTexts, textAt, type GivenText, type Stage, type Word } from "./shellWords.ts";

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

/** The same, with names that have spaces or stand behind a sign, as in an option. */
export const filesNamedIn = (command: string): readonly string[] =>
  [
    ...wordsOfCommand(command),
    ...Array.from(command.matchAll(/"([^"\n]+)"|'([^'\n]+)'/g), ([, one, other = ""]) => one ?? other),
  ].flatMap((word) => [word, ...(/[=!]/.test(word) ? [word.replace(/^.*[=!]/, "")] : [])]);

const placeOf = (file: string, folder: string): string =>
  path.isAbsolute(file) || /^[a-z]:[\\/]/i.test(file) ? file : path.join(folder, file);

const isArgument = ({ text, isInput }: Word): boolean => !/^(?:[-+]|:::)/.test(text) && !isInput;

const programOf = ({ text }: Word): string => path.basename(text);

/** Behind "uv run" and its options. A file by itself is Python's, too. */
function startedByUv(words: readonly Word[]): readonly Word[] | undefined {
  const run = words.findIndex(({ text }) => text === "run");
  const start = words.findIndex(
    (word, at) =>
      at > run && [INTERPRETER, SCRIPT, FROM_INPUT].some((pattern) => pattern.test(programOf(word))),
  );
  const [first, ...others] = words.slice(start);
  if (run < 0 || start < 0 || !first) return undefined;
  return INTERPRETER.test(programOf(first))
    ? [first, ...others]
    : [{ ...first, text: "python" }, first, ...others];
}

/** The place in which a part of the command runs, and the shell that reads it. */
interface Place {
  readonly folder: string;
  readonly isPowerShell: boolean;
}

/** What a program gets besides its arguments. */
interface Supply extends Pick<Stage, "takesNext"> {
  readonly input: GivenText | undefined;
  readonly isPiped: boolean;
}

class Reading {
  readonly paths = new Set<string>();
  readonly started = new Set<string>();
  runsMore = false;
  isHanded = false;
  readonly #whole: string;
  readonly #recipes: readonly string[];
  readonly #texts: GivenText[] = [];
  /** The texts that the command itself puts into files. */
  readonly #written = new Map<string, GivenText>();
  /** Of PowerShell, as far as each has one value that stands in the command. */
  readonly #variables = new Map<string, string | undefined>();
  /** The texts that they hold. */
  readonly #variableTexts = new Map<string, GivenText>();
  /** In which Python looks for modules. */
  readonly #moduleFolders: string[] = [];
  readonly #setsVariable: boolean;
  readonly #read = new Set<GivenText>();
  /** The folders in which all that the command names counts. */
  readonly #handed = new Set<string>();
  #depth = 0;

  constructor(whole: string, recipes: readonly string[]) {
    this.#whole = whole;
    this.#recipes = recipes;
    this.#setsVariable = SETS_VARIABLE.test(whole);
  }

  readCommand(command: string, { folder, isPowerShell }: Place): void {
    if (this.#depth === MAX_DEPTH) {
      this.runsMore = true;
      return;
    }
    this.#depth += 1;
    let here = folder;
    let piped: GivenText | undefined;
    for (const stage of stagesOf(takeTexts(command, isPowerShell, this.#texts), isPowerShell)) {
      const textOf = (word: Word) => textAt(word, this.#texts) ?? this.#variableTexts.get(word.text);
      const words = stage.words
        .filter((word) => !textOf(word))
        .map((word) => (isPowerShell ? { ...word, text: this.#valueOf(word.text) } : word));
      const given = stage.words.map(textOf).find((text) => text !== undefined);
      if (isPowerShell && given) this.#keepText(words, given, command);
      const isPiped = /(?:(?<!\|)\|&?|>\()\s*$/.test(stage.joint);
      const input = given ?? (isPiped ? piped : undefined);
      const [program, ...others] = words.map(({ text }) => text);
      if (/^(?:cd|pushd|set-location|sl)$/i.test(program ?? "")) here = placeOf(others[0] ?? "", here);
      const files = SAVING.test(program ?? "") ? [...stage.targets, ...others] : stage.targets;
      if (input) for (const file of files) this.#written.set(placeOf(file, here), input);
      piped = program === undefined || (program === "cat" && others.length === 0) ? input : undefined;
      const place = { folder: here, isPowerShell };
      const supply = { input, isPiped, takesNext: stage.takesNext };
      const isCalled = !isPowerShell || /&\s*$/.test(stage.joint);
      if (isPowerShell && /&\s*\(\s*$/.test(stage.joint)) this.runsMore = true;
      if (isPowerShell && RUNNING_OBJECT.test(words.map(({ text }) => text).join(" "))) this.#hand(here);
      this.#readStage(isCalled ? words : this.#withoutExpression(words, place), supply, place);
    }
    this.#depth -= 1;
  }

  /** Each file that the command names may be what runs. */
  #hand(folder: string): void {
    this.isHanded = true;
    if (this.#handed.has(folder)) return;
    this.#handed.add(folder);
    for (const word of filesNamedIn(this.#whole)) this.paths.add(placeOf(word, folder));
  }

  /** Of a variable that is given this text and nothing else. */
  #keepText(words: readonly Word[], given: GivenText, command: string): void {
    const [, name] = /^(\$\w+) ?=$/.exec(words.map(({ text }) => text).join(" ")) ?? [];
    if (name === undefined || /variable/i.test(command)) return;
    const isOnly =
      command.match(new RegExp(`${escapePattern(name)}(?!\\w)\\s*(?:[-+*/%?]*=|in\\b)`, "gi"))?.length === 1;
    if (isOnly) this.#variableTexts.set(name, given);
  }

  #valueOf(text: string): string {
    const known = this.#variables.get(text) ?? text;
    return this.#setsVariable ? known : known.replace(SYSTEM_FOLDER, "C:");
  }

  /** What PowerShell runs of them: it only shows a text or a variable, unless that is called. */
  #withoutExpression(words: readonly Word[], place: Place): readonly Word[] {
    const [first, sign, ...rest] = words;
    if (!first) return [];
    if (BEFORE.test(first.text) && !first.text.startsWith("-"))
      return this.#withoutExpression(words.slice(1), place);
    if (sign && /^\$|\]\$/.test(first.text) && /^[-+*/%]?=$/.test(sign.text)) {
      const [, carrier] = /^\$env:(\w+)$/i.exec(first.text) ?? [];
      const value = rest.map(({ text }) => text).join(" ");
      if (carrier !== undefined) this.#readCarried(carrier, value, place);
      const isPlain = rest.length === 1 && rest[0]?.isQuoted && sign.text === "=" && !value.includes("$");
      const name = first.text.replace(/^.*\]/, "");
      this.#variables.set(name, isPlain && !this.#variables.has(name) ? value : undefined);
      return this.#withoutExpression(rest, place);
    }
    if (sign?.text === "in") this.#variables.set(first.text, undefined);
    return first.isQuoted || /^[$@[\d%?-]/.test(first.text) ? [] : words;
  }

  #readCarried(name: string, value: string, place: Place): void {
    const [, reader] = CARRIERS.find(([carrier]) => carrier.test(name)) ?? [];
    if (reader !== undefined) this.readCommand(reader + value, place);
    else if (name === "PYTHONPATH") this.#moduleFolders.push(...value.split(/[:;]/));
    // Only a shell that somebody types into reads it, and others use the name for something else.
    else if (name === "ENV") this.paths.add(placeOf(value, place.folder));
    // There, a file runs by its bare name.
    else if (name === "PATH" && /(?:^|:)(?:\.|\$PWD|:|$)/.test(value)) this.#hand(place.folder);
  }

  #readStage(words: readonly Word[], supply: Supply, place: Place): void {
    const { folder, isPowerShell } = place;
    const texts = words.map(({ text }) => text);
    for (const text of texts) {
      const [, name, value = ""] = /^(\w+)=(.*)$/s.exec(text) ?? [];
      if (name !== undefined) this.#readCarried(name, value, place);
    }
    for (const file of otherMakefiles(texts)) this.paths.add(placeOf(file, folder));
    for (const [reader, file] of RECIPE_READERS)
      if (texts.some((word) => reader.test(path.basename(word))))
        for (const recipe of this.#recipes) if (file.test(path.basename(recipe))) this.paths.add(recipe);

    const executing = texts.findIndex((text) => /^-(?:exec|ok)(?:dir)?$/.test(text));
    if (executing >= 0) this.#readStage(words.slice(executing + 1), supply, place);
    let own = executing < 0 ? words : words.slice(0, executing);
    const start = own.findIndex(
      ({ text, isInput }) => !isInput && ![LEADING, BEFORE, OPENING].some((each) => each.test(text)),
    );
    const program = own[start];
    if (own.slice(0, Math.max(start, 0)).some(({ text }) => OPENING.test(text))) {
      // The program's arguments stand in one word.
      const split = (word: Word) => word.text.split(/\s+/).map((text) => ({ ...word, text }));
      own = [...own.slice(0, start + 1), ...own.slice(start + 1).flatMap(split)];
      for (const { text } of own.slice(start)) if (RUN_WHEN_OPENED.test(text)) this.#start(text, place);
    }
    const isGitText = program?.text === "git" && GIT_TEXT.test(own[start + 1]?.text ?? "");
    const isText = (name: string) =>
      ONLY_TEXT.test(name) ||
      TEXT_UNLESS.some(([each, runs]) => each.test(name) && !own.some(({ text }) => runs.test(text)));
    if (program && (isGitText || isText(programOf(program)))) return;
    if (program) this.#readFilesOfCommands(own.slice(start), place);
    // Without a program, each line that it gets is a command.
    if (texts.includes("parallel") && !/^[^:]/.test(program?.text ?? "")) this.#hand(folder);

    // Elsewhere a full stop is the folder.
    const at = own.findIndex(
      (word, index) => INTERPRETER.test(programOf(word)) && (word.text !== "." || index === start),
    );
    // Their own options may stand before it.
    const isRun = at === start || /^(?:xargs|parallel)$/.test(own[0]?.text ?? "");
    const code = at < 0 ? undefined : this.#readInterpreter(own.slice(at), isRun, supply, place);
    if (at < 0 && program) {
      const { text, isFilled } = program;
      if (isFilled || (text === "$" && supply.takesNext)) this.#hand(folder);
      else if (UNKNOWN.test(text)) this.runsMore = true;
      else if (isPowerShell ? RUN_WHEN_OPENED.test(text) || /\/[^./]+$/.test(text) : text.includes("/"))
        this.#start(text, place);
    }
    if (program && SCHEDULING.test(programOf(program))) this.#hand(folder);
    if (program && READING_COMMANDS.test(programOf(program)))
      for (const { text } of own.slice(start + 1).filter(isArgument)) this.paths.add(placeOf(text, folder));
    for (const [index, { text }] of own.slice(start + 1).entries()) {
      const [, option = own[start + index]?.text ?? "", value = text] = /^([^=\s]+)=(\S+)$/.exec(text) ?? [];
      if (at < 0 && value.includes("/") && NAMES_PROGRAM.test(option)) this.#start(value, place);
    }
    const isInside = ({ text, isQuoted }: Word) =>
      ((isQuoted && /\s/.test(text)) || text.includes("=")) && INTERPRETER_INSIDE.test(text);
    if (own.some((word, index) => index !== at && word !== code && isInside(word))) this.#hand(folder);
  }

  #readFilesOfCommands([program, ...rest]: readonly Word[], place: Place): void {
    const name = program ? programOf(program) : "";
    const [, option, readsInput] = COMMAND_FILES.find(([each]) => each.test(name)) ?? [];
    for (const [index, { text, isInput }] of rest.entries()) {
      if (isInput ? readsInput : option?.test(rest[index - 1]?.text ?? ""))
        this.paths.add(placeOf(text, place.folder));
      if (DESKTOP_OPENING.test(name) && RUN_WHEN_OPENED.test(text)) this.#start(text, place);
    }
  }

  /** Gives the word that holds the program itself, if there is one. */
  #readInterpreter(
    [interpreter, ...rest]: readonly Word[],
    isRun: boolean,
    supply: Supply,
    place: Place,
  ): Word | undefined {
    const { folder } = place;
    const name = interpreter ? programOf(interpreter) : "";
    const ofUv = /^uv(?:\.exe)?$/i.test(name) ? startedByUv(rest) : undefined;
    if (ofUv) return this.#readInterpreter(ofUv, isRun, supply, place);
    const add = (file: string) => this.paths.add(placeOf(file, folder));
    for (const { text } of rest) {
      const [, loaded] = LOADED.exec(text) ?? [];
      if (loaded !== undefined || SCRIPT.test(text)) add(loaded ?? text);
    }
    if (WINDOWS_SHELL.test(name) && rest.some(({ text }) => ENCODED.test(text))) this.runsMore = true;

    const codeAt = findCode(name, rest);
    if (codeAt >= 0) {
      const code = rest[codeAt];
      for (const word of rest.slice(0, codeAt).filter(isArgument)) add(word.text);
      // What such a shell runs stands in a variable, or is handed over by another program.
      if (!code || /^(?:\$\{?\w+\}?|\{\})$/.test(code.text)) this.runsMore ||= isRun;
      else {
        const isWhole = !WINDOWS_SHELL.test(name) && !EVALUATING.test(name);
        const content = isWhole
          ? code.text
          : rest
              .slice(codeAt)
              .map(({ text }) => text)
              .join(" ");
        this.#readText({ content, isFilled: code.isFilled }, name, place);
        if (!isWhole && code.isFilled) this.#hand(folder);
      }
      return code;
    }

    const module = rest[rest.findIndex(({ text }) => text === "-m") + 1];
    if (PYTHON.test(name) && module && rest.some(({ text }) => text === "-m")) {
      const file = module.text.replaceAll(".", "/");
      for (const each of [`${file}.py`, `${file}/__main__.py`]) add(each);
      return undefined;
    }
    const fileAt = rest.findIndex(({ text }) => FILE.test(text));
    const inputAt = rest.findIndex(({ text }) => FROM_INPUT.test(text));
    const isTool = TOOLS.test(name);
    const given = inputAt < 0 ? rest.slice(fileAt + 1).filter(isArgument) : [];
    const isRunning = !isTool || (given[0]?.text === "run" && given.shift() !== undefined);
    const first = given[0] ?? rest.find(({ isInput }) => isInput);
    if (!first) {
      if (supply.input) this.#readText(supply.input, name, place);
      // Without a file it reads its input, wherever that comes from.
      else if (supply.isPiped || supply.takesNext || (isRun && !rest.some(({ text }) => ABOUT.test(text))))
        this.#hand(folder);
    } else if (first.isFilled || (first.text === "$" && supply.takesNext)) this.#hand(folder);
    else if (UNKNOWN.test(first.text)) this.runsMore ||= isRun;
    else if (INTERPRETER.test(programOf(first)))
      return this.#readInterpreter(rest.slice(rest.indexOf(first)), isRun, supply, place);
    else if (isRunning || SCRIPT.test(first.text)) {
      if (isRun) this.#start(first.text, place, name);
      else add(first.text);
    }
    return undefined;
  }

  #start(file: string, place: Place, interpreter = ""): void {
    const found = placeOf(file, place.folder);
    this.paths.add(found);
    const text = this.#written.get(found);
    if (!text) this.started.add(found);
    else if (!this.#read.has(text)) {
      this.#read.add(text);
      const [, named = interpreter || (PYTHON_FILE.test(file) ? "python" : "sh")] =
        /^#!.*?(\w+)(?:\s+-.*)?$/m.exec(text.content.split("\n", 1)[0] ?? "") ?? [];
      this.#readText(text, interpreter || named, place);
    }
  }

  #readText({ content, isFilled }: GivenText, interpreter: string, place: Place): void {
    if (SHELL.test(interpreter)) {
      this.readCommand(content, { ...place, isPowerShell: WINDOWS_SHELL.test(interpreter) });
      return;
    }
    if (isFilled) this.#hand(place.folder);
    const { files, commands, runsMore } = runByProgram(content, interpreter, this.#moduleFolders);
    for (const file of files) this.paths.add(placeOf(file, place.folder));
    for (const command of commands) this.readCommand(command, { ...place, isPowerShell: false });
    if (runsMore) this.#hand(place.folder);
  }
}

/**
 * What a command may run of the folder's files, as far as can be read. Of the `recipes`, which agents have changed, all
 * count that its programs may read: packages and Makefiles call each other. Where a program comes from other programs, or an
 * interpreter stands in what another one is given, it may run each file that the command names.
 */
export function namedScripts(
  command: string,
  recipes: readonly string[] = [],
  folder = ".",
  isPowerShell = process.platform === "win32",
): NamedScripts {
  const reading = new Reading(command, recipes);
  reading.readCommand(command, { folder, isPowerShell });
  const { paths, started, runsMore, isHanded } = reading;
  return { paths: [...paths], runsMore, isHanded, started: [...started] };
}
