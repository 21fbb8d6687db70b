/**
 * Whether what follows a secret's name is a secret. Code is full of such names, and what stands after
 * them there is mostly a type, a variable or a call, which readers and agents need as it is written.
 */

export interface NamedText {
  /** "password", also of a longer name. */
  readonly name: string;
  readonly value: string;
  /** The value follows an equals sign directly, or a name that no code has. */
  readonly isAssigned: boolean;
  /** Nothing but the value is left of its line. */
  readonly endsLine: boolean;
}

/** Where a program puts a value in; one that holds quotes itself may seem to be cut. */
const INSERTED = /\$\{[^{}]*(?:\}|$)|\{\{[^{}]*\}\}/g;
const PLACEHOLDER = /<[^<>]*>|\$\w+|%\w+%/g;
const NUMBER = /^[-+]?(?:0x[\da-f]{1,8}|\d[\d_.,]*)$/i;
/** Many passwords are such a number, and no count is named like them. */
const PASSWORD_NUMBER = /^\d{6,}$/;
const PASSWORD_NAME = /pass|pwd|[^!-~]/i;
const TYPE =
  /^(?:str(?:ing)?|char|text|varchar|number|int(?:eger)?|float|double|bool(?:ean)?|bytes?|any|object|unknown|never|void|null|nil|none|undefined|true|false|required|optional)$/i;
/** `parse(`, `process.env`, `items[`, `Option<`, `std::env`, `self->key` */
const EXPRESSION = /^[a-z_$][\w$]*(?:[([<]|(?:\??\.|::|->)[a-z_$#[])/i;
const OPERATOR = /^(?:[a-z]:[\\/]|[{}[\]()<>!&|?:*+\-~^%$=.,;/\\]|@\w)/i;
/** `"PWD": "/home/ann"` */
const FOLDER = /^(?:[/~.]|[a-z]:[\\/])/i;
/** No name in code looks like this. */
const RANDOM = /(?=[a-z]*\d)(?=\d*[a-z])[a-z\d]{16}/i;
const WORD = /^[a-z_]+$/i;
const CREDENTIAL = /\d|[a-z]{20}|\w=+$/i;

/** Whether a credential follows `Bearer`, and not just the next word. */
export const isBearerCredential = (text: string): boolean =>
  CREDENTIAL.test(text.replace(INSERTED, "").replace(PLACEHOLDER, ""));

/** Of quoted text, which is a value and no code. */
export function isSecretText(name: string, value: string): boolean {
  if (/^pwd$/i.test(name) && FOLDER.test(value)) return false;
  const rest = value.replace(/^\s*bearer(?:\s+|$)/i, "").replace(INSERTED, "");
  // What a program completes is at most the beginning of a secret.
  if (rest !== value) return isBearerCredential(rest);
  return /[^\s:;,.•*…]/.test(value.replace(PLACEHOLDER, ""));
}

/** Of text without quotes. */
export function isSecretValue({ name, value, isAssigned, endsLine }: NamedText): boolean {
  if (PASSWORD_NUMBER.test(value)) return PASSWORD_NAME.test(name);
  // What belongs to the sentence or the code around it.
  const word = value.replace(/[.,;:!?)\]}]+$/, "");
  // Not even a number's sign is left, or a text that no password is written in.
  if (word === "" || /^[^!-~]/.test(word) || NUMBER.test(word) || TYPE.test(word)) return false;
  if (EXPRESSION.test(value) || OPERATOR.test(value)) return RANDOM.test(value.split("(", 1)[0] ?? "");
  if (!WORD.test(word)) return !/^[\w-]+:$/.test(value);
  const isRepeated = word.toLowerCase().includes(name.replace(/^[-_]/, "").toLowerCase());
  return !isRepeated && (isAssigned || (endsLine && !/[,;)\]}]$/.test(value)));
}
