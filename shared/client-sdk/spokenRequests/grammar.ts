/*
 * Holds, language by language, the wording that can surround a request whatever it asks for:
 * courtesies, separators between intents, ways to refer to a file, and a pattern for descriptions.
 * It is data without logic, to be combined with the phrases of the requests themselves.
 */
import type { Locale } from "@corvane/localization/locales.ts";
import type { Pieces } from "./phrase.ts";

/** A language's grammar, independent of the request. */
export interface Grammar extends Pieces {
  /** Courtesies that may precede or follow any phrase. */
  readonly before: string;
  readonly after: string;
  /** Separators between two intents; the latter also after a literal, which may contain any "and". */
  readonly and: string;
  /**
   * A regular expression takes the first alternative that fits, so a longer word stands before its
   * own beginning: with "然后" ahead of "然后再", the "再" would be left over for the next intent.
   */
  readonly next: string;
  /** Words that describe the wanted content rather than being the content. */
  readonly description: RegExp;
}

/**
 * `and` and `next` are regular expression sources, hence `String.raw` where they hold backslashes,
 * while `aroundFile` is in the bracket notation of the phrases, with {file} for the name. An
 * English full stop separates only before whitespace, so "notes.txt" stays whole. `description`
 * looks at both ends of a text: "the summary" fits by its first word, "poem in French" by its
 * last, and "buy milk" by neither.
 */
export const grammar: Readonly<Record<Locale, Grammar>> = {
  "zh-CN": {
    before:
      "(你好|你好呀|您好|嗨|嘿|请|请问|麻烦|麻烦你|麻烦您|帮我|帮忙|帮|替我|给我|我想|我要|我想要|我想知道|我想看看|告诉我|看看|看一下|能不能|能否|可以|可不可以|你能|你可以|您能|您可以|你能不能|现在|先|那|那么)",
    after:
      "(吗|吧|呢|啊|呀|哦|看看|看一下|给我|给我看|给我看看|好吗|可以吗|行吗|谢谢|谢谢你|谢谢您|谢谢啦|多谢|辛苦了)",
    and: "，|,|。|；|;|！|？|并且|并|和|再",
    next: "然后再|然后|接着|随后|最后再",
    it: ["它", "这个文件", "该文件", "这份文件", "这个附件", "附件", "刚才的文件", "刚才那个文件"],
    aroundFile: "[文件|文档] {file} [的|这个|这份] [文件|文档]",
    description:
      /^(?:[一两几][首篇份封段个张则些]|关于|有关|这|那|它|上面|下面|以上|以下|刚才|《)|(?:总结|摘要|概要|大纲|目录|翻译|标题|日期|时间|注释|内容|格式|字体|颜色|名字|名称|文件名|[中英日韩法德]文|[英日韩法德]语|[大小]写|[红黄蓝绿黑白]色|报告|[周日月]报|文章|故事|诗|代码|空|第.行)$/,
  },
  "en-US": {
    before:
      "(hi|hi there|hello|hey|please|pls|plz|can you|could you|would you|will you|i want to|i'd like to|i would like to|i want you to|i need you to|let's|tell me|just|now|first|ok|okay)",
    after: "(please|pls|plz|for me|to me|now|thanks|thank you|thanks a lot)",
    and: String.raw`\band\b|,|;|\.\s|\?\s|!\s`,
    next: String.raw`\b(?:and )?(?:then|also|after that)\b`,
    it: ["it", "this file", "that file", "the file", "this attachment", "the attachment"],
    aroundFile: "[the|this|that] [text] [file|document] [called|named] {file} [file]",
    description:
      /^(?:an?|the|some|any|all|every|more|this|that|these|those|it|its|my|our|your|their|his|her|what|whatever|everything|something|anything|nothing)\b|\b(?:english|chinese|japanese|korean|french|german|spanish|uppercase|lowercase|bold|red|green|blue|title|date|summary|comments?)$/i,
  },
  "ja-JP": {
    before: "(こんにちは|すみません|ちょっと|では|じゃあ|次に|まず|今)",
    after:
      "(ください|下さい|くれる|くれますか|もらえますか|もらえる|いただけますか|ほしい|欲しい|お願いします|お願い|か|ね|よ|の|ありがとう)",
    and: "、|。|！|？|と",
    next: "それから|そのあと|その後|次に",
    it: ["それ", "これ", "このファイル", "そのファイル", "添付ファイル"],
    aroundFile: "{file} [という] [名前の] [ファイル]",
    description:
      /^(?:これ|それ|この|その|上の|下の|次の)|(?:詩|物語|手紙|メール|記事|文章|レポート|報告書?|[日週月]報|要約|まとめ|概要|目次|タイトル|見出し|日付|日時|時刻|コメント|翻訳|内容|中身|名前|[色語]|文字|フォント)$/,
  },
  "ko-KR": {
    before: "(안녕하세요|안녕|저기|혹시|이제|그럼|먼저|좀)",
    after: "(줘|줘요|주세요|주실래요|주시겠어요|줄래|줄래요|봐|봐요|보세요|요|좀|고마워|감사합니다)",
    and: String.raw`,|\.\s|\?\s|!\s|그리고|하고`,
    next: "그런 다음|그다음|그 다음에?|다음으로",
    it: ["그것", "이것", "이 파일", "그 파일", "첨부 파일"],
    aroundFile: "{file} [파일]",
    description:
      /^(?:이|그|저|위|아래|다음)\s|(?:^|\s)(?:시|이야기|편지|메일|이메일|글|기사|보고서|요약|목차|제목|날짜|시간|주석|번역|내용|이름|색|글꼴|[가-힣]{1,2}어|[가-힣]{1,3}색)$/,
  },
};
