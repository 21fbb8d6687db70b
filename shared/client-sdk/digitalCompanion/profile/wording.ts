/** Text as the profile's checks compare it, in the four languages of the product. */

/** Makes quotes findable that differ from their source only in width or white space. */
export const comparable = (text: string): string => text.normalize("NFKC").replace(/\s+/g, " ").trim();

const ENDS = /[。！？!?；;\r\n]/;
const ENDS_AND_PERIODS = /[。！？!?；;\r\n]|\.(?=\s|$)/;

export const sentencesOf = (text: string, atPeriods = false): string[] =>
  text.split(atPeriods ? ENDS_AND_PERIODS : ENDS);

const COUNTERPARTS: readonly (readonly [RegExp, string])[] = [
  [/([与和同跟向][^。！？；，,\r\n]{0,24}?)(?:负责人员|负责人)/g, "$1协作方"],
  // In "to lead the team" it is a verb.
  [
    /\b((?:with|to(?! lead\b))(?: the)?(?: [\p{L}\p{N}'’-]+){0,4}?) lead\b(?! (?:an?|the|my|our|their|this|that)\b)/giu,
    "$1 colleague",
  ],
  [/(?:担当者|責任者|主導者)(?=[^。！？；\r\n]{0,12}?(?:と(?!して|な)|へ))/g, "協力相手"],
  [/(?:담당자|책임자|주도자)(?=와|과|에게)/g, "협업 상대"],
];

/** Whom the member works with is not thereby who leads the member. */
export const neutralizeLeadWording = (text: string): string =>
  COUNTERPARTS.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text);

export const toFirstPerson = (text: string): string =>
  text
    .replace(/[你您]/g, "我")
    .replace(/\byou\b/gi, "I")
    .replaceAll("あなた", "私")
    .replaceAll("당신은", "저는");

const DATE = /(?<!\d)(\d{4})(?:[-/.]|\s?[年년]\s?)(\d{1,2})(?:[-/.]|\s?[月월]\s?)(\d{1,2})(?!\d)/g;

/** Every date that the text names, as YYYY-MM-DD. */
export const datesIn = (text: string): Set<string> =>
  new Set(
    Array.from(text.matchAll(DATE), ([, year, month = "", day = ""]) =>
      [year, month.padStart(2, "0"), day.padStart(2, "0")].join("-"),
    ),
  );

/** Midnight UTC of the only date in the text, if there is exactly one and the calendar has it. */
export function singleDateInText(text: string): number | undefined {
  const [date, ...others] = datesIn(text);
  const time = Date.parse(date ?? "");
  const isOnly = others.length === 0 && Number.isFinite(time);
  return isOnly && new Date(time).toISOString().startsWith(date ?? "") ? time : undefined;
}
