import { hasControlCharacter } from "../validation/values.ts";
import { endsInvitation, MAX_INVITATION_LENGTH } from "./invitations.ts";
import {
  endsPrivateKey,
  hidesPrivateKey,
  KEY_START,
  PRIVATE_KEY_OR_REST,
  replacePrivateKeys,
} from "./privateKeys.ts";
import { MASK, type SecretMask } from "./secretMasks.ts";
import { isBearerCredential, isRandom, isSecretValue, isUnguessable, type Hiding } from "./secretValue.ts";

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

export interface RedactionStyle {
  readonly mask: SecretMask;
  /** Of what needs no name to be a secret, such as a token. */
  readonly tokenMask?: SecretMask;
  /**
   * For logs, from which nobody copies code: hides whatever follows a secret's name, and writes `name=mask`
   * and the mask alone for a `Bearer` credential, instead of keeping what stood there.
   */
  readonly terse: boolean;
  readonly hiding: Hiding;
  /** Keeps the passwords of invitations, which are there to be passed on. */
  readonly keepsInvitations?: boolean;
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
  hiding: "everything",
  valueEnd: new RegExp(`[\\s,;${PUNCTUATION}]|${CLOSING}`, "g"),
  credentialEnd: new RegExp(`[\\s"'\`${PUNCTUATION}]`, "g"),
};

/** For what people read again, such as conversations: all but the secret stays as it was. */
export const transcriptRedaction: RedactionStyle = {
  mask: "[已脱敏]",
  terse: false,
  hiding: "unguessable",
  keepsInvitations: true,
  valueEnd: new RegExp(`[\\s&${PUNCTUATION}]|${CLOSING}`, "g"),
  credentialEnd: /[^\w.~+/=-]/g,
};

/** For what leaves a conversation, for others to read or to be remembered. */
export const carefulRedaction: RedactionStyle = { ...transcriptRedaction, hiding: "values" };

/** For what is shown or shared and masked for that only: a separator of any kind ends a value. */
export const shownRedaction: RedactionStyle = {
  ...carefulRedaction,
  keepsInvitations: false,
  valueEnd: new RegExp(`[\\s,;&${PUNCTUATION}]|${CLOSING}`, "g"),
};

