import { logRedaction, redactKnownForms, redactSecrets, transcriptRedaction } from "./redaction.ts";

/** A single call, whose quoted texts no shell will run. */
const REQUEST =
  /^(?:curl|wget)(?:\.exe)?\s(?:[^"'`\\#\r\n$@;&|<>()]|\$\w|@(?!["'])|"(?:[^"`\\\r\n$]|\$\w)*"|'[^'\r\n]*')*$/;
const QUOTING_WORD = /(?:"[^"]*"|'[^']*'|[^\s"'])+/g;
/** A quoted text may itself be a script, or the quote a part of a comment. */
const WORD = /(?:\$(?!\{)|[^\s;&|<>()`$])+/g;

/** After these words the next one is a secret, and never a program. */
const OPTION = /^["']?(?:--?[\w-]+|(?:set-)?cookie:)$/i;
/** The same in settings and other languages; `PASSWORD= x` runs x. */
const SETTING = /^["']?(?:[\w.-]+["']?(?::| =)|bearer|basic)$/i;
/** By itself: with a name in it, or as long as a token. */
const MAY_HOLD_SECRET = /[=:：]|[\w-]{12}/;
const NAME = /([\w-]+)["']?(?:=|: | = )/;

/** Variables, also numbered ones, that a text runs, with what they hold. */
const RUN_VARIABLE = new RegExp(
  [
    String.raw`(?:^|[;&|({!\x60]|(?<![\w/-])(?:-\w*c|eval|exec|source|\.|sudo|env|command|xargs|time|then|do|else|\w*sh|python[\d.]*|node|perl|ruby|php)\s)[\s"'\\]*\$[{!]*([\w@*]+)`,
    String.raw`\balias[\s.]+([\w-]+)`,
    String.raw`\b(?:eval|exec\w*|system|popen|spawn\w*|run|call|check_\w+)\([^\w\r\n]{0,8}(\w+)`,
  ].join("|"),
  "gim",
);

/** Only whole lines: a shorter one could be the name of a program. */
const KEY_LINES = /(-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----\r?\n)(?:[A-Za-z\d+/=]{60,76}\r?\n)+/g;

/** For steps, which somebody has to read before they run. */
export const stepRedaction = { ...transcriptRedaction, mask: logRedaction.mask };
const { mask } = stepRedaction;
const hide = (text: string) => redactSecrets(text, stepRedaction);

function redactWords(line: string, words: RegExp, isRun: (name: string) => boolean): string {
  let [earlier, before, program] = ["", "", ""];
  return line.replace(words, (word) => {
    program = /^curl(?:\.exe)?$/i.test(word) ? "curl " : program;
    const setting = before === "=" ? `${earlier} =` : before;
    const context = OPTION.test(before) ? `${program}${before} ` : SETTING.test(setting) ? `${setting} ` : "";
    [earlier, before] = [before, word];
    if (!context && !MAY_HOLD_SECRET.test(word)) return word;
    const [, name = "1"] = NAME.exec(context + word) ?? [];
    if (isRun(name)) return redactKnownForms(word, stepRedaction);
    const redacted = hide(context + word);
    return redacted.startsWith(context) && redacted.length > context.length
      ? redacted.slice(context.length)
      : hide(word);
  });
}

const LINES = /(?:[^\n]*\n){1,100}|[^\n]+/g;
/** As much of a line as is read at once. */
const STRETCH = /[^\r\n]{1,2000}[^\s;,]*/g;

/**
 * Hides secrets in what a shell may run, a command or a script. No mask covers more than one word, so that none hides
 * a program or what a text has a shell insert.
 */
export function redactRunnable(text: string): string {
  const words = REQUEST.test(text) ? QUOTING_WORD : WORD;
  let run: ReadonlySet<string> | undefined;
  const isRun = (name: string) => {
    run ??= new Set(
      Array.from(text.matchAll(RUN_VARIABLE), (found) =>
        (found.slice(1).find(Boolean) ?? "").replace(/^[\d@*]+$/, "1"),
      ),
    );
    return run.has(name);
  };
  return text
    .replace(KEY_LINES, (_, first: string) => `${first}${mask}\n`)
    .replace(LINES, (part) => {
      const hidden = hide(part);
      if (hidden === part) return part;
      const [lines, others] = [part.split("\n"), hidden.split("\n")];
      const isSame = (line: string, index: number) =>
        lines.length === others.length && line === others[index];
      return lines
        .map((line, index) =>
          isSame(line, index) ? line : line.replace(STRETCH, (stretch) => redactWords(stretch, words, isRun)),
        )
        .join("\n");
    });
}
