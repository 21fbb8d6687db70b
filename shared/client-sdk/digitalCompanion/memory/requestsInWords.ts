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

/**
 * Only what names the memory is a request to it: "Forget the price" may be about the letter that is being written. Each
 * `fact` is what is to be forgotten.
 */
const FORGET: readonly RegExp[] = [
  /^forget\s+(?:everything|anything|all|what)\s+(?:that\s+)?you(?:['’]ve|\s+have)?\s+(?:know|known|remember|remembered|noted|saved|stored|learn(?:ed|t))\s+(?:about|of)\s+(?<fact>.+)$/i,
  /^forget\s+(?:everything|anything|all)\s+(?:about|of)\s+(?<fact>me|myself)$/i,
  /^(?:忘掉|忘记|忘了|[把将])(?:你(?:所|都)?(?:知道|记得|记住|记下|了解)的?|你?的?记忆[里中]的?)(?:所有|一切|全部)?(?:关于|有关|对)?(?<fact>.+?)(?:的(?:事情?|一切|所有(?:事情?|内容)?|信息|资料|内容|记忆))?(?:全部|全|都|通通)?(?:(?<=^[把将].+)(?:忘掉|忘记|忘了|忘))?$/,
  /^(?<fact>.+?)(?:について|に関して)(?:あなたが)?(?:知って|覚えて|記憶して)いることは?を?(?:すべて|全て|全部)?を?忘れて(?:ください|下さい|ね|くれ|ほしい)?$/,
  /^(?<fact>.+?)에\s*(?:대해서?|관해서?)\s*(?:네가\s*)?(?:알고\s*있는|아는|기억하는|기억하고\s*있는)\s*(?:모든\s*)?(?:것|걸|거|내용)(?:은|는|을|를)?\s*(?:모두|전부|다)?\s*잊어\s*(?:줘|주세요|줄래|버려)$/,
];
/** "忘记我的一切" is a request, "忘记密码了" a remark. */
const FORGET_ALL: readonly RegExp[] = [
  /^(?:忘掉|忘记|忘了)(?:所有|一切|全部)?(?:关于|有关)?我的?(?:一切|所有|全部)的?(?:事情?|信息|内容|记忆|资料)?$/,
  /^[把将](?:所有|一切|全部)?(?:关于|有关)?我的?(?:一切|所有|全部)的?(?:事情?|信息|内容|记忆|资料)?(?:全部|全|都|通通)?(?:忘掉|忘记|忘了|忘)$/,
  /^(?:忘掉|忘记|忘了)(?:所有|一切|全部)(?:关于|有关)我的(?:事情?|信息|内容|记忆|资料)$/,
  /^(?:私|僕|俺|わたし|ぼく)(?:のこと|に関する|について).*(?:すべて|全て|全部).*忘れて/,
  /^(?:나|저)에\s*(?:대한|대해서?|관한)\s*(?:모든|모두|전부|다)(?:\s|$).*잊어/,
];
const MYSELF = /^(?:me|myself|我|私|僕|俺|わたし|ぼく|나|저)$/i;
/** Whether these are one thing or several, only the conversation tells. */
const SEVERAL = /\b(?:and|or|but|except)\b|[和与跟及或]|以外|除了|[とや]|그리고|[와과]\s|빼고/i;

function forgottenIn(words: string): MemoryRequestInWords | undefined {
  // "Forget that, write it in German" is about something else.
  if (/[,，、;；:：]/.test(words)) return undefined;
  if (FORGET_ALL.some((request) => request.test(words))) return { forget: undefined };
  const named = FORGET.map((request) => request.exec(words)?.groups?.["fact"]?.trim()).find(Boolean);
  if (!named) return undefined;
  if (MYSELF.test(named)) return { forget: undefined };
  return [REFERENCE, PASSING, SEVERAL].some((each) => each.test(named)) ? undefined : { forget: named };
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
  return request === text ? forgottenIn(words) : undefined;
}
