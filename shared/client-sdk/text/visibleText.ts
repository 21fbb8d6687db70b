const INVISIBLE = /[[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]--[\n\t]]/gv;
/** What joins emojis into one, or colours them. */
const IN_EMOJI =
  /^\ufe0f$|(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}]\ufe0f?)\u200d(?=\p{Extended_Pictographic})/u;

/** Shows each character that can't be seen as its code: nothing hides in the text or turns it around. */
export const visibleText = (text: string): string =>
  text.replaceAll("\r\n", "\n").replace(INVISIBLE, (sign, offset: number, whole: string) => {
    const around = sign === "\u200d" ? whole.slice(Math.max(0, offset - 3), offset + 3) : sign;
    return IN_EMOJI.test(around) ? sign : `\\u{${sign.codePointAt(0)?.toString(16)}}`;
  });
