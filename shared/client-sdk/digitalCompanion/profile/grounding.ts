import { classifyEventDetail, classifyTemporaryDetail, type ProfileTextOptions } from "./details.ts";
import { profileEntryEvidence, type DerivedEvidence } from "./evidence.ts";
import { keptEntries, type MemoryProfile, type ProfileEntry, type SourceOrigin } from "./profile.ts";
import { datesIn, neutralizeLeadWording, sentencesOf, toFirstPerson } from "./wording.ts";

const MAX_STATEMENT = 320;

/** What a date says for good about the member. */
const LASTING_DATE =
  /\b(?:born|birthday|since|joined|started|founded|graduated|married)\b|出生|生日|入职|加入|毕业|成立|结婚|自|起|截至|生まれ|誕生日|入社|卒業|から|태어|생일|입사|졸업|부터/i;

/** Whether the text names dates, and its statements about the member name each of them too. */
export function profileDatesSupported(
  text: string,
  entries: readonly ProfileEntry[],
  { dateContext = LASTING_DATE }: ProfileTextOptions = {},
): boolean {
  const dates = datesIn(text);
  const isMisplaced = (sentence: string) => datesIn(sentence).size > 0 && !dateContext.test(sentence);
  if (dates.size === 0 || sentencesOf(text).some(isMisplaced)) return false;
  const known = entries
    .filter(({ category }) => category === "basic" || category === "work" || category === "relationship")
    .flatMap((entry) => [entry.text, ...entry.evidence.map(({ quote }) => quote)]);
  const knownDates = datesIn(known.join("\n"));
  return [...dates].every((date) => knownDates.has(date));
}

const RESPONSIBILITY =
  /我[^。！？；，,]{0,12}(?:负责(?!人)|主导|牵头|分管)|^\s*(?:负责(?!人)|主导|牵头)|\bI(?:'m| am| are)? (?:\w+ )?(?:responsible for|in charge of|lead|own|head|manage)\b|私[^。！？；]{0,20}(?:担当|責任|主導)|(?:저는|제가|나는)[^.!?]{0,20}(?:담당|책임|주도)/i;

/** Claims that a statement may only make if its evidence does too. */
const CLAIMS: readonly RegExp[] = [
  RESPONSIBILITY,
  /\b(?:manager|director|engineer|designer|founder|CEO|CTO|analyst|consultant)\b|经理|总监|工程师|设计师|创始人|顾问|マネージャー|部長|エンジニア|デザイナー|매니저|부장|엔지니어|디자이너/i,
  /\b(?:works? (?:at|for)|employed (?:at|by))\b|就职|任职|供职|勤務|근무/i,
];

const claimsOf = (text: string) => {
  const claiming = toFirstPerson(neutralizeLeadWording(text));
  return CLAIMS.filter((claim) => sentencesOf(claiming).some((sentence) => claim.test(sentence)));
};

export function workClaimsSupported(text: string, evidence: readonly DerivedEvidence[]): boolean {
  const backed = new Set(
    evidence.flatMap(({ quote, personalDocumentFact = "" }) => [
      ...claimsOf(quote),
      ...claimsOf(personalDocumentFact),
    ]),
  );
  return claimsOf(text).every((claim) => backed.has(claim));
}

const PREFERENCE =
  /\b(?:prefers?|likes?|loves?|favou?rites?|always|never|rather|hates?|dislikes?)\b|喜欢|偏好|习惯|总是|从不|讨厌|希望|好き|好み|いつも|嫌い|좋아|선호|항상|싫어/i;

/** Keeps the statements that rest on what the member said, wrote or confirmed, and that will still hold later. */
export function selectGroundedProfileEntries(
  profile: MemoryProfile,
  extraOrigins: readonly SourceOrigin[] = [],
  keepPreferences = false,
  options: ProfileTextOptions = {},
): ProfileEntry[] {
  const origins = new Map(
    [...(profile.sourceOrigins ?? []), ...extraOrigins].map(({ sourceId, origin }) => [sourceId, origin]),
  );

  /** A confirmed memory stands for itself; of a conversation it must be known where it came from. */
  const isGrounded = ({ evidence }: ProfileEntry) =>
    evidence.length > 0 &&
    evidence.every(({ sourceId }) => sourceId.startsWith("memory:") || origins.has(sourceId));

  function isLasting(entry: ProfileEntry): boolean {
    const { text } = entry;
    // A statement is no evidence for itself.
    const hasSupportedDates = profileDatesSupported(text, [{ ...entry, text: "" }], options);
    return (
      text.trim() !== "" &&
      text.length <= MAX_STATEMENT &&
      (hasSupportedDates || datesIn(text).size === 0) &&
      !classifyTemporaryDetail(text, options) &&
      !classifyEventDetail(text, false, options, hasSupportedDates)
    );
  }

  function isBacked(entry: ProfileEntry): boolean {
    const { category, text, evidence } = entry;
    const derived = profileEntryEvidence(entry, profile);
    const isDirect = derived.some(({ direct, userConfirmedMemory }) => direct || userConfirmedMemory);
    switch (category) {
      case "work":
        return workClaimsSupported(text, derived);
      case "interest":
        // One question shows no interest; two that came up independently do.
        return (
          isDirect || new Set(evidence.map(({ sourceId }) => origins.get(sourceId) ?? sourceId)).size > 1
        );
      case "relationship":
        return isDirect;
      case "preference":
        return keepPreferences || isDirect || evidence.some(({ quote }) => PREFERENCE.test(quote));
      case "basic":
        return true;
    }
  }

  return keptEntries(profile).filter(
    (entry) =>
      entry.publishedConclusion ||
      (entry.category === "work" && entry.projectContext) ||
      (isLasting(entry) && !options.isRejected?.(entry.text) && isGrounded(entry) && isBacked(entry)),
  );
}
