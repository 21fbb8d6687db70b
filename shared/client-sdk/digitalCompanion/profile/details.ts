/*
 * Classifies text by multilingual patterns, so that callers can keep passing events out of a
 * lasting profile. Implementation and operation details are judged sentence by sentence, and the
 * first sentence with a finding decides; event patterns look at the whole text. Each classifier
 * stores its result through one helper, under a key made of its purpose and the text, so a shared
 * map can serve them all.
 */
import { sentencesOf } from "./wording.ts";

/**
 * Tells what passes from what lasts: a profile remembers who the member is, not what they did to a server
 * this afternoon.
 */

export type TemporaryDetail =
  | "TEMPORARY_CONDITION"
  | "IMPLEMENTATION_OPERATION"
  | "BUSINESS_OPERATION"
  | "CONTROL_OPERATION"
  | "BRIEF_OPERATION"
  | "BRIEF_COMPARISON";
export type EventDetail = "SOURCE_SESSION_DETAIL" | "EVENT_CONTEXT" | "OPERATIONAL_DETAIL";

/**
 * The classifiers here read only the cache. The other two take effect when entries are selected:
 * dateContext replaces the default pattern for lasting dates, and isRejected is asked about each
 * statement that has to prove itself.
 */
export interface ProfileTextOptions {
  /** Classifications by text and purpose; pass one map for a whole pass over the same texts. */
  readonly cache?: Map<string, TemporaryDetail | EventDetail | undefined>;
  /** A date may stand only in a sentence that this matches. */
  readonly dateContext?: RegExp;
  /** Refuses further statements. */
  readonly isRejected?: (text: string) => boolean;
}

/**
 * This and OPERATION_TERM are global because countOf needs all matches. Don't call test on them: a
 * global pattern remembers its position between calls. The patterns used with test have no such
 * flag for that reason.
 */
const IMPLEMENTATION_TERM =
  /\b(?:API|endpoint|database|cache|container|branch|commit|pull request|stack trace|config(?:uration)? file|SQL|regex|log file)s?\b|接口|数据库|缓存|容器|分支|代码|日志|配置文件|字段|データベース|キャッシュ|ブランチ|コード|ログ|設定ファイル|데이터베이스|캐시|브랜치|코드|로그|설정 파일/gi;
const OPERATION_TERM =
  /\b(?:deploy|restart|roll(?:ed)? ?back|merge|rebase|debug|compile|reinstall|migrate|patch)(?:ed|d|ing|s|es)?\b|部署|重启|回滚|合并|调试|编译|重装|迁移|修复|デプロイ|再起動|ロールバック|マージ|デバッグ|배포|재시작|롤백|병합|디버그/gi;
const OPERATION_MARKER =
  /\b(?:just now|right now|currently running|step \d+)\b|正在(?:执行|运行)|刚刚|刚才|第.{1,3}步|たった今|実行中|방금|실행 중/i;
const STRONG_MARKER =
  /\b(?:HTTP [45]\d\d|exit code|segfault|null pointer|timeout error|(?:Type|Syntax|Reference)Error)\b|报错|错误码|エラーコード|오류 코드/i;
const TEMPORARY_CONDITION =
  /\b(?:temporar(?:y|ily)|for now|at the moment|until (?:it|this) is fixed)\b|暂时|临时|目前无法|一時的|とりあえず|임시|당분간/i;
const EXEMPT =
  /\b(?:always|usually|every (?:day|week|month)|for years)\b|长期|一直|通常|每[天周月]|いつも|普段|항상|평소/i;

const BUSINESS_OPERATION =
  /\b(?:approve|submit|pay|ship|cancel)(?:ed|s)? (?:the|this|that|an?) (?:order|invoice|request|expense|refund)\b|(?:审批|提交|支付|取消)了?(?:这|该|一)[个张笔份]?(?:订单|发票|申请|报销|退款)|(?:注文|請求書|申請)を(?:承認|提出|キャンセル)し|(?:주문|송장|신청)을 (?:승인|제출|취소)/i;
const CONTROL_OPERATION =
  /\b(?:click(?:ed|s)?|tap(?:ped|s)?|press(?:ed|es)?) (?:the|on|this)\b|点击|勾选|按下.{0,8}按钮|クリック|ボタンを押|클릭|버튼을 눌/i;
