import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";

/** What a program runs that isn't written for a shell. A file that it only opens doesn't count. */
export interface RunByProgram {
  readonly files: readonly string[];
  readonly commands: readonly string[];
  /** Whether it runs something that stands in none of its texts. */
  readonly runsMore: boolean;
}

/** Calls that start other programs, in the languages of the usual interpreters. */
const COMMAND =
  /\b(?:system2?|popen[234]?|Popen|getoutput|getstatusoutput|startfile|check_(?:call|output)|create_subprocess_\w+|execSync|execFile(?:Sync)?|spawn(?:Sync)?|fork|shell_exec|passthru|proc_open|os\.(?:execute|(?:exec|spawn)\w+))(?=\s*[("'$])|\bqx\b|%x(?=[({[])/g;
/** Elsewhere these names mean something else. */
const COMMANDS_OF_MODULES: readonly (readonly [module: RegExp, call: RegExp])[] = [
  [/\bchild_process\b/, /\bexec(?=\s*\()/g],
  [/\bsubprocess\b/, /\b(?:run|call)(?=\s*\()/g],
];

/** Calls that run a text or a file in the same language. */
const PYTHON_SOURCE =
  /(?<![\w.])(?:builtins\.)?(?:exec|eval|execfile|compile|__import__)(?=\s*\()|\b(?:run_path|run_module|import_module|spec_from_file_location)(?=\s*\()/g;
const SOURCE =
  /(?<![\w.$>])(?:(?:globalThis|window)\.)?(?:eval|import|load|loadstring|loadfile|dofile|source|require(?:_relative|_once)?|include(?:_once)?)(?=\s*\()|(?<![\w.$>])eval(?=\s+[^\s{=])|(?<![\w.$>])(?:do|load|require(?:_relative|_once)?|include(?:_once)?)(?=\s+["'])|\b(?:run\w*In\w*Context|vm\.Script|new\s+(?:Function|Worker)|(?:instance|class)_eval)(?=\s*\()/g;

const TEXT =
  /"""[\s\S]*?"""|'''[\s\S]*?'''|"(?:\\[\s\S]|[^"\\\n])*"|'(?:\\[\s\S]|[^'\\\n])*'|`(?:\\[\s\S]|[^`\\])*`/y;
const PYTHON_FOLDERS = /\bsys\.path\.(?:insert|append|extend)(?=\s*\()/g;
const PYTHON_IMPORT = /(?:^|[;:])[ \t]*(?:import|from)[ \t]+([\w.]+(?:[ \t]*,[ \t]*[\w.]+)*)/gm;
/** What it takes of a module may be one, too. */
const PYTHON_FROM = /(?:^|[;:])[ \t]*from[ \t]+([\w.]+)[ \t]+import[ \t]+(\([^)]*\)|[^\n;#]*)/gm;
const MODULE_IMPORT = /\b(?:from|import)\s*["']([^"'\n]+)["']/g;
/** In awk, and within the text in Perl. */
const PIPED =
  /["']([^"'\n|]+)["']\s*\|(?!\|)|(?<!\|)\|\s*["']([^"'\n|]+)["']|["']\s*\|([^"'\n|]+)["']|["']([^"'\n|]+)\|\s*["']/g;
/** In Perl, Ruby and PHP they hold a command, and in JavaScript a text. */
const IN_BACKTICKS = /`([^`]+)`/g;
/** Names that hold no text of the program's own. */
const KNOWN =
  /^(?:True|False|None|true|false|null|undefined|shell|fs|os|sys|io|path|pathlib|codecs|process|console|encoding|[rbfu]{1,2}|my|as|in|for|if|else|not|and|or)$/;
const ITSELF = /^(?:sys\.executable|process\.execPath|process\.argv\[0\])/;
/** What only comes when it runs. */
const GIVEN =
  /^(?:sys\.(?:stdin|argv)|process\.(?:argv|stdin|env)|os\.environ|(?:raw_)?input\s*\(|[\w.]*readFileSync\(\s*0)/;
/** From a call to a name's value, and on to the value of a name in that. */
const MAX_STEPS = 4;
const MAX_EXPRESSION = 8_000;
const MAX_CALLS = 100;

/** A text or name of the arguments; undefined stands for what only the program knows. */
type Part = string | undefined;

const contentOf = (text: string): string =>
  text.replace(/^("""|'''|["'`])([\s\S]*)\1$/, "$2").replace(/[$#]?\{[^{}]*\}/g, "$x");

class Program {
  readonly #text: string;
  readonly #values = new Map<string, readonly Part[]>();

  constructor(text: string) {
    this.#text = text;
  }

  /** What each of these calls is given. */
  argumentsOf(call: RegExp): (readonly Part[])[] {
    const found = this.#text.matchAll(call).take(MAX_CALLS + 1);
    const all = Array.from(found, ({ 0: name, index }) => this.#expression(index + name.length, MAX_STEPS));
    return all.length > MAX_CALLS ? [[undefined]] : all;
  }

  /** Its texts, also those that its names stand for. */
  #expression(start: number, steps: number): Part[] {
    const expression = this.#text.slice(start, start + MAX_EXPRESSION).trimStart();
    const parts: Part[] = [];
    let depth = 0;
    for (let at = 0; at < expression.length;) {
      TEXT.lastIndex = at;
      const [text] = TEXT.exec(expression) ?? [];
      const rest = expression.slice(at, at + 200);
      const [name] = /^[$@]?[A-Za-z_][\w.]*/.exec(rest) ?? [];
      at += (text ?? name ?? " ").length;
      if (text !== undefined) parts.push(contentOf(text));
      else if (name !== undefined) parts.push(...this.#named(name, rest, steps));
      else {
        const sign = rest[0] ?? "";
        if ("([{".includes(sign)) depth += 1;
        if (")]}".includes(sign)) depth -= 1;
        const isCall = expression.startsWith("(");
        if (depth < 0 || (depth === 0 && (isCall ? sign === ")" : /[;\n]/.test(sign)))) return parts;
      }
    }
    return expression.length < MAX_EXPRESSION ? parts : [undefined];
  }

  #named(name: string, rest: string, steps: number): readonly Part[] {
    if (ITSELF.test(rest)) return ["python"];
    if (GIVEN.test(rest)) return [undefined];
    const [first = ""] = name.split(".");
    // Calls and the names of arguments say nothing, but on whose text one is called does.
    const isValue = name.includes(".") || !/^\s*(?:[("'`]|=(?!=))/.test(rest.slice(name.length));
    return isValue && !KNOWN.test(first) ? this.#valueOf(first, steps - 1) : [];
  }

  /** Known of a name that is given one value. */
  #valueOf(name: string, steps: number): readonly Part[] {
    const known = this.#values.get(name);
    if (known) return known;
    // It may stand for itself.
    this.#values.set(name, [undefined]);
    const given = new RegExp(`(?<![\\w.$@])${escapePattern(name)}\\s*=(?![=>])`, "g");
    const [only, other] = this.#text.matchAll(given).take(2);
    if (!only || other || steps <= 0) return [undefined];
    const value = this.#expression(only.index + only[0].length, steps);
    this.#values.set(name, value);
    return value;
  }
}

/** Arguments that are given one by one stay apart. */
const commandOf = (parts: readonly Part[]): string =>
  parts.length === 1
    ? (parts[0] ?? "$x")
    : parts.map((part = "$x") => (/\s/.test(part) ? `'${part.replaceAll("'", "")}'` : part)).join(" ");

/** `folders` are those in which Python looks for modules besides its own and the working one. */
export function runByProgram(
  program: string,
  language: string,
  folders: readonly string[] = [],
): RunByProgram {
  const isPython = /^py/i.test(language);
  const ofModules = COMMANDS_OF_MODULES.filter(([module]) => module.test(program)).map(([, call]) => call);
  const given = new Program(program);
  const commands = [COMMAND, ...ofModules]
    .flatMap((call) => given.argumentsOf(call))
    .filter((parts) => parts.length > 0)
    .map(commandOf);
  const sources = given.argumentsOf(isPython ? PYTHON_SOURCE : SOURCE).flat();
  if (isPython) {
    const names = Array.from(program.matchAll(PYTHON_IMPORT), ([, found = ""]) =>
      found.split(/\s*,\s*/),
    ).flat();
    for (const [, module = "", parts = ""] of program.matchAll(PYTHON_FROM))
      names.push(...(parts.match(/\w+/g) ?? []).map((part) => `${module}.${part}`));
    const added = given.argumentsOf(PYTHON_FOLDERS).flat();
    const places = ["", ...[...folders, ...added].flatMap((folder) => (folder ? `${folder}/` : []))];
    const modules = places.flatMap((place) =>
      names.map((name) => place + name.replace(/^\.+/, "").replaceAll(".", "/")),
    );
    sources.push(...modules.flatMap((name) => [`${name}.py`, `${name}/__init__.py`]));
  } else {
    const others = /^(?:perl|ruby|php)/i.test(language) ? [PIPED, IN_BACKTICKS] : [PIPED];
    for (const [, ...found] of others.flatMap((each) => [...program.matchAll(each)]))
      commands.push(found.find((text) => text !== undefined) ?? "");
    sources.push(...Array.from(program.matchAll(MODULE_IMPORT), ([, name = ""]) => name));
    // A name may leave its ending out.
    const short = sources.filter((name) => name?.includes("/") && !/\.\w+$/.test(name));
    sources.push(...short.flatMap((name) => [".js", ".mjs", ".ts", ".rb"].map((ending) => name + ending)));
  }
  return {
    commands,
    // That is data in any language.
    files: sources.flatMap((source) => (source === undefined || source.endsWith(".json") ? [] : source)),
    runsMore: sources.includes(undefined),
  };
}
