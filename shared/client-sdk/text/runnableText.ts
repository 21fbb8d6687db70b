import { logRedaction, redactKnownForms } from "./redaction.ts";

/** A single call, whose quoted texts no shell will run. */
const REQUEST =
  /^(?:curl|wget)(?:\.exe)?\s(?:[^"'`\\#\r\n$@;&|<>()]|\$\w|@(?!["'])|"(?:[^"`\\\r\n$]|\$\w)*"|'[^'\r\n]*')*$/;
const QUOTING_WORD = /(?:"[^"]*"|'[^']*'|[^\s"'])+/g;
/** A quoted text may itself be a script, or the quote a part of a comment. */
const WORD = /(?:\$(?!\{)|[^\s;&|<>()`$])+/g;

/** After these words the next one is a secret, and never a program. */
const OPTION = /^["']?(?:--?[\w-]+|(?:set-)?cookie:)$/i;

/** Only whole lines: a shorter one could be the name of a program. */
const KEY_LINES = /(-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----\r?\n)(?:[A-Za-z\d+/=]{60,76}\r?\n)+/g;

const { mask } = logRedaction;

function redactWords(line: string, words: RegExp): string {
  let [before, program] = ["", ""];
  return line.replace(words, (word) => {
    program = /^curl(?:\.exe)?$/i.test(word) ? "curl " : program;
    const context = OPTION.test(before) ? `${program}${before} ` : "";
    before = word;
    const redacted = redactKnownForms(context + word, mask);
    return redacted.startsWith(context) && redacted.length > context.length
      ? redacted.slice(context.length)
      : redactKnownForms(word, mask);
  });
}

const LINES = /(?:[^\n]*\n){1,100}|[^\n]+/g;
/** A line, or as much of a long one as is read at once. */
const STRETCH = /[^\r\n]{1,2000}[^\s;,]*/g;

/**
 * Hides secrets in what a shell may run, a command or a script. No mask covers more than one word, so that none hides
 * a program or what a text has a shell insert.
 */
export function redactRunnable(text: string): string {
  const words = REQUEST.test(text) ? QUOTING_WORD : WORD;
  const redactParts = (whole: string, parts: RegExp, redact: (part: string) => string) =>
    whole.replace(parts, (part) => (redactKnownForms(part, mask) === part ? part : redact(part)));
  return redactParts(
    text.replace(KEY_LINES, (_, first: string) => `${first}${mask}\n`),
    LINES,
    (lines) => redactParts(lines, STRETCH, (line) => redactWords(line, words)),
  );
}