const BRIEF_SUBJECT = /\b(?:daily|today'?s?|morning|evening) brief\b|简报|早报|晚报|ブリーフ|브리핑/i;
const BRIEF_OPERATION =
  /\b(?:generat|refresh|regenerat|updat|open)(?:e[ds]?|ing|ed|s)?\b|生成|刷新|更新|打开|作成|開|생성|새로 고침/i;
const BRIEF_COMPARISON =
  /\b(?:than|compared (?:with|to)) (?:the )?(?:last|previous|yesterday'?s) brief\b|(?:比|与|和)(?:上次|上一份|昨天的?)简报|前回のブリーフ(?:より|と比べ)|(?:지난|이전) 브리핑(?:보다|과 비교)/i;

const SESSION_DETAIL =
  /\b(?:in|during) this (?:chat|conversation|session)\b|\b(?:asked|told) (?:you|the assistant)\b|(?:本次|这次|当前)(?:对话|会话|聊天)|让助手|この(?:会話|チャット)|이번 (?:대화|채팅)/i;
/**
 * The first pattern must stay first: classifyEventDetail picks it by index to run it on the text
 * without its "截至" dates.
 */
const EVENTS = [
  /\b(?:as of|by) (?:today|yesterday|\d{4}-\d{1,2}-\d{1,2})\b|截至|時点で|기준으로/i,
  /\b(?:yesterday|tomorrow|this (?:morning|afternoon|evening)|last night)\b|昨天|明天|今天(?:上午|下午|晚上)|今朝|昨日|明日|어제|내일|오늘 (?:아침|오후)/i,
  /\b(?:meeting|call|interview|flight) (?:at|on) \d|\d{1,2}[点:：]\d{0,2}.{0,6}(?:开会|会议|面试|航班)|\d{1,2}時.{0,6}(?:会議|面接)|\d{1,2}시.{0,6}(?:회의|면접)/i,
];
const OPERATIONAL = [
  /\b(?:ticket|issue|order|invoice) #?\d{3,}\b|(?:工单|订单|单号|任务)\s*#?\d{3,}|(?:チケット|注文)\s*#?\d{3,}|(?:티켓|주문)\s*#?\d{3,}/i,
  /\b(?:to-?do|remind me|follow up) (?:by|on|before|to)\b|待办|提醒我|リマインド|알려 ?줘/i,
  /\b\d{1,3}% (?:done|complete)\b|(?:完成|进度)了?\s*\d{1,3}%|進捗\s*\d{1,3}%|진행률\s*\d{1,3}%/i,
];
/**
 * Matches only a full numeric date, so "截至2024年5月1日" can be removed while "截至昨天" stays and still
 * counts as an event.
 */
const AS_OF_DATE = /截至\s*\d{4}\s*[-/.年]\s*\d{1,2}\s*[-/.月]\s*\d{1,2}\s*日?/g;

function cached<Detail extends TemporaryDetail | EventDetail>(
  { cache }: ProfileTextOptions,
  purpose: string,
  text: string,
  classify: () => Detail | undefined,
): Detail | undefined {
  // Whatever changes a result must be part of the purpose, as isSource and allowsAsOf are for
  // events; otherwise one variant would be answered with another's result.
  const key = `${purpose}\n${text}`;
  // Tested with has, since undefined is a stored result too: it means that nothing was found.
  if (cache?.has(key)) return cache.get(key) as Detail | undefined;
  const detail = classify();
  cache?.set(key, detail);
  return detail;
}

const countOf = (text: string, terms: RegExp) => text.match(terms)?.length ?? 0;

function implementationDetail(sentence: string): TemporaryDetail | undefined {
  const terms = countOf(sentence, IMPLEMENTATION_TERM);
  const operations = countOf(sentence, OPERATION_TERM);
  const hasMarker = OPERATION_MARKER.test(sentence);
  // An error marker is enough alone; otherwise it takes two terms in the same sentence.
  const isTechnical = STRONG_MARKER.test(sentence) || terms >= 2;
  if (TEMPORARY_CONDITION.test(sentence) && (isTechnical || (operations >= 2 && !EXEMPT.test(sentence))))
    return "TEMPORARY_CONDITION";
  return (operations > 0 || hasMarker) && (isTechnical || (hasMarker && terms > 0))
    ? "IMPLEMENTATION_OPERATION"
    : undefined;
}

export const classifyImplementationDetail = (text: string, options: ProfileTextOptions = {}) =>
  cached(options, "implementation", text, () =>
    sentencesOf(text)
      .map(implementationDetail)
      .find((detail) => detail !== undefined),
  );

function operationDetail(sentence: string): TemporaryDetail | undefined {
  if (BUSINESS_OPERATION.test(sentence)) return "BUSINESS_OPERATION";
  if (CONTROL_OPERATION.test(sentence)) return "CONTROL_OPERATION";
  // Both must occur in one sentence: opening a window is no finding, opening the daily brief is.
  if (BRIEF_SUBJECT.test(sentence) && BRIEF_OPERATION.test(sentence)) return "BRIEF_OPERATION";
  return BRIEF_COMPARISON.test(sentence) ? "BRIEF_COMPARISON" : undefined;
}

/**
 * Implementation details take precedence over the whole text, even if an earlier sentence holds
 * another operation. That result is also cached under its own purpose.
 */
export const classifyTemporaryDetail = (text: string, options: ProfileTextOptions = {}) =>
  cached(
    options,
    "temporary",
    text,
    () =>
      classifyImplementationDetail(text, options) ??
      sentencesOf(text, true)
        .map(operationDetail)
        .find((detail) => detail !== undefined),
  );

export const isSessionDetail = (text: string): boolean =>
  sentencesOf(text).some((sentence) => SESSION_DETAIL.test(sentence));

/** `isSource`: the text is a quote, which may speak of its conversation. `allowsAsOf`: it may say "截至" a date. */
export const classifyEventDetail = (
  text: string,
  isSource = false,
  options: ProfileTextOptions = {},
  allowsAsOf = false,
) =>
  cached(options, `event:${isSource}:${allowsAsOf}`, text, (): EventDetail | undefined => {
    if (!isSource && isSessionDetail(text)) return "SOURCE_SESSION_DETAIL";
    // Only the first event pattern gets the shortened text; the others still see every word, so a
    // meeting time beside an allowed date is found.
    const withoutAsOf = allowsAsOf ? text.replace(AS_OF_DATE, "") : text;
    if (EVENTS.some((event, index) => event.test(index === 0 ? withoutAsOf : text))) return "EVENT_CONTEXT";
    return OPERATIONAL.some((detail) => detail.test(text)) ? "OPERATIONAL_DETAIL" : undefined;
  });
