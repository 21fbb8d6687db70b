/** England's, Scotland's and Wales's are written with letters that can't be seen. */
const FLAG = String.raw`\u{1f3f4}\u{e0067}\u{e0062}[\u{e0061}-\u{e007a}]{3}\u{e007f}`;
const INVISIBLE = new RegExp(
  String.raw`${FLAG}|[[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]--[\n\t]]`,
  "gv",
);
const HIDDEN_WORDS = new RegExp(String.raw`${FLAG}|\p{Default_Ignorable_Code_Point}{4,}`, "gv");
/** What joins emojis into one, or colours them. */
const IN_EMOJI =
  /^\ufe0f$|(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}]\ufe0f?)\u200d(?=\p{Extended_Pictographic})/u;

const isFlag = (sign: string) => sign.startsWith("\u{1f3f4}");

/** Shows each character that can't be seen as its code: nothing hides in the text or turns it around. */
export const visibleText = (text: string): string =>
  text.replaceAll("\r\n", "\n").replace(INVISIBLE, (sign, offset: number, whole: string) => {
    const around = sign === "\u200d" ? whole.slice(Math.max(0, offset - 3), offset + 3) : sign;
    return isFlag(sign) || IN_EMOJI.test(around) ? sign : `\\u{${sign.codePointAt(0)?.toString(16)}}`;
  });

/** Shows only several in a row, which may be words: emojis, Persian and mails are full of single ones. */
export const withoutHiddenWords = (text: string): string =>
  text.replace(HIDDEN_WORDS, (signs) => (isFlag(signs) ? signs : visibleText(signs)));
