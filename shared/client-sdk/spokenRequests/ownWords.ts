const QUOTES = [`""`, "``", "“”", "‘’", "「」", "『』"];
const QUOTED = new RegExp(
  [
    ...QUOTES.map(([open, close]) => `${open}[^${close}]+${close}`),
    `(?<![a-z\\d])'[^'\\n]+'(?![a-z\\d])`,
  ].join("|"),
  "gi",
);

/** Not the colon of a time, an address or a path. What follows keeps its indentation. */
const COLON = String.raw`(?:：|:(?!\/\/|\\)(?<!\d:(?=\d)))[^\S\n]*\n*|\n+`;
const AFTER_COLON = new RegExp(String.raw`^([^\n]*?(?:${COLON}))([\s\S]+)$`);

/**
 * Placeholder characters that occur in no text. Each replaces a quoted literal; the last replaces what
 * follows a colon.
 */
const FIRST_SIGN = 0xfdd0;
const LAST_SIGN = 0xfdef;
export const QUOTE_SIGN = String.raw`[\ufdd0-\ufdee]`;
export const OWN_SIGN = String.raw`[\ufdd0-\ufdef]`;
const SIGNS = new RegExp(OWN_SIGN, "g");
const ONE_SIGN = new RegExp(String.raw`^\s*${OWN_SIGN}[\s.。!！]*$`);

export const isOwn = (text: string): boolean => ONE_SIGN.test(text);

/** Text in quotes or after a colon is a literal of any length: the rules see only a placeholder for it. */
export class OwnWords {
  /** By its sign: what was written, and what is meant. */
  readonly #hidden = new Map<string, { readonly whole: string; readonly inner: string }>();

  #hide(code: number, whole: string, inner = whole): string {
    const sign = String.fromCharCode(code);
    this.#hidden.set(sign, { whole, inner });
    return sign;
  }

  /** The message as the rules may read it: with what follows a colon hidden, where there is one, and without. */
  readings(message: string): string[] {
    const text = message.replace(QUOTED, (whole) => {
      const code = FIRST_SIGN + this.#hidden.size;
      return code < LAST_SIGN ? this.#hide(code, whole, whole.slice(1, -1)) : whole;
    });
    const [, beginning = "", rest = ""] = AFTER_COLON.exec(text) ?? [];
    return rest && !isOwn(rest) ? [beginning + this.#hide(LAST_SIGN, rest), text] : [text];
  }

  #uncover(text: string): string {
    return text.replace(SIGNS, (sign) => this.#uncover(this.#hidden.get(sign)?.whole ?? ""));
  }

  /** The user's words again, without the quotes around all of them. */
  restore(text: string): string {
    const all = isOwn(text) ? this.#hidden.get(text.trim().charAt(0))?.inner : undefined;
    return all === undefined ? this.#uncover(text).trim() : this.#uncover(all);
  }
}
