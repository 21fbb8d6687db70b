import type { HomeFolderKind } from "../homeFolders/consent.ts";

/** What the daily brief makes of the names of files. Contents are never read. */

/** How many files of one folder the interest profile looks at. */
export const TODAY_BRIEF_PROFILE_FILES_PER_FOLDER = 24;

const DOCUMENT =
  /\.(?:csv|docx?|dps|et|key|md|markdown|numbers|odp|ods|odt|ofd|pages|pdf|pptx?|rtf|txt|wps|xls[mx]?)$/i;

/** Whether the name is that of a work document, rather than of a picture, a download or a program's file. */
export const isTodayBriefDocumentFile = (name: string): boolean => DOCUMENT.test(name);

export interface NamedFile {
  readonly name: string;
  readonly relativePath: string;
}

/** Documents that come back every month, such as "report-2026-03.xlsx" and its neighbours. */
export interface RecurringFileSeries {
  readonly folder: HomeFolderKind;
  /** The common path, with "{month}" in place of each date. */
  readonly pattern: string;
  /** As in "2026-03", in order. */
  readonly months: readonly string[];
}

const MIN_MONTHS = 3;
const MAX_MONTHS = 12;
const MAX_SERIES = 20;
const MAX_PATTERN_LENGTH = 320;

const MONTH_NAMES = "jan feb mar apr may jun jul aug sep oct nov dec".split(" ");

/** "2026-03", "202603", "2026年3月" and "March 2026"; a day that follows belongs to the date. */
const DATE = new RegExp(
  [
    String.raw`(?<!\d)(?<year>20\d\d)(?:[-_. ]?(?<month>0[1-9]|1[0-2])|[年년] ?(?<plain>1[0-2]|0?[1-9])[月월])(?:[-_. ]?(?:0[1-9]|[12]\d|3[01])(?!\d))?(?!\d)`,
    String.raw`(?<![a-z])(?<name>${MONTH_NAMES.join("|")})[a-z]{0,6}[-_. ]?(?<namedYear>20\d\d)(?!\d)`,
  ].join("|"),
  "gi",
);

function monthOf(groups: Readonly<Record<string, string | undefined>>): string {
  const { year, month, plain, name, namedYear } = groups;
  const number = month ?? plain ?? MONTH_NAMES.indexOf(name?.toLowerCase() ?? "") + 1;
  return `${year ?? namedYear}-${String(number).padStart(2, "0")}`;
}

export function summarizeTodayBriefMonthlyFiles(
  files: readonly NamedFile[],
  folder: HomeFolderKind,
): RecurringFileSeries[] {
  const monthsByPattern = new Map<string, Set<string>>();
  for (const { name, relativePath } of files) {
    if (!isTodayBriefDocumentFile(name)) continue;
    const dates = [...relativePath.matchAll(DATE)];
    const last = dates.at(-1)?.groups;
    const pattern = relativePath.replace(DATE, "{month}");
    if (!last || pattern.length > MAX_PATTERN_LENGTH) continue;
    const months = monthsByPattern.get(pattern) ?? new Set();
    monthsByPattern.set(pattern, months.add(monthOf(last)));
  }
  return [...monthsByPattern]
    .map(([pattern, months]) => ({ folder, pattern, months: [...months].sort().slice(-MAX_MONTHS) }))
    .filter(({ months }) => months.length >= MIN_MONTHS)
    .slice(0, MAX_SERIES);
}

/** At most `wanted` different positions below `count`, spread evenly. */
export function todayProfileSourceOffsets(count: number, wanted: number): number[] {
  const length = Math.min(count, wanted);
  return Array.from({ length }, (_, index) => Math.floor((index * count) / length));
}
