/** Rules that full-text searches share. Terms hold only letters and digits, so they cannot leave their quotes. */

export const matchAny = (terms: readonly string[]): string => terms.map((term) => `"${term}"`).join(" OR ");

/**
 * How much of a query each candidate holds, from 0 to 1. A term counts the less the more candidates have it.
 * With `enough`, that many terms of a long query count as all of it, and more of them give a score above 1.
 */
export function shareScores(
  terms: readonly string[],
  candidates: readonly ReadonlySet<string>[],
  enough = Infinity,
): number[] {
  const weighted = terms.map((term) => {
    const found = candidates.filter((has) => has.has(term)).length;
    return { term, found, weight: Math.log(1 + candidates.length / Math.max(1, found)) };
  });
  const weightOf = (some: typeof weighted) => some.reduce((sum, { weight }) => sum + weight, 0);
  const known = weighted.filter(({ found }) => found > 0);
  const most = enough === Infinity ? Infinity : (enough * weightOf(known)) / Math.max(1, known.length);
  const whole = Math.min(weightOf(weighted), most);
  return candidates.map((has) => weightOf(weighted.filter(({ term }) => has.has(term))) / whole);
}