/** For what is remembered or summed up, in which nobody looks for code. */
export const memoryRedaction: RedactionStyle = { ...transcriptRedaction, hiding: "everything" };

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
export const isSecretMember = (name: string, value: unknown, hiding: Hiding): boolean =>
  isSecretName(name) &&
  (typeof value !== "string" ||
    isSecretValue({ name, value, isQuoted: true, isAssigned: true, endsLine: false }, hiding));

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
/** `f"…"`, `b'…'`, `$"…"` */
const STRING_PREFIX = /(?<!\w)(?:[bfru]{1,2}|[$@]{1,2})(?=\\{0,7}["'`])/iy;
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

/** Whether the name that stands there is that of a password in an invitation. */
const isInvitation = (name: string, text: string, at: number): boolean =>
  PROSE_OR_PWD.test(name) && endsInvitation(text, at + name.length);

const UTF_8 = new TextDecoder("utf-8", { fatal: true });

/** Whether this is a user name and a password, as `Basic` sends them, and not the next word. */
function isUserAndPassword(text: string): boolean {
  try {
    const whole = text.replace(/\.+$/, "");
    // One character more than whole bytes: the rest is still to come.
    const bytes = atob(whole.length % 4 === 1 ? whole.slice(0, -1) : whole);
    if (!bytes.includes(":")) return false;
    // "Options" is no text.
    const sent = UTF_8.decode(Uint8Array.from(bytes, (byte) => byte.charCodeAt(0)));
    return !hasControlCharacter(sent);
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
  /** Up to here, nothing in a text without blanks is a secret. */
  let judged = 0;

  function give(next: string): void {
    output += next.slice(shown);
    shown = Math.max(shown - next.length, 0);
  }

  function* more(): Generator<string, void, string | undefined> {
    const piece = yield output;
    output = "";
    // What stands before a name helps to tell what the name means.
    const from = Math.max(at - MAX_INVITATION_LENGTH, 0);
    text = text.slice(from) + (piece ?? "");
    at -= from;
    judged -= from;
    ended = piece === undefined;
  }

  /** Nothing that is looked for there goes on behind a blank. */
  const lacks = (length: number) => !ended && text.length - at < length && !/\s/.test(text.slice(at));

  function take(pattern: RegExp): string | undefined {
    pattern.lastIndex = at;
    const found = pattern.exec(text)?.[0];
    if (found !== undefined) at += found.length;
    return found;
  }

  function isAt(pattern: RegExp): boolean {
    pattern.lastIndex = pattern.sticky ? at : 0;
    if (pattern.sticky) return pattern.test(text);
    // A search of the whole text for every name in it would take too long.
    return pattern.exec(text.slice(at, at + MAX_START_LENGTH))?.index === 0;
  }

  /** Needs the start of the value to be there. */
  function isShort(end: RegExp): boolean {
    if (style.minimumLength === undefined) return false;
    end.lastIndex = at;
    return (end.exec(text)?.index ?? text.length) - at < style.minimumLength;
  }

  const keptMask = (earlier: string, own: string) => (style.hiding === "unguessable" ? earlier : own);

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
    return scheme === "basic" ? isUserAndPassword(word) : isBearerCredential(word, style.hiding);
  }

  /** A value that was masked before ends with its mask, which stays in a conversation, and with what hangs on that. */
  function* takeMask() {
    while (lacks(MAX_START_LENGTH)) yield* more();
    const found = take(NEXT_MASK);
    if (found !== undefined) yield* drop(TOKEN_END);
    return found;
  }

  function* isSecret(name: string, before: string, between: string, quote: string | undefined, end: RegExp) {
    while (lacks(MAX_START_LENGTH)) yield* more();
    if (between.includes("\n") && CONDITION.test(before)) return false;
    const value = yield* peek(quote === undefined ? end : new RegExp(`[\r\n${quote.slice(-1)}]`, "g"));
    const { hiding } = style;
    if (value === undefined) {
      if (hiding !== "unguessable") return true;
      // Of a long text full of names, each part is judged once.
      const from = Math.max(at, judged - MAX_START_LENGTH);
      judged = at + MAX_WORD_LENGTH;
      return isUnguessable(text.slice(from, judged));
    }
    const isQuoted = quote !== undefined;
    const isAssigned = between.endsWith("=") || PROSE_OR_PWD.test(name);
    const bare = isQuoted ? value.replace(/\\+$/, "") : value;
    const judge = (endsLine: boolean) =>
      isSecretValue({ name, value: bare, before, isAssigned, isQuoted, endsLine }, hiding);
    const mayEndLine = /[:：][^\n=]*$/.test(between) || (hiding === "unguessable" && isAssigned);
    if (judge(false)) return true;
    if (isQuoted || !mayEndLine || !judge(true)) return false;
    while (!ended && !/[^ \t]/.test(text.slice(at + value.length))) yield* more();
    LINE_END.lastIndex = at + value.length;
    return LINE_END.test(text);
  }

  /** `found` takes the credential's place; without one the scheme was just a word. */
  function* credential(scheme: string, blank: string, found: string) {
    const between = blank + (yield* blanks());
    const earlier = yield* takeMask();
    if (earlier !== undefined)
      return give(terse || style.hiddenNames ? found : scheme + between + keptMask(earlier, tokenMask));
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
    while (lacks(3)) yield* more();
    if (isAt(OPERATOR) || (terse && PROSE_OR_PWD.test(name))) return give(kept);
    pass(yield* blanks());
    while (lacks(MAX_START_LENGTH)) yield* more();
    const emphasis = take(EMPHASIS);
    if (emphasis) {
      pass(emphasis + (yield* blanks()));
      while (lacks(MAX_START_LENGTH)) yield* more();
    }
    const end = isQuoted ? JSON_END : style.valueEnd;
    const isOther = isQuoted && isAt(JSON_OTHER);
    const prefix = isOther ? undefined : take(STRING_PREFIX);
    const quote = isOther ? undefined : take(isQuoted ? QUOTE : OPENING_QUOTE);
    if (prefix !== undefined && quote === undefined) at -= prefix.length;
    if (quote === undefined && (isOther || at === text.length || isAt(end))) return give(kept);
    if (quote !== undefined) kept += (prefix ?? "") + quote;
    if (isShort(quote === undefined ? end : QUOTE_CHARACTER)) return give(kept);
    if (!terse && quote === undefined && isAt(SCHEME)) {
      const scheme = take(SCHEME) ?? "";
      return yield* credential(kept + scheme, "", hides ? mask : `${kept}${mask} ${mask}`);
    }
    const earlier = quote === undefined && isAt(NEXT_MASK) ? yield* takeMask() : undefined;
    const hidesAll = style.hiding === "everything" || earlier !== undefined;
    if (!hidesAll && !(yield* isSecret(name, before, between, quote, end))) return give(kept);
    const keeps = !terse || isQuoted || name.toLowerCase() === "authorization";
    if (hides) give(mask);
    else give(keeps ? kept + (earlier === undefined ? mask : keptMask(earlier, mask)) : `${name}=${mask}`);
    if (earlier !== undefined) return;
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
      if (style.keepsInvitations && isInvitation(name, text, opener.index)) give(opener[0]);
      else yield* assignment(name, before, lead);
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

const MAX_PIECE_LENGTH = 4096;

/** For a text that arrives in pieces: however it is cut, no part of a credential gets through. */
export function createRedactor(style: RedactionStyle): Redactor {
  const begin = () => {
    const scan = redaction(style);
    scan.next();
    return scan;
  };
  let scan = begin();
  return {
    push: (piece) => {
      let output = "";
      // Of a long text, what has been given out is put together bit by bit, which is three times as fast.
      for (let at = 0; at < piece.length; at += MAX_PIECE_LENGTH)
        output += scan.next(piece.slice(at, at + MAX_PIECE_LENGTH)).value;
      return output;
    },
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
  redactNamed(redactKnownForms(text, style), style);

const WEB_TOKEN = /(?<![\w-])eyJ[\w-]*\.[\w-]+\.[\w-]+/g;
const PUBLISHED_PREFIX =
  "(?:sk-|[sr]k_(?:live|test)_|gh[oprsu]_|github_pat_|gl(?:pat|dt|rt|ptt|soat)-|xox[abprs]-|AKIA|ASIA|AIza|npm_|hf_)";
const PUBLISHED_KEY =
  /(?<!\w)(?:(?:sk-|[sr]k_(?:live|test)_|gh[oprsu]_|github_pat_|gl(?:pat|dt|rt|ptt|soat)-|xox[abprs]-|AKIA|ASIA|AIza)(?:[\w-]{16,}|(?=[\w-]{0,15}\d)[\w-]{12,})|(?:npm|hf)_[A-Za-z\d]{30,})/g;
const PUBLISHED_START = new RegExp(`^${PUBLISHED_PREFIX}`);
/** Not `sk-estimator-doc-link` or `sk-your-key-here`. */
const hidesPublishedKey = (key: string, hiding: Hiding): boolean =>
  hiding !== "unguessable" || isUnguessable(key.replace(PUBLISHED_START, ""));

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

/** The name stands at the end of a quoted text. */
const NO_END = String.raw`(?!\\{0,7}["'](?:$|\s|[),;\]}]{1,4}(?:$|[\s"'\x60])))`;
/** `pwd` is a password only with a value that is no folder; `PWD=C` may become one. */
const NO_FOLDER = String.raw`(?!\\{0,7}["']?(?:[/~.$<{]|[a-z](?:$|:)))`;
const PAIRS = String.raw`[^\s=;,"'\x60]{1,256}=[^\r\n"'\x60\\]*`;

/**
 * Secrets that are known by what stands before them. That stays. `masked` is a value that an earlier pass has
 * masked: the whole of it, or only its beginning while the text grows.
 */
const contextsOf = (masked: string, linkEnd: string) => ({
  always: [
    String.raw`(${CURL_USER}(["'])[^:"'\r\n]{0,256}:)(?![$<{])(?:${masked}|(?:(?!\2)[^\r\n])+)`,
    String.raw`(${CURL_USER}(?:\\{1,7}["'])?[^\s:"'\x60\\]{0,256}:)(?![$<{])(?:${masked}|(?:(?!\\{1,7}["'])[^\s"'\x60])+)`,
    // scheme://user:password@host
    String.raw`(:\/\/[^\s:@/?#"'\x60<>]{0,256}:)(?!\d{1,5}[?#])(?:${masked}|[^\s/"'\x60<>]+)(?=@)`,
    String.raw`((?:\b(?:set-)?cookie\\{0,7}["']?\s{0,8}[:=：]\s{0,8}|--cookie[ =])\\{0,7}["']?)(?:${masked}(?:;\s?${PAIRS})?|(?:${MASK}|${PAIRS})[^\r\n"'\x60\\]*)`,
  ].map((context) => new RegExp(context, "gi")),
  /** `密码：x`, `--password x`, `pwd=x`, and `{"name": "DB_PASSWORD", "value": "x"}` in JSON and YAML. */
  named: [
    String.raw`((?:${proseNames.join("|")})\\{0,7}["'\x60]?\s{0,8}[:：=]\s{0,8}${NO_END})(?:${masked}|${QUOTED}|(?:${MASK}|[^\s"'\x60\u0080-\uffff]*[^\s"'\x60,.;)\]}\\\u0080-\uffff])+)`,
    String.raw`((?<!\w)pwd(?:=|\\{0,7}["']\s{0,8}:\s{0,8}(?=\\{0,7}["']))${NO_FOLDER})(?:${masked}|${QUOTED}|(?:(?!${linkEnd})[^\s&"'\x60${PUNCTUATION}])+)`,
    String.raw`((?<![^\s"'\x60(])--?[\w-]{0,40}?(?:${names.join("|")})[ \t]{1,8})(?:${masked}|${QUOTED}|${NO_VALUE}[!-~][^\s"'\x60]*)`,
    String.raw`(\b(?:name|key)\\{0,7}["']?\s{0,20}:\s{0,20}\\{0,7}["']?[\w.-]{0,100}?(?:${names.join("|")})\\{0,7}["']?,?\s{0,40}\\{0,7}["']?value\\{0,7}["']?\s{0,20}:\s{0,20})(?:${masked}|${QUOTED}|[^\s,}"'\x60\\]+)`,
  ].map((named) => new RegExp(named, "gi")),
});
/** `[Join](https://…?pwd=x)`; while the text grows, the bracket may still turn out to be a part of the password. */
const LINK_END = String.raw`\)[.,;:!?]?(?:\s|$)`;
const CONTEXTS = contextsOf(String.raw`${MASK}[\w-]*`, LINK_END);
const GROWING_CONTEXTS = contextsOf(String.raw`${MASK}(?=\\{1,7}[nrt"'])`, "(?!)");

/** Of a match, from what `replace` gives besides: all groups, the match's place and the text. */
function endsLine(found: string, others: readonly unknown[]): boolean {
  LINE_END.lastIndex = Number(others.at(-2)) + found.length;
  return LINE_END.test(String(others.at(-1)));
}

/**
 * `apiKey := "`, `apiKey: string = "`, `'api_key' => '`, `setApiKey("`, `<apiKey>`: between a name and what is written for it,
 * languages put many things, so there only the value tells.
 */
const BESIDE = String.raw`(?:${names.join("|")})(?![a-z])(?:\\{0,7}["'\x60])?`;
const BESIDE_QUOTED = String.raw`${BESIDE}[^"'\x60\\\r\n]{0,48}(\\{0,7}["'\x60])`;
const BESIDE_BARE = String.raw`${BESIDE}(?:>|[ \t]{0,8}[:?+]=[ \t]{0,8})`;
const KEY_CHARACTERS = String.raw`[\w+/=.~-]`;
const KEYS_BESIDE_NAMES = [
  new RegExp(String.raw`(${BESIDE_QUOTED})(${KEY_CHARACTERS}{16,400})(?=\2)`, "gi"),
  new RegExp(String.raw`(${BESIDE_BARE})()(${KEY_CHARACTERS}{16,400})(?![\w([])`, "gi"),
];

const hideKeysBesideNames = (text: string, mask: string): string =>
  KEYS_BESIDE_NAMES.reduce(
    (result, pattern) =>
      result.replace(pattern, (found: string, before: string, _quote: string, value: string) =>
        isRandom(value) ? before + mask : found,
      ),
    text,
  );

const NAME = new RegExp([...names, ...proseNames, "pwd"].join("|"), "gi");

const MASKED_VALUE = new RegExp(String.raw`^\\{0,7}["']?(${MASK})`);

type KnownRedaction = Pick<RedactionStyle, "hiding" | "keepsInvitations"> & { readonly mask: string };

function redactContexts(
  text: string,
  { mask, hiding, keepsInvitations }: KnownRedaction,
  { always, named }: typeof CONTEXTS,
): string {
  const masked = always.reduce(
    (result, context) =>
      result.replace(context, (found: string, before: string) => {
        const value = found.slice(before.length);
        if (hiding !== "unguessable") return before + mask;
        const [, earlier] = MASKED_VALUE.exec(value) ?? [];
        const isCookie = /cookie/i.test(before);
        return earlier !== undefined || isUnguessable(value, isCookie) ? before + (earlier ?? mask) : found;
      }),
    text,
  );
  return named.reduce(
    (result, context) =>
      result.replace(context, (found: string, before: string, ...others: unknown[]) => {
        const value = found.slice(before.length);
        const [quote = ""] = /^\\{0,7}["']/.exec(value) ?? [];
        const closing = quote && value.length > quote.length && value.endsWith(quote) ? quote : "";
        const option = /^--?[\w-]*/.exec(before)?.[0];
        const name = before.match(NAME)?.at(-1) ?? "";
        if (keepsInvitations && isInvitation(name, String(others.at(-1)), Number(others.at(-2))))
          return found;
        const text = {
          name,
          value: value.slice(quote.length, value.length - closing.length),
          isQuoted: quote !== "",
          isAssigned: !/value\W*$/i.test(before),
          ...(option !== undefined && { before: option }),
          endsLine: endsLine(found, others),
        };
        const [, earlier] = MASKED_VALUE.exec(value) ?? [];
        if (earlier === undefined && !isSecretValue(text, hiding)) return found;
        const shown = hiding === "unguessable" ? (earlier ?? mask) : mask;
        return before + quote + shown + closing;
      }),
    hideKeysBesideNames(masked, mask),
  );
}

/**
 * Secrets that need no name: private keys, web tokens, the keys of well-known services, passwords in addresses.
 * With an empty mask they are taken out.
 */
export function redactKnownForms(
  text: string,
  style: KnownRedaction & { readonly tokenMask?: string | undefined },
  contexts = CONTEXTS,
): string {
  const { mask, tokenMask = mask, hiding } = style;
  const withoutKeys =
    hiding === "everything"
      ? text.replace(PRIVATE_KEY_OR_REST, () => tokenMask)
      : replacePrivateKeys(text, (key) => (hidesPrivateKey(key, hiding) ? tokenMask : key));
  const redacted = withoutKeys
    .replace(WEB_TOKEN, () => tokenMask)
    .replace(PUBLISHED_KEY, (key) => (hidesPublishedKey(key, hiding) ? tokenMask : key));
  return redactContexts(redacted, style, contexts);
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

const MAX_CUT_FORM_LENGTH = 1000;
const MASK_PATTERN = transcriptRedaction.mask.replace(/[[\]]/g, "\\$&");
/** Given out before it was known what follows: a token's first letters, and `bearer` as it was written. */
const SPLIT_BEFORE_MASK = new RegExp(String.raw`cv?n?(?=${MASK_PATTERN})|\bbearer(?= ${MASK_PATTERN})`, "gi");
const MASKED_TOKEN_REST = new RegExp(String.raw`${MASK_PATTERN}(?:[\w-]+|\.[\w-]{10,})+`, "g");

/**
 * For a text that may still grow. A private key keeps its first line until its last has come, so that the
 * lines between are recognised; what follows a mask directly is the rest of the token that it hides.
 */
function redactGrowingKnownForms(text: string): string {
  const { mask, hiding } = transcriptRedaction;
  const hidePublished = (key: string) => (hidesPublishedKey(key, hiding) ? mask : key);
  const joined = text.replace(SPLIT_BEFORE_MASK, (before) => (/^b/i.test(before) ? "Bearer" : ""));
  const redacted = replacePrivateKeys(joined, (key, firstLine) => {
    if (!hidesPrivateKey(key, hiding)) return key;
    return endsPrivateKey(key) ? mask : firstLine + mask;
  })
    .replace(WEB_TOKEN, mask)
    .replace(PUBLISHED_KEY, hidePublished)
    .replace(MASKED_TOKEN_REST, mask);
  const end = redacted
    .slice(-MAX_CUT_FORM_LENGTH)
    .replace(CUT_PUBLISHED_KEY, hidePublished)
    .replace(CUT_WEB_TOKEN, mask)
    .replace(CUT_ADDRESS_PASSWORD, (found, before: string) =>
      isUnguessable(found.slice(before.length)) ? before + mask : found,
    )
    .replace(CUT_TOKEN, mask);
  return redactContexts(redacted.slice(0, -MAX_CUT_FORM_LENGTH) + end, transcriptRedaction, GROWING_CONTEXTS);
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
/** The same of values that are known by their form, or by what stands before them. */
const OPEN_FORM = new RegExp(
  [
    String.raw`(?:(?<!\w)${PUBLISHED_PREFIX}[\w-]*`,
    String.raw`(?<![\w-])eyJ[\w-]*(?:\.[\w-]*){0,2}`,
    String.raw`:\/\/[^\s:@/?#"'\x60<>]{0,256}:[^\s/"'\x60<>]*`,
    String.raw`(?<=\s|\\n)(?:-[a-z]{0,8}u|--(?:proxy-)?user)[ \t=]{0,8}(?:\\{0,7}["'][^"'\r\n]*|[^\s"']*)`,
    String.raw`cookie\\{0,7}["']?(?:\s{0,8}[:=：]\s{0,8}|\s)\\{0,7}["']?[^\s=;,"'\x60]{0,256}(?:=[^\r\n]*)?`,
    String.raw`${KEY_START}[^]{0,150})$`,
  ].join("|"),
  "i",
);
const OPEN_KEY = new RegExp(
  String.raw`(?<=${BESIDE_QUOTED}|${BESIDE_BARE})${KEY_CHARACTERS}{1,400}\\{0,7}$`,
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
    const open = [OPEN_VALUE, OPEN_FORM, OPEN_KEY]
      .map((pattern) => recent.search(pattern))
      .filter((at) => at !== -1);
    const waits = Math.min(recent.length - Math.min(...open, recent.length), next.length);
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
  return redactKnownForms(plain, carefulRedaction) !== plain;
}

const LOGIN = /:\/\/([^\s:@/?#"'`<>]{0,256}):([^\s/"'`<>@]{1,256})@([\w.-]{1,256})/g;
/** `user:password@`, `$USER:$PASSWORD@` and `user:***@` show how an address is written. */
const SHOWN_PASSWORD =
  /^(?:[^a-z\d]+|[$%{[].*|(?:my|your|db)?[-_]?(?:pass(?:word|wd|wort)?|pwd|secret|token|key))$/i;
const SHOWN_HOST = /^(?:localhost|127\.|host(?:name)?$)|\bexample\./i;

const holdsLogin = (text: string): boolean =>
  [...text.matchAll(LOGIN)].some(
    ([, user = "", password = "", host = ""]) =>
      password !== user && !SHOWN_PASSWORD.test(password) && !SHOWN_HOST.test(host),
  );

/**
 * Whether the text holds what opens a service by itself: a key, or an address with its login, also if that could be
 * guessed. A password after its name may be there to be passed on.
 */
export function containsAccessKey(text: string): boolean {
  const plain = readPlain(text, transcriptRedaction.mask);
  return (
    holdsLogin(plain) || redactKnownForms(plain, transcriptRedaction, { ...CONTEXTS, named: [] }) !== plain
  );
}
