const isQuote = (character: string | undefined) => character === '"' || character === "'";
const isBlank = (character: string | undefined) => character !== undefined && /\s/.test(character);

/**
 * For each "]" that an inline link's destination follows, the index behind the link's ")": negative when the
 * destination stands between "<" and ">". 0 everywhere else. Reads the text once, from its end.
 */
export function markdownInlineLinkEnds(text: string): Int32Array {
  const ends = new Int32Array(text.length);
  /** Where a link ends whose destination stops here: at ")", or before a title. */
  const closes = new Int32Array(text.length);
  // The nearest of each behind the position.
  let [stop, angle, quote, titleEnd] = [-1, -1, -1, 0];
  for (let at = text.length - 1; at >= 0; at -= 1) {
    const [character, next] = [text[at], text[at + 1]];
    if (isQuote(character)) {
      titleEnd = quote >= 0 && text[quote + 1] === ")" ? quote + 2 : 0;
      quote = at;
    } else if (character === ")") {
      closes[at] = at + 1;
      stop = at;
    } else if (character === ">") {
      angle = at;
    } else if (isBlank(character)) {
      if (isQuote(next)) closes[at] = titleEnd;
      else if (isBlank(next)) closes[at] = closes[at + 1] ?? 0;
      stop = at;
    } else if (character === "]" && next === "(") {
      const start = at + 2;
      const behind = text[angle + 1];
      const isAngled = text[start] === "<" && angle > start + 1 && (behind === ")" || isBlank(behind));
      if (isAngled) ends[at] = -(closes[angle + 1] ?? 0);
      else if (stop > start) ends[at] = closes[stop] ?? 0;
    }
  }
  return ends;
}
