import { hasControlCharacter } from "../validation/values.ts";
import { isBearerCredential, isSecretText, isSecretValue } from "./secretValue.ts";

/**
 * Takes credentials out of texts before they are logged, stored or shown: what follows a secret's
 * name (`access_token=…`, `"clientSecret": "…"`), what follows `Bearer` or `Basic`, and the
 * product's own tokens. A text may come in pieces, cut anywhere.
 */

/** Every refresh, client and personal token that the control plane issues begins like this. */
export const REFRESH_TOKEN_PREFIX = "cvn_rft_";
export const CLIENT_TOKEN_PREFIX = "cvn_clt_";
export const PERSONAL_TOKEN_PREFIX = "cvn_pat_";
export const TASK_TOKEN_PREFIX = "cvn_tsk_";
export const SANDBOX_TOKEN_PREFIX = "cvn_sbx_";
export const WEBHOOK_TOKEN_PREFIX = "cvn_whk_";

/**
 * What stands in a secret's place. Masked texts are quoted, joined and put into JSON everywhere, so each of these
 * counts as masked wherever it is met.
 */
export const secretMasks = [
  "[已脱敏]",
  "[REDACTED]",
  "[…]",
  "••••",
  "••••••••",
  "[已隐藏]",
  "[已隐藏凭据]",
  // As conversations show the first one.
  "[hidden]",
  "[非表示]",
  "[숨김]",
  // As full-width text is read.
  "[...]",
] as const;
export type SecretMask = (typeof secretMasks)[number];

export interface RedactionStyle {
  readonly mask: SecretMask;
  /** Of what needs no name to be a secret, such as a token. */
  readonly tokenMask?: SecretMask;
  /**
   * For logs, from which nobody copies code: hides whatever follows a secret's name, and writes `name=mask`
   * and the mask alone for a `Bearer` credential, instead of keeping what stood there.
   */
  readonly terse: boolean;
  /** Hides whatever follows a secret's name, though code may have it there. */
  readonly isStrict?: boolean;
  /** Where a value without quotes ends, and where a credential after its scheme does. */
  readonly valueEnd: RegExp;
  readonly credentialEnd: RegExp;
  /** A shorter value after a secret's name is taken for a word, as in "token: none". */
  readonly minimumLength?: number;
  /** Names that go with their values. */
  readonly hiddenNames?: RegExp;
}

/** Full-width punctuation, which Chinese and Japanese texts put right after a value. */
const PUNCTUATION = "，。；：！？、）】》」』”’";
/**
 * A quote or bracket ends a value where the text around it visibly goes on: before a blank, before a
 * letter that no password has, or in JSON, HTML and linked pictures. Alone it may well be a part of the secret.
 */
const CLOSING = [
  `\\\\{0,7}(?:$|["'\`)}>][\\\\,.:;)\\]}>"'\`]{0,9}(?:$|[\\s\u0080-\uffff]))`,
  `\\\\{0,7}["'](?:>|[,}\\]]{1,4}\\\\{0,7}["'])`,
  "\\)\\]\\(",
].join("|");

/** For logs, which need the names only. */
export const logRedaction: RedactionStyle = {
  mask: "[REDACTED]",
  terse: true,
  valueEnd: new RegExp(`[\\s,;${PUNCTUATION}]|${CLOSING}`, "g"),
  credentialEnd: new RegExp(`[\\s"'\`${PUNCTUATION}]`, "g"),
};

/** For what people read again, such as conversations: all but the secret stays as it was. */
export const transcriptRedaction: RedactionStyle = {
  mask: "[已脱敏]",
  terse: false,
  valueEnd: new RegExp(`[\\s&${PUNCTUATION}]|${CLOSING}`, "g"),
  credentialEnd: /[^\w.~+/=-]/g,
};

/** For what is shown or shared and masked for that only: a separator of any kind ends a value. */
export const shownRedaction: RedactionStyle = {
  ...transcriptRedaction,
  valueEnd: new RegExp(`[\\s,;&${PUNCTUATION}]|${CLOSING}`, "g"),
};

/** For what is remembered or summed up, in which nobody looks for code. */
export const memoryRedaction: RedactionStyle = { ...transcriptRedaction, isStrict: true };

/** They count at the end of longer names too. A longer one stands before the one that it begins with. */
const names = [
  "password",
  "passwd",
  "passphrase",
  "token",
  "secret[-_ ]?key",
  "secret",
  "credential",
  "authorization",
  "api[-_ ]?key",
  "access[-_ ]?key",
  "private[-_ ]?key",
  "signing[-_ ]?key",
  "[-_]pass",
  "[-_]pwd",
];
/** No code has them, so what follows is a value. */
const proseNames = ["密码", "口令", "密钥", "パスワード", "暗証番号", "비밀번호", "암호"];
const SECRET_NAME = new RegExp(`(?:${names.join("|")}|credentials|cookies?|${proseNames.join("|")})$`, "i");

