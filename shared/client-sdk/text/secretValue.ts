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
  /** What stands before the name, as far as it is known. */
  readonly before?: string;
}

/** Where a program puts a value in; one that holds quotes itself may seem to be cut. */
const INSERTED = /\$\{[^{}]*(?:\}|$)|\{\{[^{}]*\}\}/g;
const PLACEHOLDER = /<[^<>]*>|\$\w+|%\w+%/g;
const NUMBER = /^[-+]?(?:0x[\da-f]{1,8}|\d[\d_.,]*)$/i;
/** Many passwords are such a number, and no count is named like them. */
const PASSWORD_NUMBER = /^\d{6,}$/;
const PASSWORD_NAME = /pass|pwd|[^ -~]/i;
const TYPE =
  /^(?:str(?:ing)?|char|text|varchar|number|int(?:eger)?|float|double|bool(?:ean)?|bytes?|any|object|unknown|never|void|null|nil|none|undefined|true|false|required|optional)$/i;
/** `parse(`, `process.env`, `items[`, `Option<`, `std::env`, `self->key` */
const EXPRESSION = /^[a-z_$][\w$]*(?:[([<]|(?:\??\.|::|->)[a-z_$#[])/i;
const OPERATOR = /^(?:[a-z]:[\\/]|[{}[\]()<>!&|?:*+\-~^%$=.,;/\\]|@\w)/i;
/** `"PWD": "/home/ann"` */
const FOLDER = /^(?:[/~.]|[a-z]:[\\/])/i;
/** `?access_token=`, `&token=`, `--db-password=` */
const QUERY_OR_OPTION = /(?:[?&]|(?<![^\s"'`(])--?)[\w.-]*$/;
/** The line's or the option's start, then only capitals: `DB_PASSWORD=`, as settings of programs are named. */
const VARIABLE = /(?:^|[\s"'`])[A-Z\d_]*$/;
/** What programs put in, or compute. */
const COMPUTED = /^[${<([`]|\(/;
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

/** Whether the value stands where people and programs write values, and nobody writes code. */
function isPlainText({ name, isAssigned, endsLine, before }: NamedText): boolean {
  if (/[^ -~]/.test(name)) return true;
  if (before !== undefined && isAssigned)
    return (
      QUERY_OR_OPTION.test(before) ||
      (/^[A-Z\d_-]+$/.test(name) && VARIABLE.test(before)) ||
      // `Uid=ann;Pwd=!x1`
      (/^[A-Z]/.test(name) && before.endsWith(";"))
    );
  // "Password: !x1"
  return endsLine && /^[A-Z][a-z]/.test(name);
}

/** Of text without quotes. */
export function isSecretValue(text: NamedText): boolean {
  const { name, value, isAssigned, endsLine } = text;
  const isPlain = isPlainText(text);
  // What belongs to the sentence or the code around it.
  const word = value.replace(/[.,;:!?)\]}]+$/, "");
  if (PASSWORD_NUMBER.test(word)) return isPlain || PASSWORD_NAME.test(name);
  if (isPlain && /^\d{4,5}$/.test(word)) return PASSWORD_NAME.test(name);
  // Not even a number's sign is left, a comment begins, or a text that no password is written in.
  if (/^#*$/.test(word) || /^[^!-~]/.test(word) || NUMBER.test(word) || TYPE.test(word)) return false;
  if (EXPRESSION.test(value) || OPERATOR.test(value))
    return (
      RANDOM.test(value.split("(", 1)[0] ?? "") ||
      (isPlain && /\d/.test(value) && !COMPUTED.test(value) && !/[,)\]}]$/.test(value))
    );
  if (!WORD.test(word)) return !/^[\w-]+:$/.test(value);
  const isRepeated = word.toLowerCase().includes(name.replace(/^[-_]/, "").toLowerCase());
  return !isRepeated && (isAssigned || (endsLine && !/[,;)\]}]$/.test(value)));
}
