import { comparableMemoryContent, memoryTextOverlap } from "../digitalCompanion/memory/rules.ts";
import { memoryRedaction, redactSecrets } from "../text/redaction.ts";

const MAX_STATEMENTS = 5;
const MAX_READ_LENGTH = 20_000;
const MAX_STATEMENT_LENGTH = 1000;

/** Words with which people ask to remember something. */
const REMEMBER = /\b(?:remember|keep in mind)\b|记住|牢记|覚えて|기억/i;

/** Words with which they state something that is meant to last. They are some of many. */
const LASTING =
  /\b(?:always|never|from now on|prefers?|by default)\b|以后|今后|从现在起|总是|从不|一律|永远|偏好|喜欢|默认|今後|これからは|次回から|次からは|常に|好み|앞으로|다음부터|이제부터|항상|선호/i;

/** Words with which people end or change what has held until then. A rule that is learned must also be unlearned. */
const CHANGING = new RegExp(
  String.raw`\b(?:any ?more|(?<!\b(?:get|mak(?:e|ing))\b.{0,30})any longer(?! than)|no longer(?! than)|no more(?! than)|stop \w+ing|instead of .*\bnow|now\b.* instead)\b` +
    String.raw`|\b(?:drop|cancel|forget|ignore) (?:the|that|this|our) (?:\w+ ){0,3}rule\b|\b(?:forget about|ignore what (?:I|we))\b` +
    // "I have changed the table" and "Mia has left a note" tell what was done.
    String.raw`|(?<!\b(?:I|you|files?|documents?|tables?|lines?|meeting) )\b(?:has|have) (?:left(?! (?:an?|some|out|comments?|notes?)\b)|retired|resigned|quit|changed|ended|expired|taken over|been (?:replaced|dropped|cancell?ed|abolished|raised|reduced))\b` +
    String.raw`|\bleft the (?:company|firm|team|department)\b|\bis our new\b|\bgo(?:es)? to .*\bnow\b|\bfrom \w+ on(?:wards?)?\b` +
    "|不再|(?:别|无需|不(?:用|要|必|需要?))再|(?:别|不(?:用|要|必|需要?))(?!忘)[^，。！？；]{1,15}了|停止|作废|废止|离职|辞职|退休|离开了?公司|改由|取消[^，。]{0,10}(?:规则|规定)|(?:规则|规定)[^，。]{0,4}取消" +
    "|(?<!把[^，。]{0,12})(?:换|改)(?:成|为|人)[^，。！？；]{0,12}了|从(?!第)[^，。]{1,8}起" +
    "|もう(?!少し|一|ちょっと)[^。]{0,20}(?:ない|なく|不要|やめ|必要ありません)|不要にな|な(?:くて|いで)(?:も)?(?:いい|よい|良い|結構|よくなり)|ないことにな|(?:やめ|中止し)てください|廃止|退職|辞め|(?:担当|規則|ルール)[^。]{0,10}変わ" +
    String.raw`|더\s*이상|이제[^.]{0,20}(?:지\s*않|마세요|마십시오|말아|필요\s*없)|지\s*않아도\s*(?:됩|돼|되)|그만(?!큼|한)|중단|폐지|퇴사|(?:담당|규칙)[^.]{0,10}바뀌`,
  "i",
);

export const endsRule = (statement: string): boolean => CHANGING.test(statement);

/** What happens again and again is how things are done, whether or not somebody asks to remember it. */
const WEEKDAY = "(?:mon|tues|wednes|thurs|fri|satur|sun)day";
const CUSTOMARY = new RegExp(
  String.raw`\b(?:${WEEKDAY}s|(?:every|each) (?:${WEEKDAY}|(?:other |second )?(?:day|week|month|quarter|year))|usually|normally|generally|as a rule)\b` +
    "|(?:每(?:到|逢)?|都(?:是|在)?)(?:周|星期|礼拜)[一二三四五六日天末]|每(?:天|次|个?(?:月|季度?|年))|通常|平时|惯例" +
    "|毎(?:週|月|年|日|回)|いつも|普段|(?<![가-힣])(?:매(?:주|월|달|년|일|번)|보통|평소)|요일마다",
  "i",
);

/** Whether it holds from now on. The end of a rule does as long as the rule itself. */
export const isLasting = (statement: string): boolean =>
  [LASTING, CUSTOMARY, CHANGING].some((words) => words.test(statement));

/** Whoever is only called isn't part of what is said. */
const CALLED = /^(?:\s*\/formal)?(?:\s*\[@?[^\]\n]{1,100}\]\(mention:[^)\n]{1,200}\))+[\s,，:：]*/gm;
const MENTION = /\[(@?[^\]\n]{1,100})\]\(mention:[^)\n]{1,200}\)/g;

/** "Dr. Berg" and "z. B." go on. */
const SENTENCE_END =
  /(?<=[。！？；\n])|(?<=[!?])\s|(?<=(?<!(?:^|[^\p{L}])(?:\p{L}|Dr|Mr|Mrs|Ms|Prof|St|Nr|No|ca|bzw|vs))\.)\s/u;

/** What looks like a credential is in none of them. */
function partsOf(text: string, separator: string | RegExp): string[] {
  // As a whole: a private key has many lines, and only the first says what it is.
  return redactSecrets(text.slice(0, MAX_READ_LENGTH), memoryRedaction)
    .replace(CALLED, "")
    .replace(MENTION, "$1")
    .split(separator)
    .map((part) => part.trim())
    .filter((part) => part !== "" && !part.includes(memoryRedaction.mask));
}

const soundsLasting = (sentence: string): boolean =>
  !/[?？]$/.test(sentence) && (REMEMBER.test(sentence) || isLasting(sentence));

/** How much of a sentence stands in what was quoted, or the other way round. */
const SAME_SENTENCE = 0.75;
const MIN_QUOTED_LENGTH = 4;

/**
 * What a message says that is meant to last, word for word: the sentences that an employee who has read it has `quoted`,
 * and those that sound so, as not every model quotes them.
 */
export function lastingStatements(message: string, quoted: readonly string[] = []): string[] {
  const isLong = (text: string) => text.length >= MIN_QUOTED_LENGTH;
  const quotations = quoted.map(comparableMemoryContent).filter(isLong);
  const isQuoted = (sentence: string) => {
    const said = comparableMemoryContent(sentence);
    return isLong(said) && quotations.some((each) => memoryTextOverlap(said, each) >= SAME_SENTENCE);
  };
  const sentences = partsOf(message, SENTENCE_END);
  const chosen = new Set(
    [...sentences.filter(isQuoted), ...sentences.filter(soundsLasting)].slice(0, MAX_STATEMENTS),
  );
  return [...chosen]
    .toSorted((one, other) => sentences.indexOf(one) - sentences.indexOf(other))
    .map((sentence) => sentence.slice(0, MAX_STATEMENT_LENGTH).toWellFormed());
}

/** The statements that somebody has shared, one on each line. */
export const sharedStatements = (shared: string): string[] => partsOf(shared, "\n").slice(0, MAX_STATEMENTS);