/** Whether what stands under this name is a secret. */
export const isSecretName = (name: string): boolean => SECRET_NAME.test(name);

/** The same of a JSON object's member, where a placeholder may stand in the secret's place. */
export const isSecretMember = (name: string, value: unknown): boolean =>
  isSecretName(name) && (typeof value !== "string" || isSecretText(name, value));

const schemes = ["bearer", "basic"];
const prefixes = [
  REFRESH_TOKEN_PREFIX,
  CLIENT_TOKEN_PREFIX,
  PERSONAL_TOKEN_PREFIX,
  TASK_TOKEN_PREFIX,
  SANDBOX_TOKEN_PREFIX,
  WEBHOOK_TOKEN_PREFIX,
];
/** What hangs on one of these came later than the part that was masked. */
const growingMasks: readonly string[] = [transcriptRedaction.mask, logRedaction.mask];
const masks = growingMasks.map((mask) => `\\${mask}`);

const MASK = `(?:${secretMasks
  .toSorted((one, other) => other.length - one.length)
  .map((mask) => mask.replace(/[[.]/g, "\\$&"))
  .join("|")})`;
const ANY_MASK = new RegExp(`${MASK}(\\w?)`, "g");
const NEXT_MASK = new RegExp(MASK, "y");

/** What may stand between a name and its separator: the quote or emphasis that closes it, and blanks. */
const AFTER_NAME = "(?:\\\\{0,7}[\"'`]|\\*\\*)?\\s{0,64}";

/** `pwd` is also a command, so only `pwd=x` and `"pwd": "x"` name a secret. */
const PWD = `(?<!\\w)pwd(?==|\\\\{0,7}["']\\s{0,8}:\\s{0,8}\\\\{0,7}["'])`;

const OPENER = new RegExp(
  [
    `(?<name>${[...names, ...proseNames, PWD].join("|")})(?<lead>${AFTER_NAME}[:=：])`,
    `(?<!\\w)(?<scheme>${schemes.join("|")})(?<blank>\\s)`,
    `(?:${prefixes.join("|")})[\\w-]{20}`,
    `(?:${masks.join("|")})(?=[\\w-])`,
  ].join("|"),
  "gi",
);

/** Matches a word that the end of the text has cut, or what may follow the whole of it. */
function cutShort(word: string, after: string): string {
  const [first = "", ...others] = word.match(/\\.|\[.*?\]\??|./g) ?? [];
  return first + others.reduceRight((rest, letter) => `(?:$|${letter}${rest})`, after);
}

/** The end of a text that may become an opener with what comes next; never longer than this. */
const MAX_CUT_LENGTH = 300;
const CUT_OPENER = new RegExp(
  [
    ...[...names, ...proseNames].map((name) => cutShort(name, "\\\\{0,7}(?:[\"'`]|\\*\\*?)?\\s{0,64}$")),
    `(?<!\\w)${cutShort("pwd", "\\\\{0,7}[\"']?\\s{0,8}:?\\s{0,8}\\\\{0,7}$")}`,
    ...schemes.map((scheme) => cutShort(scheme, "$")),
    ...prefixes.map((prefix) => cutShort(prefix, "[\\w-]{0,19}$")),
    ...masks.map((mask) => cutShort(mask, "$")),
  ].join("|"),
  "gi",
);

/** What of it is no text that others begin with, too: `cvn` may be shown, though a token may follow. */
const CUT_TOKEN_TEXT = /(?<=^cvn)_.*$/i;

