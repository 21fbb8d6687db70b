import path from "node:path";
import type { Word } from "./shellWords.ts";

/** How a command's programs are told apart: those that run what they are given, and those to which it is only text. */

const LANGUAGES =
  "pythonw?[\\d.]*|py|node|deno|bun|tsx|ts-node|ruby|perl|php|lua|tclsh|rscript|osascript|[gmn]?awk|[wc]script|mshta";
const SHELLS = "(?:ba|da|fi|k|z|a|c|tc|mk)?sh|pwsh|powershell|cmd";
/** Programs that run the file that they are given. */
export const INTERPRETER = new RegExp(
  `^(?:${LANGUAGES}|${SHELLS}|expect|source|\\.|eval|su|uv|go|iex|invoke-expression)(?:\\.exe)?$`,
  "i",
);
export const SHELL = new RegExp(`^(?:${SHELLS}|source|\\.|eval|su|iex|invoke-expression)(?:\\.exe)?$`, "i");
export const WINDOWS_SHELL = /^(?:pwsh|powershell|cmd|iex|invoke-expression)(?:\.exe)?$/i;
/** They run what they are given as it stands. */
export const EVALUATING = /^(?:eval|iex|invoke-expression)$/i;
/** In what another program is given, which may run it. */
export const INTERPRETER_INSIDE = new RegExp(
  `(?:^|[\\s=:!;&|('"/])(?:${LANGUAGES}|${SHELLS}|iex)(?:\\.exe)?(?=$|[\\s;&|)'"])|(?:^|=)(?:exec=|!)|hooksPath=`,
  "i",
);
export const SCRIPT =
  /\.(?:[cm]?[jt]sx?|py|rb|pl|php|lua|r|(?:ba|z)?sh|ps[dm]?1|bat|cmd|awk|scpt|vbs|wsf|hta)$/i;
/** They have commands of their own, too. */
export const TOOLS = /^(?:uv|deno|bun|go)$/i;
/** They run the commands in a file that they are given. */
export const READING_COMMANDS =
  /^(?:emacs|ninja|gdb|lldb|cmake|gnuplot|octave|julia|java|groovy|swift)(?:\.exe)?$/i;

/** After these comes the program. */
export const LEADING =
  /^(?:\w+=.*|sudo|doas|env|export|nohup|setsid|stdbuf|time|timeout|watch|exec|command|nice|busybox|parallel|xargs)$/s;
/** After these, Windows opens a file. */
export const OPENING =
  /^(?:start-process|saps|start|start-job|sajb|invoke-item|ii|invoke-command|icm|import-module|ipmo|add-type)$/i;
/** What may stand before an interpreter that really runs. */
export const BEFORE = /^(?:-.*|\d+|[{}]|!+|do|then|else|if|elif|while|until|try|finally|return)$/s;
/** Other files open in the program for their type, and addresses in a browser. */
export const RUN_WHEN_OPENED =
  /^(?!\w{2,}:).*\.(?:exe|com|bat|cmd|vb[es]|js|wsf|hta|lnk|msi|pyw?|jar|ps[dm]?1|scr|reg|cs|dll|command|desktop)$/i;

/** To these, all that they are given is text or the name of a file. */
export const ONLY_TEXT =
  /^(?:echo|printf|cat|head|tail|wc|uniq|cut|tr|[ef]?grep|ls|cp|mv|rm|mkdir|touch|test|\[|diff|stat|du|which|type|basename|dirname|ag|curl|jq|(?:get|set|add|write|out|test|copy|move|remove|new|export|import|measure|select|sort|group|format|convertto|convertfrom|join|split|resolve|rename|clear)-(?!alias|scheduled|service)\w+)$/i;
export const GIT_TEXT = /^(?:add|commit|tag|log|show|status)$/;
/** To these, too, unless one of their words is like that. */
export const TEXT_UNLESS: readonly (readonly [program: RegExp, runs: RegExp])[] = [
  // It runs a part of its script, or what has come of it.
  [/^g?sed$/, /^(?:-f|--file)|(?:^|[\s;{}\d$/])e\s+\S|\/[gimp\d]*e[gimp\d]*\s*(?:[;}\n]|$)/i],
  [/^rg$/, /^--(?:pre|hostname-bin)\b/],
];
/** What PowerShell runs without naming a program. */
export const RUNNING_OBJECT =
  /\[scriptblock\]|InvokeScript|ShellExecute|Process\]::Start|WScript\.Shell|Assembly\]::(?:Unsafe)?Load(?:File|From)?(?!\w)|Win32_Process\b.*\bCreate\b|process call create/i;
/** They run later, or by another name, what they are given now. */
export const SCHEDULING =
  /^(?:(?:at|batch|crontab|schtasks)(?:\.exe)?|(?:new|set|register)-(?:alias|scheduled\w+|service)|[sn]al)$/i;
