const PICTURED =
  /^(?=\p{Emoji_Presentation}|\p{Emoji}\uFE0F)[\u2600-\u27BF\u2B50\u{1F300}-\u{1F64F}\u{1F680}-\u{1F6C5}\u{1F90C}-\u{1F9FF}]\uFE0F?$/u;

export const mayContainEmoji = (text: string): boolean => /\p{Emoji_Presentation}|\uFE0F/u.test(text);

/** The name of a grapheme's shipped image. Flags, skin tones and joined sequences are left to the font. */
export const emojiImageName = (grapheme: string): string | undefined =>
  PICTURED.test(grapheme) ? grapheme.codePointAt(0)?.toString(16) : undefined;
