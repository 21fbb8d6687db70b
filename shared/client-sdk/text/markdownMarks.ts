/** Where the marks of Markdown emphasise, and where they are signs of the text. */
const LETTER = /[\p{L}\p{N}]/u;
const CHINESE = /[\u2E80-\u2FFF\u3001-\uA4CF\uAC00-\uD7AF\uF900-\uFAFF\uFE30-\uFE4F\uFF00-\uFFEF“”‘’…—]/;
const BEGINNING = /[（【「『《〈“‘]/;
const ENDING = /[，。！？；：、）】」』》〉”’…]/;
const PUNCTUATION = /[\p{P}\p{S}]/u;
/** Nothing is emphasised with as many: in "138****5678", they stand for digits. */
const MASK_LENGTH = 4;

const isSpace = (sign: string) => sign === "" || /\s/.test(sign);
const isPunctuation = (sign: string) => PUNCTUATION.test(sign) && !CHINESE.test(sign);
const isWestern = (sign: string) => LETTER.test(sign) && !CHINESE.test(sign);

/** Whether they multiply, stand for other signs, or are a name's. */
function areSigns(marks: string, before: string, after: string): boolean {
  if (marks.length >= MASK_LENGTH || (/[\\/]/.test(before) && /[./]/.test(after))) return true;
  // As in "see note (*)".
  if (/[([（]/.test(before) && /[)\]）]/.test(after)) return true;
  const isAfterBracket = /[)\]）]/.test(before);
  if (marks.length > 1) return isAfterBracket ? /\d/.test(after) : isWestern(before) && isWestern(after);
  return (
    before === "\\" ||
    (LETTER.test(after) && (isAfterBracket || LETTER.test(before))) ||
    (isAfterBracket && /[(（]/.test(after))
  );
}

export interface MarkRole {
  readonly opens: boolean;
  readonly closes: boolean;
}

/**
 * What `marks`, one or more "*" or "~~", do between the signs beside them, which are empty at the text's ends. Chinese
 * has no blanks between words, so its letters and punctuation don't hold marks back as others do.
 */
export function markRole(marks: string, before: string, after: string): MarkRole {
  // As in "**S**pecific", but not in "x**2".
  const isInWord = marks === "**" && /\p{L}/u.test(before) && /\p{L}/u.test(after);
  if (areSigns(marks, before, after)) return { opens: false, closes: isInWord };
  const opens =
    !isSpace(after) &&
    !ENDING.test(after) &&
    after !== ")" &&
    !(marks === "*" && after === ".") &&
    (!isPunctuation(after) || !isWestern(before));
  const closes =
    !isSpace(before) &&
    !BEGINNING.test(before) &&
    // As in "**Total:**500".
    (!isPunctuation(before) || /[:%\p{Sc}]/u.test(before) || !isWestern(after));
  return { opens, closes };
}
