import type { Locale } from "@corvane/localization/locales.ts";
import { filePhrases } from "./filePhrases.ts";
import { talkPhrases } from "./talkPhrases.ts";

/**
 * What people say, and what it asks for. The first phrase that fits a whole message counts, so narrower
 * ones stand before wider ones. `phrase.ts` tells how they are written.
 */
export const phrases = { ...talkPhrases, ...filePhrases };

export type Intent = keyof typeof phrases;

/** May stand before and after any phrase. */
export const courtesies: Readonly<Record<Locale, { readonly before: string; readonly after: string }>> = {
  "zh-CN": {
    before:
      "(你好|您好|嗨|嘿|请|请问|麻烦|麻烦你|麻烦您|帮我|帮忙|帮|替我|给我|我想|我要|我想要|我想知道|告诉我|看看|看一下|能不能|能否|可以|可不可以|你能|你可以|您能|您可以|你能不能|现在|然后|接着|再|那|那么)",
    after: "(吗|吧|呢|啊|呀|哦|看看|看一下|好吗|可以吗|行吗|谢谢|谢谢你|谢谢您|多谢)",
  },
  "en-US": {
    before:
      "(hi|hello|hey|please|can you|could you|would you|will you|i want to|i'd like to|i would like to|i want you to|let's|tell me|show me|just|now|then|and|ok|okay)",
    after: "(please|for me|now|thanks|thank you)",
  },
  "ja-JP": {
    before: "(こんにちは|すみません|ちょっと|では|じゃあ|次に|それから|今)",
    after:
      "(ください|下さい|くれる|くれますか|もらえますか|いただけますか|ほしい|お願いします|お願い|か|ね|よ|の)",
  },
  "ko-KR": {
    before: "(안녕하세요|안녕|저기|혹시|이제|그럼|그리고|다음으로|좀)",
    after: "(줘|줘요|주세요|주실래요|주시겠어요|줄래|줄래요|봐|봐요|보세요|요|좀)",
  },
};

/** Stand for the file that was spoken of last. */
export const pronouns: Readonly<Record<Locale, readonly string[]>> = {
  "zh-CN": ["它", "这个文件", "该文件", "这份文件", "这个附件", "附件"],
  "en-US": ["it", "this file", "that file", "the file", "this attachment", "the attachment"],
  "ja-JP": ["それ", "これ", "このファイル", "そのファイル", "添付ファイル"],
  "ko-KR": ["그것", "이것", "이 파일", "그 파일", "첨부 파일"],
};
