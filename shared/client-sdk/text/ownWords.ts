const WORDS =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]|(?:(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}])[\p{L}\p{M}\p{N}])+/gu;

const wordsOf = (text: string): readonly string[] => text.normalize("NFKC").toLowerCase().match(WORDS) ?? [];

/**
 * Whether somebody has said all of a text: its words are theirs, in their order, though others may stand between
 * them. A model that shortens "remind me to call the factory tomorrow" to "Call the factory" adds nothing.
 */
export function isSaidIn(text: string, said: string): boolean {
  const words = wordsOf(text);
  let next = 0;
  for (const word of wordsOf(said)) if (word === words[next]) next += 1;
  return words.length > 0 && next === words.length;
}
