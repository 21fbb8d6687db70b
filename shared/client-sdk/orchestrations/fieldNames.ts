import { isUnsafeKey } from "../results/presentation.ts";

/** How a reference spells a field such as "Order number" or "金额（元）", whose signs would end it. */
export const spelledName = (name: string): string => name.trim().replace(/[^\p{L}\p{N}_-]+/gu, "_");

/** The fields that a reference can name, each with its spelling there. Of two that are spelled alike, the exact one counts. */
export function referableNames(names: readonly string[]) {
  const taken = new Set(names.filter((name) => name === spelledName(name)));
  return names.flatMap((name) => {
    const segment = spelledName(name);
    if (segment !== name && taken.has(segment)) return [];
    taken.add(segment);
    return /[\p{L}\p{N}]/u.test(segment) && !isUnsafeKey(segment) ? [{ name, segment }] : [];
  });
}

/** The field that a reference's segment means. */
export const findReferredName = (names: readonly string[], segment: string): string | undefined =>
  names.includes(segment) || !segment.includes("_")
    ? segment
    : names.find((name) => spelledName(name) === segment);
