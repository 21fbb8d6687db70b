import type { StructuredHistoryEntry } from "../../workbench/history.ts";
import type { TodayHomeToolInput } from "./ports.ts";

/**
 * Whether the member has asked for an action. What the agent reads (to-dos, moments, files, web pages) is
 * written by others and may ask for anything; only the member's words in this turn can.
 */

/** Both, in any order. */
const both = (one: string, other: string) => new RegExp(`^(?=.*(?:${one}))(?=.*(?:${other}))`, "is");

const TIME = String.raw`\d|[一二三四五六七八九十两半]\s?[点點时時个個分小]|今[天晚]|明[天早晚日]|后天|[上下]午|周[一二三四五六日天]|\b(?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|noon|midnight|half|quarter|today|tonight|tomorrow|morning|afternoon|evening|\w+day)\b|내일|오[전후]|아침|저녁`;
const CHANGE = String.raw`改|换|调|设|定|推迟|提前|关(?:掉|闭|了)|停|取消|不(?:要|用|再)|别|开(?:启|始)|恢复|\b(?:change|move|set|switch|turn|stop|off|on|cancel|start|resume|no more)\b|変更|変え|設定|止め|停止|オフ|オン|바꿔|변경|설정|중지|꺼|켜`;
const BRIEF = String.raw`简报|早报|晚报|日报|\b(?:briefs?|briefing|editions?|digest)\b|ブリーフ|朝刊|夕刊|브리핑|조간|석간`;
const PREFERENCE = String.raw`少(?:看|推|来|放|说|写|发|给|一?点|些)|多(?:看|推|来|放|说|写|发|给|一?点|些)|减少|增加|关注|不感兴趣|不(?:想|要|用|再)|别(?:再)?|只(?:看|要|留)|\b(?:fewer|less|more|follow|unfollow|avoid|skip|stop|without|only|prefer|no more|not interested|don'?t)\b|減らし|増やし|フォロー|不要|いらない|だけ|줄여|늘려|팔로우|관심|그만|빼|만 `;

const REQUESTS = {
  reminder: new RegExp(
    String.raw`提醒|闹钟|叫我|喊我|通知我|别(?:让我)?忘|不要忘|记得|催我|remind|\balarm|forget|wake me|notify me|ping me|nudge me|リマイン|思い出させ|忘れない|通知して|アラーム|起こして|알림|리마인|잊지|깨워|(?:${TIME}).*(?:告诉我|tell me|知らせ|教えて|알려)|tell me (?:at|in|when|to)\b`,
    "is",
  ),
  cards: new RegExp(
    String.raw`${PREFERENCE}|隐藏|优先|置顶|重新显示|恢复|\b(?:hide|unhide|restore|prioriti[sz]e|pin|on top|show \w+ again)\b|非表示|隠し|再表示|優先|숨[기겨]|우선|다시 (?:보|표시)`,
    "is",
  ),
  brief: new RegExp(PREFERENCE, "is"),
  schedule: both(BRIEF, `${TIME}|${CHANGE}`),
  approve:
    /同意|批准|通过|批了|办理|准了|提交|\b(?:approve|accept|submit|sign off|agree)|承認し|同意|提出|승인|동의|제출/i,
  reject:
    /拒绝|驳回|退回|不同意|不批|打回|\b(?:reject|refuse|decline|return it)|send (?:it )?back|却下|差し戻|拒否|반려|거절|거부/i,
  process:
    /处理|办理|转办|转交|转给|加签|委托|传阅|抄送|撤回|催办|\b(?:handle|process|forward|transfer|delegate|withdraw)|処理|転送|委任|回付|取り下げ|처리|전달|위임|회수/i,
  authorize:
    /待办|审批|授权|登录|流程|连接|to-?dos?\b|approv|authori[sz]|sign in|log ?in|workflow|connect|承認|認証|ログイン|申請|タスク|할 일|결재|승인|인증|로그인/i,
  autoApproval: both(
    "审批|批准|同意|规则|approv|\\brules?\\b|承認|ルール|승인|결재|규칙",
    `自动|规则|auto|\\brules?\\b|自動|ルール|자동|규칙|${CHANGE}`,
  ),
} as const;

export type RequestedAction = keyof typeof REQUESTS;

const QUESTION = /[?？][\s"”」』)）]*$|(?:吗|呢|ますか|ですか|까요)[。.]?\s*$/;
const YES =
  /^(?:好的?|行|可以|是的?|对|嗯|要|确认|没问题|设吧|就这样|yes|yep|yeah|sure|ok(?:ay)?|please(?: do)?|do it|go ahead|confirm(?:ed)?|はい|お願いします?|いいよ|うん|네|예|응|좋아요?|그래요?|부탁해요?)(?:[\s,，、.。!！~]|$)/i;
const NO =
  /^(?:不用|不要|不必|算了|别|取消|不$|不[,，。]|no\b|nope|never ?mind|cancel|いいえ|いや|結構|やめ|아니|됐|취소)/i;

/** Somebody else's words, which the member only hands on. */
const QUOTED = /```[\s\S]*?```|^\s*>.*$|“[^”]*”|「[^」]*」|『[^』]*』|"[^"\n]*"/gm;

