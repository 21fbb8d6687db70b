import type { Phrases } from "./phrase.ts";

/** What the home page does for its member. */
export const homePhrases = {
  briefTime: {
    "zh-CN": [
      "[把|将|以后] {edition} [的时间] [改到|改成|改为|调到|设为|设在|定在|在|放在] {when} [发|推送|来|给我]",
    ],
    "en-US": [
      "(send|show|give|move|set|change|schedule) [me] [the|my] {edition} [to|for] {when}",
      "[the|my] {edition} [should come] {when}",
    ],
    "ja-JP": ["{edition} [を|は] {when} [に] [して|変更して|届けて|送って]"],
    "ko-KR": ["{edition} [을|를|은|는] {when} [에|로] [보내|바꿔|변경해|받을게]"],
  },
  reminders: {
    "zh-CN": ["[我] [现在] [都] 有 (什么|哪些) 提醒", "(查看|看看|看一下|列出|显示) [我的|所有|全部] 提醒"],
    "en-US": ["(what|which) reminders (do i have|are there)", "(list|show) [me] [all] [my|the] reminders"],
    "ja-JP": ["リマインダー [の一覧] [を] (見せて|教えて|表示して)"],
    "ko-KR": ["[내] 알림 [목록] [을|를] (보여|알려)"],
  },
  remind: {
    "zh-CN": [
      "{when} [的时候] (提醒|叫|喊|通知) [一下] 我 [一下] {text}",
      "(提醒|叫|喊|通知) [一下] 我 {when} [的时候] {text}",
      "(设|设置|设个|定|定个|建|创建|添加) [一个|个] {when} 的 提醒 {text}",
      "{when} (提醒|叫|喊|通知) [一下] 我",
      "{unclearWhen} (提醒|叫|喊|通知) [一下] 我 [一下] {text}",
      "{unclearWhen} (提醒|叫|喊|通知) [一下] 我",
      "(提醒|叫|通知) [一下] 我 {when}",
      "(提醒|叫|通知) [一下] 我 {text}",
    ],
    "en-US": [
      "remind me {when} (to|about|of|that) {text}",
      "remind me {when} {quoted}",
      "{when} remind me (to|about|of|that) {text}",
      "remind me (to|about|of|that) {errand} {when}",
      "(set|create|add) [a] reminder [for] {when} (to|about|saying) {text}",
      "(set|create|add) [a] reminder [for] {when} {quoted}",
      "(set|create|add) [a] reminder (to|about|for) {errand} {when}",
      "remind me {when}",
      "[on] {unclearWhen} remind me (to|about|of|that) {text}",
      "remind me {unclearWhen} (to|about|of|that) {text}",
      "(set|create|add) [a] reminder [for] {unclearWhen} (to|about|saying) {text}",
      "remind me (to|about|of|that) {text}",
    ],
    "ja-JP": [
      "{when} {errand} (を|と|のを) (リマインドして|リマインド|知らせて|思い出させて|通知して)",
      "{when} [に] (リマインドして|知らせて|思い出させて|通知して)",
      "{errand} (を|と) {when} (リマインドして|リマインド|知らせて|思い出させて|通知して)",
      "{unclearWhen} (を|と|のを) (リマインドして|リマインド|知らせて|思い出させて|通知して)",
    ],
    "ko-KR": [
      "{when} {errand} (을|를|라고|하라고|는 걸|도록) (알려|알림 설정해|리마인드해|상기시켜)",
      "{when} (알려|알림 설정해|리마인드해)",
      "{errand} (을|를|라고|하라고) {when} (알려|알림 설정해|리마인드해|상기시켜)",
      "{unclearWhen} (을|를|라고|하라고|는 걸|도록) (알려|알림 설정해|리마인드해|상기시켜)",
    ],
  },
  recall: {
    "zh-CN": [
      "你 [还] (记得|记住了|知道) [关于] 我 [的] [哪些事|哪些|什么|些什么]",
      "你 [都] (记得|记住了) (什么|哪些|些什么)",
    ],
    "en-US": ["what do you (remember|know) [about me]"],
    "ja-JP": ["[私について] (何|なに) を 覚えて [います|いる]"],
    "ko-KR": ["[나에 대해] (뭘|무엇을) 기억 [하고 있어|해|하고 있나요|하나요]"],
  },
  forget: {
    "zh-CN": ["(忘记|忘掉) {text}"],
    "en-US": ["forget [that|about] {text}"],
    "ja-JP": ["{sought} (は|を|のことは) 忘れて"],
    "ko-KR": ["{sought} (은|는|을|를) 잊어"],
  },
  remember: {
    "zh-CN": ["(记住|记得|别忘了|不要忘记) {text}"],
    "en-US": ["(remember|keep in mind|don't forget) [that] {text}"],
    "ja-JP": ["(覚えて|覚えておいて) [ください] {text}", "{sought} (を|ことを|と) (覚えて|覚えておいて)"],
    "ko-KR": ["기억해 [줘|주세요] {text}", "{sought} (을|를|라고|다고) 기억해"],
  },
} as const satisfies Readonly<Record<string, Phrases>>;
