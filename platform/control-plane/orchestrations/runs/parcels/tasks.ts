/** By its words, what somebody, a model or an agent is asked to give. */

/** To say something of a text, … */
const REVIEWING =
  /\b(?:assess|check|comment on|criticism|criticise|criticize|critique|evaluate|feedback|grade|judge|proofread|rate|review|score)\b|检查|审[核查校阅]|复[核查]|核[对实]|评[价估审论分]|打分|点评|批评|校对|意见|添削|校正|レビュー|確認|評価|採点|검토|교정|첨삭|평가|채점|피드백/i;

/** … also by a question, or by what there may be to say. */
const QUESTIONING =
  /^(?:are|do|does|has|have|is|should)\b.*\?|\b(?:advice|analy[sz]e|assessment|better|change|changed|critical|critically|errors?|flaws?|gaps?|improvements?|inspect|look (?:at|over|through)|missing|mistakes?|opinion|point out|remarks?|risks?|shortcomings?|suggest|suggestions?|verify|weakness(?:es)?|what (?:do )?you think|wrong)\b|建议|分析|错误|问题|不[妥足]|风险|毛病|缺点|漏洞|是否|有没有|吗[？?]|把关|挑错|指出|提案|指摘|改善点|問題|제안|문제|오류/im;

/** What is written "to the customer's feedback" is a text of its own, and so is one that is to be checked and corrected. */
const WRITING =
  /(?:^|[.,:;!?]|\b(?:and|please|then))\s*(?:(?:answer|reply to|respond to) (?:her|him|his|the|their|them|this)\b|(?:correct|improve|polish|rephrase|revise|rewrite|shorten|translate) (?:all|any|each|it|the|them|this)\b|(?:compose|create|draft|make|prepare|write)(?: (?!about|for|from|in|of|on|to|what|whether|why)[\w'-]+){0,4} (?:answer to|article|e-?mail|letter|mail|message|offer|post|reply|sms|speech|translation)\b)|\breturn the (?:corrected|improved|revised)\b|[撰拟编]写|起草|写(?=[一封份条篇信回邮短文稿])(?!.{0,6}(?:报告|意见|建议|评|审|问题))|(?:并|直接)(?:改正|修改|润色|重写)(?!意见|建议|的)|(?:按|根据|结合)[^，。]{0,8}(?:意见|建议|反馈)(?!.{0,4}(?:检查|审|评|分析|核|指出))|翻译成|译成/im;

/** To give a verdict, … */
const JUDGE =
  /^[^\w\n]*(?:please )?(?:assess|check|evaluate|grade|judge|proofread|rate|review|score|verify)\b|^[^\p{L}\n]*请?(?:帮忙)?(?:检查|审[核查校阅]|校对|复[核查]|核[对实]|评[价估审]|打分)/imu;
/** … unless it could itself be a text to send. */
const ANSWER = /answer|draft|repl(?:y|ies)|respon[ds]|summar|translat|writ|写|拟|答复|回[复信]|翻译|总结/i;
const SHORT_MESSAGE =
  /\b(?:sms|(?:message|reply) to)\b|短信|答复|回信|回复(?:客户|顾客|用户|对方|[他她]|投诉|邮件|来信)/i;

/** To say something of a text, as opposed to a text of its own. `isWide`: where that would be lost otherwise. */
export const asksForReview = (task: string, isWide = false): boolean =>
  !WRITING.test(task) && (REVIEWING.test(task) || (isWide && QUESTIONING.test(task)));

export const asksForVerdict = (task: string): boolean => JUDGE.test(task) && !ANSWER.test(task);

export const asksForMessage = (task: string): boolean =>
  WRITING.test(task) || (!JUDGE.test(task) && SHORT_MESSAGE.test(task));
