/** Rules that full-text searches share. Terms hold only letters and digits, so they cannot leave their quotes. */

export const matchAny = (terms: readonly string[]): string => terms.map((term) => `"${term}"`).join(" OR ");

/**
 * How much of a query each candidate holds, from 0 to 1. A term counts the less the more candidates have it.
 */
export function shareScores(terms: readonly string[], candidates: readonly ReadonlySet<string>[]): number[] {
  const weighted = terms.map((term) => {
    const frequency = Math.max(1, candidates.filter((has) => has.has(term)).length);
    return { term, weight: Math.log(1 + candidates.length / frequency) };
  });
  const weightOf = (some: typeof weighted) => some.reduce((sum, { weight }) => sum + weight, 0);
  const whole = weightOf(weighted);
  return candidates.map((has) => weightOf(weighted.filter(({ term }) => has.has(term))) / whole);
}