/** Behind such a word or option stands a program. */
export const NAMES_PROGRAM = /(?:^run|^-[Ie]|prog(?:ram)?|command|rsh|shell|exec|editor|pager|pre|wrapper)$/i;
/** Where Windows keeps programs, unless the command says otherwise. */
export const SYSTEM_FOLDER = /^\$\{?env:(?:ProgramFiles(?:\(x86\))?|SystemRoot|windir)\}?/i;
export const SETS_VARIABLE = /env:[\w()]+\}?\s*=/i;
/** They run the commands in the file behind this option, and some also those in their input. */
export const COMMAND_FILES: readonly (readonly [program: RegExp, option: RegExp, readsInput: boolean])[] = [
  [/^(?:psql|mysql|sqlite3|ex|ed)$/, /^(?:-f|-S|--file|-init)$/, true],
  [/^(?:g?sed|n?vim?)$/, /^(?:-f|-S|--file)$/, false],
];
/** They open a file in the program for its type. */
export const DESKTOP_OPENING = /^(?:open|xdg-open|explorer(?:\.exe)?)$/i;
/** They put what they get into a file. */
export const SAVING = /^(?:tee|tee-object|set-content|sc|add-content|ac|out-file)$/i;

/** Variables by which programs are told what to run, and what reads their value. */
export const CARRIERS: readonly (readonly [name: RegExp, reader: string])[] = [
  [/^BASH_ENV$/i, "sh "],
  [/^PYTHONSTARTUP$/i, "python "],
  [/^NODE_OPTIONS$/i, "node -v "],
  [/^(?:PERL5OPT|RUBYOPT)$/i, "perl -v "],
  [/(?:EDITOR|PAGER|COMMAND|ASKPASS|VISUAL|BROWSER|SHELL|_SSH|_PRELOAD)$/i, ""],
];

/** Programs that read in a file of a usual name what to run. */
const MAKE = /^(?:[bgn]|mingw32-)?make(?:\.exe)?$/i;
const MAKEFILE = /^(?:gnu)?makefile$|\.mk$/i;
export const RECIPE_READERS: readonly (readonly [program: RegExp, file: RegExp])[] = [
  [/^(?:c?npm|npx|pnpm|pnpx|yarn|bunx?|--run)(?:\.cmd|\.exe)?$/i, /^package\.json$/i],
  [MAKE, MAKEFILE],
];

/** A Makefile of another name is a script like any other. */
export function otherMakefiles(words: readonly string[]): string[] {
  if (!words.some((word) => MAKE.test(path.basename(word)))) return [];
  const named = words.map((word, index) =>
    word === "-f" ? words[index + 1] : /^(?:-f|--(?:make)?file=)(.+)/.exec(word)?.[1],
  );
  return named.flatMap((file) => (file && !MAKEFILE.test(path.basename(file)) ? [file] : []));
}

export const PYTHON = /^py/i;
export const PYTHON_FILE = /\.pyw?$/i;

/** The program itself follows. In a shell, "-e" means something else. */
const INLINE = /^(?:-\w*[ce]|-p|--(?:eval|print))$/i;
const SHELL_INLINE = /^(?:-\w*c|-command|\/[ck])$/i;
export const ENCODED = /^-e(?:c|nc\w*)?$/i;
export const FILE = /^-(?:f|file|filepath)$/i;
/** The program comes from whatever is piped in, and what follows is for it. */
export const FROM_INPUT = /^(?:-s?|\/dev\/stdin)$/;
/** It only tells of itself. */
export const ABOUT = /^-(?:v|-?version|h|-?help)$/i;
/** What is loaded before the program. */
export const LOADED = /^--?(?:r|require|import|(?:experimental-)?loader|rcfile|init-file|f|file)=(.+)/i;
/** A name that only the shell, or another program, knows. */
export const UNKNOWN = /\$(?!\()|\{\}/;
export const MAX_DEPTH = 8;

/** Where the program itself stands among an interpreter's arguments. */
export function findCode(name: string, words: readonly Word[]): number {
  const first = words.findIndex(({ text, isInput }) => !text.startsWith("-") && !isInput);
  if (EVALUATING.test(name)) return first;
  if (/awk/i.test(name)) {
    const hasFile = words.some(({ text }) => text.startsWith("-f"));
    return hasFile ? -1 : words.findIndex(({ text }, at) => at >= first && /[{(]/.test(text));
  }
  const inline = SHELL.test(name) ? SHELL_INLINE : name === "php" ? /^-r$/ : INLINE;
  const option = words.findIndex(({ text }) => inline.test(text));
  if (option < 0 || words[option + 1]?.text === "-") return -1;
  const script = words.findIndex(({ text }) => SCRIPT.test(text));
  const isLoaded = words[script - 1]?.text.startsWith("-") ?? false;
  // Behind a script, it is the script's own.
  return script < 0 || script > option || isLoaded ? option + 1 : -1;
}
