import { defineMessages } from "./define.ts";

/** Whom people can choose as their digital companion, and what it can be like. */
export const digitalCompanionMessages = defineMessages({
  "desktop.digitalCompanion.avatar.aurora": ["极光", "Aurora", "オーロラ", "오로라"],
  "desktop.digitalCompanion.avatar.sprout": ["小芽", "Sprout", "めばえ", "새싹"],
  "desktop.digitalCompanion.avatar.starlight": ["星光", "Starlight", "ほしあかり", "별빛"],
  "desktop.digitalCompanion.avatar.moonveil": ["月纱", "Moonveil", "つきよ", "달무리"],
  "desktop.digitalCompanion.avatar.skywarden": ["巡天", "Skywarden", "そらもり", "하늘지기"],
  "desktop.digitalCompanion.avatar.frostwing": ["霜羽", "Frostwing", "しもばね", "서리날개"],
  "desktop.digitalCompanion.avatar.violetmist": ["紫雾", "Violetmist", "むらさき霧", "보랏빛안개"],
  "desktop.digitalCompanion.avatar.silverstream": ["银溪", "Silverstream", "しろがね", "은빛시내"],
  "desktop.digitalCompanion.avatar.cyanwind": ["青风", "Cyanwind", "あおかぜ", "푸른바람"],
  "desktop.digitalCompanion.avatar.snowglow": ["雪光", "Snowglow", "ゆきあかり", "눈빛"],
  "desktop.digitalCompanion.avatar.heavenstar": ["天星", "Heavenstar", "あまつぼし", "하늘별"],
  "desktop.digitalCompanion.avatar.violetstar": ["紫星", "Violetstar", "すみれぼし", "제비꽃별"],
  "desktop.digitalCompanion.avatar.blueflare": ["蓝焰", "Blueflare", "あおほのお", "파란불꽃"],
  "desktop.digitalCompanion.avatar.coralspark": ["珊瑚", "Coralspark", "さんご", "산호"],
  "desktop.digitalCompanion.avatar.lavenderwave": ["薰衣草", "Lavenderwave", "ラベンダー", "라벤더"],
  "desktop.digitalCompanion.personality.gentle": ["温柔", "Gentle", "やさしい", "다정한"],
  "desktop.digitalCompanion.personality.cheerful": ["开朗", "Cheerful", "ほがらか", "쾌활한"],
  "desktop.digitalCompanion.personality.rational": ["理性", "Rational", "理性的", "이성적인"],
  "desktop.digitalCompanion.personality.calm": ["沉稳", "Calm", "おだやか", "차분한"],

  "desktop.digitalCompanion.defaultName": ["极光", "Aurora", "オーロラ", "오로라"],
  /** Until its human says what matters. */
  "desktop.digitalCompanion.defaultMission": [
    "帮我理清每天的工作，把时间留给重要的事。",
    "Help me keep on top of each day's work, so that my time goes into what matters.",
    "毎日の仕事を整理して、大切なことに時間を使えるように手伝ってください。",
    "매일의 업무를 정리해서 중요한 일에 시간을 쓸 수 있게 도와주세요.",
  ],

  "desktop.digitalCompanion.openChat": ["打开对话", "Open chat", "会話を開く", "대화 열기"],
  "desktop.digitalCompanion.openChatWith": [
    "和{name}聊聊",
    "Chat with {name}",
    "{name}と話す",
    "{name}과(와) 대화하기",
  ],
  "desktop.digitalCompanion.disableDesktopDisplay": ["不在桌面显示", "Hide", "非表示にする", "숨기기"],

  /** For a conversation that began with neither text nor files. */
  "desktop.digitalCompanion.untitledConversation": [
    "未命名对话",
    "Untitled conversation",
    "無題の会話",
    "제목 없는 대화",
  ],
  /** The heading of the file that the memories are exported to, and the end of its name. */
  "desktop.digitalCompanion.memoryExportTitle": [
    "{name}的记忆",
    "What {name} remembers",
    "{name} の記憶",
    "{name}의 기억",
  ],
  "desktop.digitalCompanion.memoryFileSuffix": ["记忆", "memories", "記憶", "기억"],
  /** In place of what looks like a credential. */
  "desktop.digitalCompanion.redactedValue": ["已隐藏", "hidden", "非表示", "숨김"],

  "desktop.digitalCompanion.memoryKind.preference": ["偏好", "Preferences", "好み", "선호"],
  "desktop.digitalCompanion.memoryKind.goal": ["目标", "Goals", "目標", "목표"],
  "desktop.digitalCompanion.memoryKind.context": ["工作背景", "Working context", "仕事の背景", "업무 배경"],
});