const ownWords = (text: string) => text.replace(QUOTED, " ");

const lastSentence = (text: string) =>
  text
    .trim()
    .split(/(?<=[。！？!?\n])\s*/u)
    .at(-1) ?? "";

const isConversation = (entry: StructuredHistoryEntry) =>
  entry.kind === "user-message" || entry.kind === "agent-message" || entry.kind === "tool";

const asks = (entry: StructuredHistoryEntry | undefined) =>
  (entry?.kind === "agent-message" && QUESTION.test(entry.text.trim())) ||
  (entry?.kind === "tool" && entry.toolCall.awaitingUserInput === true);

/** How many questions back a request may lie that the answers only complete. */
const MAX_QUESTIONS = 3;

/** The member's words that the turn rests on: an answer takes up the request that the question was about. */
export function requestWords({ prompt, history }: Pick<TodayHomeToolInput, "prompt" | "history">): string {
  const words = [ownWords(prompt)];
  if (NO.test(prompt.trim())) return words.join("\n");
  const entries = history.filter(isConversation);
  let isAgreement = YES.test(prompt.trim());
  for (let asked = 0; asked < MAX_QUESTIONS && asks(entries.at(-1)); asked += 1) {
    const question = entries.pop();
    if (isAgreement && question?.kind === "agent-message") words.push(lastSentence(question.text));
    while (entries.length > 0 && entries.at(-1)?.kind !== "user-message") entries.pop();
    const earlier = entries.pop();
    if (earlier?.kind !== "user-message") break;
    words.push(ownWords(earlier.text));
    isAgreement = YES.test(earlier.text.trim());
  }
  return words.join("\n");
}

const MIN_PAGE_TEXT = 4;
const MAX_DEPTH = 6;

function* textsIn(value: unknown, depth = 0): Generator<string> {
  if (typeof value === "string") {
    if (value.trim().length >= MIN_PAGE_TEXT) yield value.trim();
  } else if (typeof value === "object" && value !== null && depth < MAX_DEPTH) {
    for (const each of Object.values(value)) yield* textsIn(each, depth + 1);
  }
}

/** A button of the page may quote what it stands on: the card's next step, the moment's title. */
export function withoutPageTexts(
  words: string,
  { cards, selected, currentMoment }: TodayHomeToolInput["context"],
): string {
  const card = selected && cards.find(({ id }) => id === selected.id);
  const texts = [...textsIn([selected, card, currentMoment])].sort((one, other) => other.length - one.length);
  return texts.reduce((rest, text) => rest.replaceAll(text, " "), words);
}

/** What can't be undone takes a plain demand: to ask whether to approve something approves nothing. */
const GRAVE: readonly RequestedAction[] = ["approve", "reject", "process"];
const DELIBERATION =
  /[?？吗]|是否|要不要|该不该|应不应|还是|建议|分析|\b(?:whether|should i|recommend|analy[sz]e|advise)\b|かどうか|べき|分析|おすすめ|할까|여부|분석|권장/i;

export function isRequested(action: RequestedAction, words: string): boolean {
  if (!GRAVE.includes(action)) return REQUESTS[action].test(words);
  return words
    .split(/(?<=[。！？!?；;\n])|(?<=\.)\s/u)
    .some((sentence) => REQUESTS[action].test(sentence) && !DELIBERATION.test(sentence));
}

export const isAgreement = (prompt: string): boolean => YES.test(prompt.trim());
export const isRefusal = (prompt: string): boolean => NO.test(prompt.trim());

const EVERY = /全部|所有|都(?:同意|通过|批|退|驳)|\b(?:all|every|both)\b|すべて|全て|全部|모두|전부/i;

/** Pairs of signs of Chinese, Japanese and Korean, and words of other languages. */
const partsOf = (text: string) =>
  (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).flatMap((word) =>
    /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u.test(word)
      ? Array.from({ length: word.length - 1 }, (_, at) => word.slice(at, at + 2))
      : word.length > 2
        ? [word]
        : [],
  );

const COMMON = new Set(
  partsOf(
    "同意批准通过审批提交拒绝驳回退回待办处理申请流程 approve accept submit reject the and for this that request please",
  ),
);

/** Whether the words name something of this title, or everything there is. */
export function namesTitle(words: string, title: string): boolean {
  if (EVERY.test(words)) return true;
  const said = new Set(partsOf(words));
  return partsOf(title).some((part) => said.has(part) && !COMMON.has(part));
}
