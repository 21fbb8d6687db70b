import { defineMessages } from "./define.ts";

/** The companion's column on the home page. */
export const todayHomeCompanionMessages = defineMessages({
  "todayHome.companion": ["和{name}的对话", "Conversation with {name}", "{name}との会話", "{name}와의 대화"],
  "todayHome.companion.expand": [
    "用整页对话",
    "Use the whole page",
    "ページ全体で表示",
    "전체 페이지로 보기",
  ],
  "todayHome.companion.collapse": ["回到并排", "Back to the side", "横に戻す", "옆으로 되돌리기"],
  "todayHome.companion.sideBySide": ["并排显示", "Side by side", "並べて表示", "나란히 보기"],
  "todayHome.companion.back": [
    "回到首页的对话",
    "Back to the page's conversation",
    "ホームの会話に戻る",
    "홈 대화로 돌아가기",
  ],
  "todayHome.companion.placeholder": [
    "问{name}，或交代一件事",
    "Ask {name}, or hand something over",
    "{name}に聞く、頼む",
    "{name}에게 묻거나 맡기기",
  ],
  "todayHome.companion.says.next": [
    "{time} 提醒你：{title}",
    "{time}: {title}",
    "{time}：{title}",
    "{time}: {title}",
  ],
  "todayHome.companion.says.idle": [
    "有事随时说",
    "Here when you need me",
    "いつでもどうぞ",
    "언제든 말씀하세요",
  ],
  "todayHome.companion.says.running": ["正在处理", "Working on it", "対応しています", "처리하는 중"],
  "todayHome.companion.says.waiting": [
    "等你回答",
    "Waiting for your answer",
    "回答を待っています",
    "답변을 기다리는 중",
  ],
  "todayHome.companion.greeting": [
    "你好，{user}。我是{name}，会一直在这一侧。说一件事和一个时间，我就会按时提醒你。",
    "Hello, {user}. I'm {name}, always on this side. Name a thing and a time, and I'll remind you.",
    "こんにちは、{user}さん。{name}です。いつもここにいます。用件と時刻を言えば、お知らせします。",
    "안녕하세요, {user}님. 저는 {name}이고 늘 이쪽에 있습니다. 할 일과 시간을 말하면 알려 드릴게요.",
  ],
  "todayHome.companion.try.reminder": [
    "明天九点提醒我开周会",
    "Remind me of the weekly meeting tomorrow at nine",
    "明日9時に週次会議をリマインドして",
    "내일 9시에 주간 회의를 알려 줘",
  ],
  "todayHome.companion.try.memory": [
    "记住：我负责市场部的预算和活动",
    "Remember: I'm in charge of marketing's budget and events",
    "覚えて：私はマーケティングの予算とイベントの担当です",
    "기억해 줘: 나는 마케팅 예산과 행사를 맡고 있어",
  ],
  "todayHome.companion.try.draft": [
    "起草一封给供应商的邮件",
    "Draft an e-mail to a supplier",
    "仕入先へのメールを下書きして",
    "공급업체에 보낼 메일 초안을 써 줘",
  ],
  "todayHome.companion.try.needsModel": ["需要模型", "needs a model", "モデルが必要", "모델 필요"],

  "todayHome.insights": [
    "要点 {count}",
    "{count, plural, one {# point} other {# points}}",
    "要点 {count}",
    "요점 {count}",
  ],

  "todayHome.done.undo": ["撤销", "Undo", "取り消す", "실행 취소"],
  "todayHome.done.undone": ["已撤销", "Undone", "取り消しました", "취소됨"],
  "todayHome.done.forget": ["忘掉", "Forget", "忘れる", "잊기"],
  "todayHome.done.restore": ["恢复", "Restore", "元に戻す", "복원"],
  "todayHome.done.remembered": [
    "记住了：{text}",
    "Remembered: {text}",
    "覚えました：{text}",
    "기억함: {text}",
  ],
  "todayHome.done.reminderDeleted": [
    "提醒已删除：{title}",
    "Reminder deleted: {title}",
    "リマインダーを削除：{title}",
    "리마인더 삭제됨: {title}",
  ],
  "todayHome.done.cards": [
    "早报的卡片已调整",
    "Cards of the brief changed",
    "ブリーフのカードを変更",
    "브리핑 카드 변경됨",
  ],
  "todayHome.done.brief": [
    "早报的偏好已调整",
    "Wishes for the brief changed",
    "ブリーフの希望を変更",
    "브리핑 취향 변경됨",
  ],
  "todayHome.done.schedule": [
    "早晚报的时间已调整",
    "Times of the brief changed",
    "ブリーフの時刻を変更",
    "브리핑 시간 변경됨",
  ],
  "todayHome.done.news": [
    "新闻的偏好已调整",
    "Wishes for news changed",
    "ニュースの希望を変更",
    "뉴스 취향 변경됨",
  ],
  "todayHome.done.moments": [
    "动态的偏好已调整",
    "Wishes for moments changed",
    "モーメントの希望を変更",
    "모먼트 취향 변경됨",
  ],
  "todayHome.done.failed": [
    "没能撤销：后来又改过。",
    "It could not be undone: there are later changes.",
    "その後の変更があるため、取り消せませんでした。",
    "이후 변경이 있어 취소하지 못했습니다.",
  ],
  "todayHome.remindersDaily": ["每天", "Daily", "毎日", "매일"],
  "todayHome.reminderScheduleSummary": [
    "{repeat} {time}",
    "{repeat}, {time}",
    "{repeat} {time}",
    "{repeat} {time}",
  ],
});