const TOKEN_END = /[^\w-]/g;
const QUOTE = /\\{0,7}["'`]/y;
/** After a bare name a quote may also be the end of a text that the name stands in. */
const OPENING_QUOTE = /\\{0,7}["'`](?!$|\s|[),;\]}]{1,4}(?:$|[\s"'`]))/y;
const QUOTE_CHARACTER = /["'`]/g;
const SCHEME = /(?:bearer|basic)(?=\s)/iy;
const EMPHASIS = /\*\*(?=\s)/y;
/** `token == other`, `token => …` */
const OPERATOR = /(?:==?|>)\s/y;
/** After a quoted name: no text, so no secret. */
const JSON_OTHER = /[{[]|(?:null|true|false)\b/y;
const JSON_END = /[\s,;&}\]]/g;

/** `if not api_key:` begins a block. */
const CONDITION = /(?:^|\n)[ \t]*(?:el)?(?:if|while) (?:[\w.]+ (?:and|or|in|is|==) )*(?:not )?[\w.]*$/;

const CONTEXT_LENGTH = 64;

/** Enough to determine whether a value follows, and of what kind. */
const MAX_START_LENGTH = 20;

/** What is longer than this without an end is a secret. */
const MAX_WORD_LENGTH = 400;
const LINE_END = /[ \t]*(?:[\r\n]|$)/y;
/** Logs know these only as `redactKnownForms` finds them. */
const PROSE_OR_PWD = /^pwd$|[^ -~]/i;

/** Whether this is a user name and a password, as `Basic` sends them, and not the next word. */
function isUserAndPassword(text: string): boolean {
  try {
    const whole = text.replace(/\.+$/, "");
    // One character more than whole bytes: the rest is still to come.
    const sent = atob(whole.length % 4 === 1 ? whole.slice(0, -1) : whole);
    return sent.includes(":") && !hasControlCharacter(sent);
  } catch {
    return false;
  }
}

/** Takes a text piece by piece, gives out what is safe, and ends with the piece that is none. */
function* redaction(style: RedactionStyle): Generator<string, string, string | undefined> {
  const { mask, tokenMask = mask, terse } = style;
  let text = "";
  let at = 0;
  let output = "";
  /** How much of the text that waits at `at` was given out already, as it stays whatever follows. */
  let shown = 0;
  let ended = false;

  function give(next: string): void {
    output += next.slice(shown);
    shown = Math.max(shown - next.length, 0);
  }

  function* more(): Generator<string, void, string | undefined> {
    const piece = yield output;
    output = "";
    // What stands before a name helps to tell what the name means.
    const from = Math.max(at - CONTEXT_LENGTH, 0);
    text = text.slice(from) + (piece ?? "");
    at -= from;
    ended = piece === undefined;
  }

  /** Nothing that is looked for there goes on behind a blank. */
  function* ahead(length: number) {
    while (!ended && text.length - at < length && !/\s/.test(text.slice(at))) yield* more();
  }

  function take(pattern: RegExp): string | undefined {
    pattern.lastIndex = at;
    const found = pattern.exec(text)?.[0];
    if (found !== undefined) at += found.length;
    return found;
  }

  function isAt(pattern: RegExp): boolean {
    pattern.lastIndex = at;
    return pattern.exec(text)?.index === at;
  }

  /** Needs the start of the value to be there. */
  function isShort(end: RegExp): boolean {
    if (style.minimumLength === undefined) return false;
    end.lastIndex = at;
    return (end.exec(text)?.index ?? text.length) - at < style.minimumLength;
  }

  function* blanks() {
    let passed = "";
    for (;;) {
      passed += take(/\s*/y) ?? "";
      if (at < text.length || ended) return passed;
      yield* more();
    }
  }

  function* drop(end: RegExp) {
    for (;;) {
      end.lastIndex = at;
      const found = end.exec(text);
      at = found?.index ?? text.length;
      // What ends the piece may turn out to be no end.
      if (ended || (found && end.lastIndex < text.length)) return;
      yield* more();
    }
  }

  /** Drops a quoted value and returns the quote that closes it; a line's end closes it too. */
  function* dropQuoted(quote: string) {
    const marks = /[\\"'`\r\n]/g;
    let slashes = 0;
    for (;;) {
      marks.lastIndex = at;
      const mark = marks.exec(text);
      const next = mark?.index ?? text.length;
      if (next > at) slashes = 0;
      at = next;
      if (!mark) {
        if (ended) return "";
        yield* more();
        continue;
      }
      if (mark[0] === "\r" || mark[0] === "\n") return "";
      at += 1;
      if (mark[0] === "\\") slashes += 1;
      // Inside a quoted text that is itself quoted, every quote has so many more backslashes.
      else if (quote.endsWith(mark[0]) && slashes % (2 * quote.length) === quote.length - 1) return quote;
      else slashes = 0;
    }
  }

  /** What stands before the end, once no more can come; undefined when it is longer than any word. */
  function* peek(end: RegExp) {
    for (;;) {
      // A long text is not searched to its end for every name in it.
      const ahead = text.slice(at, at + 2 * MAX_WORD_LENGTH);
      end.lastIndex = 0;
      const found = end.exec(ahead);
      const length = found?.index ?? ahead.length;
      if (length > MAX_WORD_LENGTH) return undefined;
      // What else ends the piece may turn out to be no end.
      if (ended || (found && (end.lastIndex < ahead.length || /^\s/.test(found[0]))))
        return ahead.slice(0, length);
      yield* more();
    }
  }

  /** Whether a credential follows its scheme, and not just the next word. */
  function* isCredential(scheme: string) {
    if (at === text.length || isAt(style.credentialEnd)) return false;
    if (terse) return true;
    const word = yield* peek(style.credentialEnd);
    if (word === undefined) return true;
    return scheme === "basic" ? isUserAndPassword(word) : isBearerCredential(word);
  }

  /** A value that was masked before ends with its mask, and with what hangs on that. */
  function* takeMask() {
    yield* ahead(MAX_START_LENGTH);
    if (take(NEXT_MASK) === undefined) return false;
    yield* drop(TOKEN_END);
    return true;
  }

  function* isSecret(name: string, before: string, between: string, quote: string | undefined, end: RegExp) {
    yield* ahead(MAX_START_LENGTH);
    if (between.includes("\n") && CONDITION.test(before)) return false;
    const value = yield* peek(quote === undefined ? end : new RegExp(`[\r\n${quote.slice(-1)}]`, "g"));
    if (value === undefined) return true;
    if (quote !== undefined) return isSecretText(name, value.replace(/\\+$/, ""));
    const named = { name, value, before, isAssigned: between.endsWith("=") || PROSE_OR_PWD.test(name) };
    const [alone, amid] = [true, false].map((endsLine) => isSecretValue({ ...named, endsLine }));
    if (alone === amid || !/[:：][^\n=]*$/.test(between)) return amid === true;
    while (!ended && !/[^ \t]/.test(text.slice(at + value.length))) yield* more();
    LINE_END.lastIndex = at + value.length;
    return LINE_END.test(text);
  }

  /** `found` takes the credential's place; without one the scheme was just a word. */
  function* credential(scheme: string, blank: string, found: string) {
    const between = blank + (yield* blanks());
    if (yield* takeMask()) return give(terse || style.hiddenNames ? found : scheme + between + tokenMask);
    if (yield* isCredential(/basic$/i.test(scheme) ? "basic" : "bearer")) {
      give(found);
      yield* drop(style.credentialEnd);
    } else {
      give(scheme + between);
    }
  }

  function* assignment(name: string, before: string, lead: string) {
    const isQuoted = /["'`]/.test(lead);
    const hides = style.hiddenNames?.test(name) === true;
    let between = "";
    let kept = name;
    /** Text before the value, which need not wait for it where it stays in any case. */
    const pass = (passed: string) => {
      between += passed;
      kept += passed;
      if (terse || hides) return;
      give(kept);
      kept = "";
    };
    pass(lead);
    yield* ahead(3);
    if (isAt(OPERATOR) || (terse && PROSE_OR_PWD.test(name))) return give(kept);
    pass(yield* blanks());
    yield* ahead(MAX_START_LENGTH);
    const emphasis = take(EMPHASIS);
    if (emphasis) {
      pass(emphasis + (yield* blanks()));
      yield* ahead(MAX_START_LENGTH);
    }
    const end = isQuoted ? JSON_END : style.valueEnd;
    const isOther = isQuoted && isAt(JSON_OTHER);
    const quote = isOther ? undefined : take(isQuoted ? QUOTE : OPENING_QUOTE);
    if (quote === undefined && (isOther || at === text.length || isAt(end))) return give(kept);
    if (quote !== undefined) kept += quote;
    if (isShort(quote === undefined ? end : QUOTE_CHARACTER)) return give(kept);
    if (!terse && quote === undefined && isAt(SCHEME)) {
      const scheme = take(SCHEME) ?? "";
      return yield* credential(kept + scheme, "", hides ? mask : `${kept}${mask} ${mask}`);
    }
    const wasMasked = quote === undefined && (yield* takeMask());
    const hidesAll = terse || style.isStrict || wasMasked;
    if (!hidesAll && !(yield* isSecret(name, before, between, quote, end))) return give(kept);
    const keeps = !terse || isQuoted || name.toLowerCase() === "authorization";
    if (hides) give(mask);
    else give(keeps ? kept + mask : `${name}=${mask}`);
    if (wasMasked) return;
    if (quote !== undefined) {
      const closing = yield* dropQuoted(quote);
      if (keeps && !hides) give(closing);
    } else if (take(SCHEME)) {
      yield* credential("", "", "");
    } else {
      yield* drop(end);
    }
  }

  for (;;) {
    OPENER.lastIndex = at;
    const opener = OPENER.exec(text);
    if (!opener) {
      CUT_OPENER.lastIndex = Math.max(at, text.length - MAX_CUT_LENGTH);
      const cut = ended ? null : CUT_OPENER.exec(text);
      const safe = cut?.index ?? text.length;
      give(text.slice(at, safe));
      at = safe;
      if (ended) return output;
      if (cut && !terse && !style.hiddenNames) {
        const [waiting] = cut;
        const hidden = waiting.search(CUT_TOKEN_TEXT);
        const visible = hidden === -1 ? waiting.length : hidden;
        output += waiting.slice(shown, visible);
        shown = Math.max(shown, visible);
      }
      yield* more();
      continue;
    }
    give(text.slice(at, opener.index));
    at = opener.index + opener[0].length;
    const { name, lead = "", scheme, blank = "" } = opener.groups ?? {};
    if (name !== undefined) {
      const before = text.slice(Math.max(opener.index - CONTEXT_LENGTH, 0), opener.index);
      yield* assignment(name, before, lead);
    } else if (scheme !== undefined) {
      const word = scheme.toLowerCase() === "basic" ? "Basic" : "Bearer";
      yield* credential(scheme, blank, terse ? mask : `${word} ${tokenMask}`);
    } else {
      // A mask stays as it is. A token's first letters may stand before its own.
      if (opener[0].startsWith("[") && !terse) give(opener[0]);
      else output += tokenMask;
      shown = 0;
      yield* drop(TOKEN_END);
    }
  }
}

export interface Redactor {
  /** Gives out the text so far, but for what may still become a credential. */
  push(piece: string): string;
  /** Gives out the rest. What comes next is a new text. */
  flush(): string;
}

/** For a text that arrives in pieces: however it is cut, no part of a credential gets through. */
export function createRedactor(style: RedactionStyle): Redactor {
  const begin = () => {
    const scan = redaction(style);
    scan.next();
    return scan;
  };
  let scan = begin();
  return {
    push: (piece) => scan.next(piece).value,
    flush: () => {
      const rest = scan.next(undefined).value;
      scan = begin();
      return rest;
    },
  };
}

function redactNamed(text: string, style: RedactionStyle): string {
  if (text.search(OPENER) === -1) return text;
  const redactor = createRedactor(style);
  return redactor.push(text) + redactor.flush();
}

/** The redaction of whole texts, which knows every form of secret below. */
export const redactSecrets = (text: string, style: RedactionStyle = logRedaction): string =>
  redactNamed(redactKnownForms(text, style.mask, style.tokenMask, style.terse || style.isStrict), style);

const PRIVATE_KEY =
  /-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----[^]*?(?:-----END [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----|$)/g;
const WEB_TOKEN = /(?<![\w-])eyJ[\w-]*\.[\w-]+\.[\w-]+/g;
const PUBLISHED_KEY =
  /(?<!\w)(?:(?:sk-|[sr]k_(?:live|test)_|gh[oprsu]_|github_pat_|gl(?:pat|dt|rt|ptt|soat)-|xox[abprs]-|AKIA|ASIA|AIza)(?:[\w-]{16,}|(?=[\w-]{0,15}\d)[\w-]{12,})|(?:npm|hf)_[A-Za-z\d]{30,})/g;

/** The closing quote may still be to come. */
const QUOTED = String.raw`"(?:[^"\\\r\n]|\\.)*(?:"|$)|'[^'\r\n]*(?:'|$)|(\\{1,7}["'])[^\r\n]*?(?:\2|(?<!\\)$)`;
/** After an option's name: in prose, or where a script puts in the value. */
const NO_VALUE = String.raw`(?![-$<{|>&"'\\]|(?:is|are|to|for|and|or|not|in|on|with|from|as|if|the|was|should|must|can|option|flag)\b)`;

/** The options of one `curl` command up to its user. To other programs `-u 1000:1000` is no secret. */
const CURL_USER = [
  String.raw`\bcurl(?:\.exe)?\s`,
  // Quoted texts, continued lines, also within JSON, and whatever doesn't end the command.
  String.raw`(?:"(?:[^"\\]|\\.)*"|'[^']*'|\\{3}n|\\(?!n)[^]|(?!&&|\bcurl\s)[^\r\n|;"'\\]){0,2000}?`,
  String.raw`(?<=\s|\\n)(?:-[a-z]{0,8}u[ \t]{1,8}|-u|--(?:proxy-)?user[ \t=]{1,8})`,
].join("");

/** `pwd` is a password only with a value that is no folder; `PWD=C` may become one. */
const NO_FOLDER = String.raw`(?!\\{0,7}["']?(?:[/~.$<{]|[a-z](?:$|:)))`;
const PAIRS = String.raw`[^\s=;,"'\x60]{1,256}=[^\r\n"'\x60\\]*`;

/**
 * Secrets that are known by what stands before them. That stays. `masked` is a value that an earlier pass has
 * masked: the whole of it, or only its beginning while the text grows.
 */
const contextsOf = (masked: string) => ({
  always: [
    String.raw`(${CURL_USER}(["'])[^:"'\r\n]{0,256}:)(?![$<{])(?:${masked}|(?:(?!\2)[^\r\n])+)`,
    String.raw`(${CURL_USER}(?:\\{1,7}["'])?[^\s:"'\x60\\]{0,256}:)(?![$<{])(?:${masked}|(?:(?!\\{1,7}["'])[^\s"'\x60])+)`,
    // scheme://user:password@host
    String.raw`(:\/\/[^\s:@/?#"'\x60<>]{0,256}:)(?!\d{1,5}[?#])(?:${masked}|[^\s/"'\x60<>]+)(?=@)`,
    String.raw`((?:\b(?:set-)?cookie\\{0,7}["']?\s{0,8}[:=：]\s{0,8}|--cookie[ =])\\{0,7}["']?)(?:${masked}(?:;\s?${PAIRS})?|(?:${MASK}|${PAIRS})[^\r\n"'\x60\\]*)`,
  ].map((context) => new RegExp(context, "gi")),
  /** `密码：x`, `--password x`, `pwd=x`, and `{"name": "DB_PASSWORD", "value": "x"}` in JSON and YAML. */
  named: [
    String.raw`((?:${proseNames.join("|")})\\{0,7}["'\x60]?\s{0,8}[:：=]\s{0,8})(?:${masked}|${QUOTED}|(?:${MASK}|[^\s"'\x60\u0080-\uffff]*[^\s"'\x60,.;)\]}\\\u0080-\uffff])+)`,
    String.raw`((?<!\w)pwd(?:=|\\{0,7}["']\s{0,8}:\s{0,8}(?=\\{0,7}["']))${NO_FOLDER})(?:${masked}|${QUOTED}|[^\s&"'\x60${PUNCTUATION}]+)`,
    String.raw`((?<![^\s"'\x60(])--?[\w-]{0,40}?(?:${names.join("|")})[ \t]{1,8})(?:${masked}|${QUOTED}|${NO_VALUE}[!-~][^\s"'\x60]*)`,
    String.raw`(\b(?:name|key)\\{0,7}["']?\s{0,20}:\s{0,20}\\{0,7}["']?[\w.-]{0,100}?(?:${names.join("|")})\\{0,7}["']?,?\s{0,40}\\{0,7}["']?value\\{0,7}["']?\s{0,20}:\s{0,20})(?:${masked}|${QUOTED}|[^\s,}"'\x60\\]+)`,
  ].map((named) => new RegExp(named, "gi")),
});
const CONTEXTS = contextsOf(String.raw`${MASK}[\w-]*`);
const GROWING_CONTEXTS = contextsOf(String.raw`${MASK}(?=\\{1,7}[nrt"'])`);

/** Of a match, from what `replace` gives besides: all groups, the match's place and the text. */
function endsLine(found: string, others: readonly unknown[]): boolean {
  LINE_END.lastIndex = Number(others.at(-2)) + found.length;
  return LINE_END.test(String(others.at(-1)));
}

const NAME = new RegExp([...names, ...proseNames, "pwd"].join("|"), "gi");

function redactContexts(
  text: string,
  mask: SecretMask | "",
  isStrict: boolean,
  { always, named: namedValues } = CONTEXTS,
): string {
  const masked = always.reduce((result, context) => result.replace(context, `$1${mask}`), text);
  return namedValues.reduce(
    (result, named) =>
      result.replace(named, (found: string, before: string, ...others: unknown[]) => {
        const value = found.slice(before.length);
        const [quote = ""] = /^\\{0,7}["']/.exec(value) ?? [];
        const closing = quote && value.length > quote.length && value.endsWith(quote) ? quote : "";
        const name = before.match(NAME)?.at(-1) ?? "";
        const option = /^--?[\w-]*/.exec(before)?.[0];
        const isSecret =
          isStrict ||
          (quote
            ? isSecretText(name, value.slice(quote.length, value.length - closing.length))
            : isSecretValue({
                name,
                value,
                isAssigned: !/value\W*$/i.test(before),
                ...(option !== undefined && { before: option }),
                endsLine: endsLine(found, others),
              }));
        return isSecret ? before + quote + mask + closing : found;
      }),
    masked,
  );
}

/**
 * Secrets that need no name: private keys, web tokens, the keys of well-known services, passwords in addresses.
 * Without a mask they are taken out.
 */
export function redactKnownForms(
  text: string,
  mask: SecretMask | "",
  tokenMask = mask,
  isStrict = false,
): string {
  const redacted = text
    .replace(PRIVATE_KEY, () => tokenMask)
    .replace(WEB_TOKEN, () => tokenMask)
    .replace(PUBLISHED_KEY, () => tokenMask);
  return redactContexts(redacted, mask, isStrict);
}

// oxlint-disable-next-line no-control-regex
const COLOR = /\u001b\[[\d;]*m/g;
/** A title or a link for the terminal; without an end, all that follows belongs to it. */
// oxlint-disable-next-line no-control-regex
const TERMINAL_COMMAND = /\u001b\](?:[^]*?(?:\u0007|\u001b\\)|[^]*)/g;
/** Tabs, line breaks and escapes stay. */
// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001a\u001c-\u001f\u007f]+/g;

const CUT_TOKEN = new RegExp(`(?:${prefixes.join("|")})[\\w-]+$`, "i");

/** The beginning of a published key. Words begin like some of them, so there a capital or a digit decides. */
const CUT_PUBLISHED_KEY =
  /(?<!\w)(?:(?:[sr]k_(?:live|test)_|gh[oprsu]_|github_pat_|gl(?:pat|dt|rt|ptt|soat)-|xox[abprs]-|AIza)[\w-]+|(?:AKIA|ASIA)[A-Z]*\d[A-Z\d]*|(?:sk-|npm_|hf_)[a-z-]*[A-Z\d][\w-]*)$/;

/** The beginning of a web token, told from other JSON by the names that its header starts with. */
const CUT_WEB_TOKEN = /(?<![\w-])eyJ(?:hbGci|0eXAi|raWQi|lbmMi)[\w-]*(?:\.[\w-]*){0,2}$/;
/** With these schemes it is hardly a port's name, as in `http://localhost:PORT`. */
const CUT_ADDRESS_PASSWORD =
  /((?:postgres(?:ql)?|mysql|mariadb|mongodb(?:\+srv)?|rediss?|amqps?|s?ftp|ssh|smtps?|ldaps?):\/\/[^\s:@/?#"'`<>]{0,256}:)(?!\d{0,5}$|[${<]|port)[^\s/@"'`<>]+$/i;

const WHOLE_PRIVATE_KEY =
  /-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----(?:(?!-----BEGIN )[^])*?-----END [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----/g;
const MASK_PATTERN = transcriptRedaction.mask.replace(/[[\]]/g, "\\$&");
const OPEN_PRIVATE_KEY = new RegExp(
  String.raw`(-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----\r?\n(?:(?:[A-Za-z]|${MASK_PATTERN})+: .*\r?\n)*)(?:${MASK_PATTERN}|[A-Za-z\d+/=\r\n])+`,
  "g",
);
/** Given out before it was known what follows: a token's first letters, and `bearer` as it was written. */
const SPLIT_BEFORE_MASK = new RegExp(String.raw`cv?n?(?=${MASK_PATTERN})|\bbearer(?= ${MASK_PATTERN})`, "gi");
const MASKED_TOKEN_REST = new RegExp(String.raw`${MASK_PATTERN}(?:[\w-]+|\.[\w-]{10,})+`, "g");

/**
 * For a text that may still grow. A private key keeps its first line until its last has come, so that the
 * lines between are recognised; what follows a mask directly is the rest of the token that it hides.
 */
function redactGrowingKnownForms(text: string): string {
  const { mask } = transcriptRedaction;
  const redacted = text
    .replace(SPLIT_BEFORE_MASK, (before) => (/^b/i.test(before) ? "Bearer" : ""))
    .replace(WHOLE_PRIVATE_KEY, mask)
    .replace(OPEN_PRIVATE_KEY, (key, header: string) => header + mask + (key.endsWith("\n") ? "\n" : ""))
    .replace(WEB_TOKEN, mask)
    .replace(PUBLISHED_KEY, mask)
    .replace(CUT_PUBLISHED_KEY, mask)
    .replace(CUT_WEB_TOKEN, mask)
    .replace(CUT_ADDRESS_PASSWORD, `$1${mask}`)
    .replace(MASKED_TOKEN_REST, mask)
    .replace(CUT_TOKEN, mask);
  return redactContexts(redacted, mask, false, GROWING_CONTEXTS);
}

export const stripTerminalSequences = (text: string): string =>
  text.replace(COLOR, "").replace(TERMINAL_COMMAND, "").replace(CONTROL_CHARACTERS, "");

/** A program's text without colours and credentials. */
export const redact = (text: string): string => redactSecrets(text.replace(COLOR, ""), transcriptRedaction);

/** A program's text as conversations keep it: nothing in it is for a terminal, nothing is secret. */
export function normalizeOutput(text: string): string {
  const readable = stripTerminalSequences(text);
  // Only now: a control character in a secret's name would have hidden it.
  return redactNamed(redactGrowingKnownForms(readable), transcriptRedaction);
}

// oxlint-disable-next-line no-control-regex
const CUT_TERMINAL_SEQUENCE = /\u001b(?:\[[\d;]*|\][^\u0007]{0,400})?$/;

/** How far back a new piece may complete a secret that needs no name. */
const RESCAN_LENGTH = 1024;

/** At the end of a text, a value that `NAMED_VALUES` may find, and that the text may go on with. */
const OPEN_VALUE = new RegExp(
  [
    String.raw`(?<=(?<![^\s"'\x60(])--?[\w-]{0,40}(?:${names.join("|")})[ \t]{1,8}|`,
    String.raw`\b(?:name|key)\\{0,7}["']?\s{0,20}:\s{0,20}\\{0,7}["']?[\w.-]{0,100}(?:${names.join("|")})`,
    String.raw`\\{0,7}["']?,?\s{0,40}\\{0,7}["']?value\\{0,7}["']?\s{0,20}:\s{0,20})`,
    String.raw`(?:(\\{0,7}["'])(?:(?!\1)[^\r\n])*|[^\s"'\x60\\][^\s"'\x60]*[ \t]*|\\{1,7})$`,
  ].join(""),
  "i",
);
const MAX_OPEN_LENGTH = 600;

/**
 * A message as conversations keep it, while it arrives in pieces. What follows a secret's name waits for
 * its end, as a mask that was set too early could not be taken back. All other text is given out at once.
 */
export class OutputMessage {
  readonly #named = createRedactor(transcriptRedaction);
  #cut = "";
  #given = "";
  #waiting = "";

  /** What there is to append. */
  push(piece: string): string {
    const text = this.#cut + piece;
    const end = text.search(CUT_TERMINAL_SEQUENCE);
    this.#cut = end === -1 ? "" : text.slice(end);
    const next =
      this.#waiting + this.#named.push(stripTerminalSequences(end === -1 ? text : text.slice(0, end)));
    const recent = (this.#given + next).slice(-MAX_OPEN_LENGTH);
    const open = recent.search(OPEN_VALUE);
    const waits = open === -1 ? 0 : Math.min(recent.length - open, next.length);
    const given = next.slice(0, next.length - waits);
    this.#waiting = next.slice(given.length);
    this.#given = (this.#given + given).slice(-MAX_OPEN_LENGTH);
    return given;
  }

  flush(): string {
    const rest = this.#waiting + this.#named.push(stripTerminalSequences(this.#cut)) + this.#named.flush();
    this.#cut = "";
    this.#given = "";
    this.#waiting = "";
    return rest;
  }
}

/** Appends to a message what `OutputMessage` gave out, without the secrets that need no name. */
export function appendOutput(text: string, added: string): string {
  const seam = text.lastIndexOf("\n", text.length - RESCAN_LENGTH) + 1;
  return text.slice(0, seam) + redactGrowingKnownForms(text.slice(seam) + added);
}

/** What JSON makes of quotes and line ends, also in JSON within JSON. Folders such as `C:\\new` have none. */
const ESCAPED = /(?<!\w)[A-Za-z]:\\{1,7}[^\s\\"'`]*|(\\{1,7})(["'`nrt])/g;

function unescape(found: string, slashes: string | undefined, letter = ""): string {
  if (slashes === undefined) return found;
  if (/["'`]/.test(letter)) return letter;
  // A line that ended with a backslash goes on.
  return slashes.length % 3 === 0 ? "\\\n" : "\n";
}

/** As it was before it was quoted, and with one mask for all. "••••cdef" names a secret by its end. */
const readPlain = (text: string, mask: SecretMask): string =>
  text
    .replace(ANY_MASK, (found, next: string) => {
      const isGrowing = next === "" || growingMasks.includes(found.slice(0, -1));
      return isGrowing ? mask + next : `${mask} ${next}`;
    })
    .replace(ESCAPED, unescape);

/** Whether any part of the text would be masked. What was masked before is none, wherever it has been put since. */
export function containsCredentialLikeText(text: string, style = transcriptRedaction): boolean {
  const plain = readPlain(text, style.mask);
  return redactSecrets(plain, style) !== plain;
}

/** The same of secrets that need no name. */
export function containsKnownSecret(text: string): boolean {
  const plain = readPlain(text, transcriptRedaction.mask);
  return redactKnownForms(plain, transcriptRedaction.mask) !== plain;
}
