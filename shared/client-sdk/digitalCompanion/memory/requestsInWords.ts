/**
 * What a message asks of the companion's memory. It counts only where the whole message is this request: the agent,
 * which has tools for the memory, understands all others better than rules do.
 */

export type MemoryRequestInWords =
  | { readonly remember: string }
  /** Undefined for all that is known of the member. */
  | { readonly forget: string | undefined };

/** A greeting or a name. */
const ADDRESS =
  /^(?!remember|forget|\p{Script=Han}{0,2}[记忘]|覚え|기억|잊|翻|译|translate|summari)(?:\p{Script=Han}{1,3}|[\p{Script=Latin}\p{Script=Katakana}\p{Script=Hangul}]{1,15})[,，、!！]\s*/iu;
const POLITE =
  /^(?:(?:hi|hey|hello|ok(?:ay)?|also)\s+)?(?:(?:please|(?:can|could|would|will) you|i(?:['’]d)? (?:want|like) you to)\s+(?:please\s+)?|(?:请|麻烦|帮我|你|能不能|可以|能)+)?/iu;
const ASKED = /(?:can|could|would|will) you|能|可以/i;
const END = /(?:[,，]?\s*(?:please|thanks|thank you|谢谢|好吗|好不好|吧))?[\s.。!！~]*$/i;
const QUESTION = /[?？]\s*$|[吗呢么]$/;
/** A full stop after which the message goes on; "Dr." and the like end nothing. */
const SENTENCE_END = /[。！？!?]\s*\S|(?<!(?:^|\P{L})\p{Lu}\p{L}{0,2})\.\s+\S|[\r\n]/u;

/** What comes after a colon is kept as it stands. */
const REMEMBER_THIS =
  /^(?:记住|记下来?|记一下|remember|keep in mind|覚えて(?:おいて)?(?:ください|ね)?|기억해\s*(?:줘|주세요|두세요)?)\s*(?:这个|这点|this)?\s*[:：]\s*(?<fact>\S[^]*)$/i;

/** Of today's work, or of something that stands in the conversation. */
const PASSING =
  /\b(?:today|tonight|tomorrow|yesterday|earlier|this (?:time|task|file|report|document|table|chart|message|mail|e-?mail|one)|last (?:time|week|message)|(?:last|previous) (?:question|answer))\b|今天|今晚|明天|明早|后天|昨天|刚才|刚刚|上次|这次|本次|上面|下面|[这那本](?:份|个|篇|张|段|封|表|文)|今日|明日|昨日|さっき|前回|今回|[このそあ]の(?:表|資料|ファイル|メール)|오늘|내일|어제|방금|이번|지난번/i;
const LASTING =
  /\b(?:always|never|from now on|in (?:the )?future|by default|every (?:time|day|week|month))\b|以后|今后|从现在起|永远|总是|一直|一律|每次|每周|每月|默认|从不/i;
const REMINDER = /\bremind\b|提醒/i;

const ENGLISH_REMEMBER =
  /^(?:remember|keep in mind|don['’]t forget|do not forget)\s*,?\s+(?:(?<that>that\s+)?(?<fact>.+))$/i;
const ENGLISH_STATEMENT =
  /^(?:i|we|i['’](?:m|ve|d|ll)|we['’](?:re|ve|d|ll))\s|^(?:my|our)\s.*(?:['’]s|\b(?:is|are|was|were|has|have|can|must|should|will|prefers?|likes?|loves?|hates?|works?|lives?|needs?|starts?|ends?|goes|go|takes?|use|uses))\b/i;
const CHINESE_REMEMBER =
  /^(?:(?<firm>记住|记下来?|记一下)|记得|别忘(?:了|记)?|不要忘(?:了|记)?)[，,、\s]*(?<fact>.+)$/;
/** "记住加上图表" is about the work at hand. */
const CHINESE_TASK =
  /^(?:要|得|先|再|去|把|将|给|加(?!班|拿)|添|带|发(?!票|货|布)|写(?!作)|改|做|用(?!户)|使用|查|检查|保存|翻译|总结|只|按|别|不)/;
const JAPANESE_REMEMBER =
  /^(?:(?<fact>.+?)(?:って|と|を)?覚えて(?:おいて)?(?:ください|下さい|ね|くれ|ほしい)?|覚えて(?:おいて)?(?:ください|下さい|ね)?[、,]\s*(?<later>.+))$/;
const KOREAN_REMEMBER =
  /^(?:(?<fact>.+?)(?:는\s*(?:것|걸|거|점|사실)을?|고|을|를)?\s*기억해\s*(?:줘|주세요|두세요|둬)|기억해\s*(?:줘|주세요|두세요|둬)[,，]\s*(?<later>.+))$/;
const JAPANESE_SUBJECT = /[はがも]/;
const KOREAN_SUBJECT = /[은는이가]\s/;

/** "I don't eat meat. Remember that." */
const REMEMBER_THAT =
  /^(?<fact>(?:(?:i|my|we|our)\b|[我咱私僕俺나저내제])[^\r\n。！？!?]+?)[。.，,、]\s*(?:请你?|please\s+)?(?:记住(?:了|这一?点)?|remember (?:that|this|it)|覚えて(?:おいて)?(?:ください|下さい|ね)?|기억해\s*(?:줘|주세요|두세요))$/i;

/** A fact that is meant to be kept for good. "Remember to add charts" and "Remember that table?" name none. */
function factIn(words: string): string | undefined {
  const isLasting = LASTING.test(words);
  if (PASSING.test(words) || REMINDER.test(words)) return undefined;
  const english = ENGLISH_REMEMBER.exec(words)?.groups;
  if (english) {
    const { that, fact = "" } = english;
    // "Remember that film" only looks back.
    const isTold = that !== undefined && /\s\S+\s/.test(fact);
    return isTold || isLasting || ENGLISH_STATEMENT.test(fact) ? fact.replace(/^to\s+/i, "") : undefined;
  }
  const chinese = CHINESE_REMEMBER.exec(words)?.groups;
  if (chinese) {
    const { firm, fact = "" } = chinese;
    const isStatement = firm ? !CHINESE_TASK.test(fact) : /^(?:我|咱|本人)/.test(fact);
    return isLasting || isStatement ? fact : undefined;
  }
  const japanese = JAPANESE_REMEMBER.exec(words)?.groups;
  const korean = KOREAN_REMEMBER.exec(words)?.groups;
  const fact = japanese?.["fact"] ?? japanese?.["later"] ?? korean?.["fact"] ?? korean?.["later"];
  const subject = japanese ? JAPANESE_SUBJECT : KOREAN_SUBJECT;
  return fact !== undefined && subject.test(fact) ? fact : undefined;
}

/** "It" and "the second paragraph" are in the conversation, not in the memory. */
const REFERENCE =
  /^(?:to|it|that|this|these|those|them|him|her|me|us|everything|anything|nothing|all|what|(?:the|my|your) (?:last|previous|first|second|third|next|above))\b|^(?:它|他|她|这|那|此|刚|之前|上面|前面|上一|上次|第|以上|我$|吧|了|一切|所有$|全部$)|^(?:それ|これ|あれ|その|この|あの|今の|さっき|前の|上の|最後|最初)|^(?:그거|그것|그건|이거|이것|이건|저거|방금|아까|위의?|마지막|첫|그|이)(?:\s|$)/i;

/** Alone, these are parts of what is being worked on. */
const IN_WORK =
  /^(?:(?:the|my|your|any|that|all)\s+)*(?:(?:question|request|message|comment|idea|suggestion|report|document|table|chart|graph|diagram|picture|introduction|summary|heading|title|format|colou?r|text|e-?mail|mail|letter|translation|draft|version|list|file|slide|page|paragraph|section|column|row|link|example)s?|formatting)$|^(?:(?:图表?|表格|报告|文档|文件|标题|格式|摘要|翻译|邮件|草稿|颜色|图片|例子|列表|问题|要求|链接)|(?:表|図|グラフ|タイトル|見出し|要約|翻訳|書式|色|質問|メール|リンク)|(?:표|그래프|차트|제목|요약|번역|서식|색|질문|메일|링크))$/i;

const ENGLISH_FORGET =
  /^forget\s+(?:about\s+|(?<all>everything|all|anything|what)\s+(?:(?:that\s+)?(?:you\s+(?:know|remember|saved|(?:(?:have|['’]ve)\s+)?learn(?:ed|t))|i(?:['’]ve|\s+have)?\s+(?:said|told\s+you))\s+)?(?:about|of)\s+|that\s+(?=(?:i|we|my|our)\b))?(?<fact>.+)$/i;
const CHINESE_FORGET =
  /^(?:忘掉|(?<unsure>忘记|忘了))(?<fact>.+)$|^[把将](?<moved>.+?)(?:全部|全|都|通通)?(?:忘掉|忘记|忘了|忘)$/;
const CHINESE_ALL =
  /^(?:你(?:知道|记得|记住)的)?(?:所有|一切|全部)?(?:关于|有关)?我的?(?:一切|所有|全部)?的?(?:事情?|信息|内容|记忆|资料)?$/;
const JAPANESE_FORGET =
  /^(?<fact>.+?)(?:(?:のことは|のことを|のこと)忘れて(?:ください|下さい|ね|くれ|ほしい)?|[はを]?(?:すべて|全て|全部)?忘れて(?:ください|下さい|ね|くれ|ほしい))$/;
const JAPANESE_ALL = /^(?:私|僕|俺|わたし|ぼく)(?:のこと|に関する|について).*(?:すべて|全て|全部).*忘れて/;
const KOREAN_FORGET =
  /^(?<fact>.+?)(?:에\s*(?:대해서?|대한\s*것))?(?:은|는|을|를)?\s*잊어\s*(?:줘|주세요|줄래|버려)$/;
const KOREAN_ALL = /^(?:나|저)에\s*(?:대한|대해서?|관한)\s*(?:모든|모두|전부|다)(?:\s|$).*잊어/;

function forgottenIn(words: string, isAsked: boolean): MemoryRequestInWords | undefined {
  // "Forget that, write it in German" is about something else.
  if (/[,，、;；:：]/.test(words)) return undefined;
  if (JAPANESE_ALL.test(words) || KOREAN_ALL.test(words)) return { forget: undefined };
  const english = ENGLISH_FORGET.exec(words)?.groups;
  if (english?.["all"] && /^(?:me|myself)$/i.test(english["fact"] ?? "")) return { forget: undefined };
  const chinese = CHINESE_FORGET.exec(words)?.groups;
  if (chinese) {
    const { unsure, fact = chinese["moved"] ?? "" } = chinese;
    // "忘记密码了" says that somebody has forgotten it.
    if (unsure && !isAsked && !/^(?:关于|有关|我)/.test(fact)) return undefined;
    if (unsure && fact.endsWith("了")) return undefined;
    if (/一切|所有|全部/.test(words) && CHINESE_ALL.test(fact)) return { forget: undefined };
  }
  const found =
    english ?? chinese ?? JAPANESE_FORGET.exec(words)?.groups ?? KOREAN_FORGET.exec(words)?.groups;
  const named = (found?.["fact"] ?? found?.["moved"])
    ?.replace(/^(?:关于|有关)/, "")
    .replace(/(?:[这那]件事情?|的(?:事情?|一切|所有(?:事情?|内容)?|内容|记忆))$/, "")
    .trim();
  const isInConversation = !named || [REFERENCE, IN_WORK, PASSING].some((words) => words.test(named));
  return isInConversation ? undefined : { forget: named };
}

const MAX_LENGTH = 1200;

export function memoryRequestIn(message: string): MemoryRequestInWords | undefined {
  const text = message.trim();
  if (text.length > MAX_LENGTH) return undefined;
  const stated = REMEMBER_THAT.exec(text.replace(END, ""))?.groups?.["fact"];
  if (stated !== undefined && !PASSING.test(stated)) return { remember: stated };
  const request = text.replace(ADDRESS, "");
  const [lead = ""] = POLITE.exec(request) ?? [];
  const rest = request.slice(lead.length);
  const kept = REMEMBER_THIS.exec(rest)?.groups?.["fact"];
  if (kept !== undefined) return { remember: kept };
  // "Can you remember that …?" is no question.
  const words = (ASKED.test(lead) ? rest.replace(/吗?\s*[?？]?\s*$/, "") : rest).replace(END, "");
  if (words === "" || QUESTION.test(words) || SENTENCE_END.test(words)) return undefined;
  const fact = factIn(words);
  if (fact !== undefined) return { remember: fact };
  // What can wipe the memory has no words before it that might be about something else.
  return request === text ? forgottenIn(words, lead !== "") : undefined;
}
