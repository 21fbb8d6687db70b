/*
 * Provides the wording of a step-by-step introduction in which someone describes themselves,
 * chooses a digital companion and then starts working. The key prefixes follow that path: "you"
 * for the person, "partner" for the companion, "ready" for the end, while "says" holds lines
 * spoken by the companion itself. Names and step numbers are left as placeholders in braces, which
 * have to be filled in before a text is shown. The four strings of an entry are Chinese, English,
 * Japanese and Korean, in that order.
 */
import { defineMessages } from "./define.ts";

/**
 * Placeholders are named because their order differs by language: step 2 of 5 reads "Step 2 of 5"
 * in English, but the Korean text puts {steps} first and so starts with 5. The Japanese and Korean
 * titles in "ready" add a polite suffix after {name}, so the name must come without one. A
 * companion without a name needs unnamedPartner, since the other text would begin with a gap. The
 * example in aboutPlaceholder is adapted, not translated: each language names a sales region that
 * suits its readers, so the differences are no mistake.
 */
export const personalizationMessages = defineMessages({
  "personalization.progress": [
    "第 {step} 步，共 {steps} 步",
    "Step {step} of {steps}",
    "ステップ {step} / {steps}",
    "{steps}단계 중 {step}단계",
  ],
  "personalization.music": ["背景音乐", "Music", "音楽", "음악"],
  "personalization.skip": ["暂时跳过", "Skip for now", "あとで設定", "나중에 하기"],
  "personalization.close": ["返回工作台", "Back to work", "作業に戻る", "작업으로 돌아가기"],
  "personalization.back": ["上一步", "Back", "戻る", "이전"],
  "personalization.next": ["下一步", "Next", "次へ", "다음"],
  "personalization.finish": ["完成", "Finish", "完了", "완료"],
  "personalization.enter": ["开始工作", "Start working", "はじめる", "시작하기"],
  "personalization.optional": ["选填", "Optional", "任意", "선택"],

  "personalization.you.title": [
    "先认识一下你",
    "Let's get to know you",
    "あなたのことを教えてください",
    "먼저 인사해요",
  ],
  "personalization.you.intro": [
    "这样，伙伴和智能体才知道怎样配合你。以后随时可以修改。",
    "Your companion and your agents work better when they know you. You can change this at any time.",
    "パートナーとエージェントが、あなたに合わせて働けるようになります。あとからいつでも変更できます。",
    "파트너와 에이전트가 나에게 맞춰 일할 수 있습니다. 언제든지 바꿀 수 있어요.",
  ],
  "personalization.you.name": ["怎么称呼你？", "Your name", "お名前", "이름"],
  "personalization.you.nameMissing": [
    "请输入你的名字",
    "Enter your name",
    "お名前を入力してください",
    "이름을 입력하세요",
  ],
  "personalization.you.gender": ["性别", "Gender", "性別", "성별"],
  "personalization.you.female": ["女", "Female", "女性", "여성"],
  "personalization.you.male": ["男", "Male", "男性", "남성"],
  "personalization.you.genderMissing": [
    "请选择一项",
    "Choose one of them",
    "どちらかを選んでください",
    "하나를 선택하세요",
  ],
  "personalization.you.about": ["关于你", "About you", "あなたについて", "내 소개"],
  "personalization.you.aboutPlaceholder": [
    "例如：我负责华东区的销售，喜欢先看结论，再看细节。",
    "For example: I run sales for the north. I like to see the result first, then the details.",
    "例：東日本の営業を担当しています。結論を先に、詳細はあとで読みたいです。",
    "예: 수도권 영업을 맡고 있어요. 결론을 먼저 보고 세부 내용은 나중에 보는 편이에요.",
  ],

  "personalization.partner.title": [
    "选一位数字伙伴",
    "Choose your digital companion",
    "デジタルパートナーを選ぶ",
    "디지털 파트너 고르기",
  ],
  "personalization.partner.intro": [
    "它会在工作空间里陪着你。哪一位最合眼缘？",
    "It will be around while you work. Which one do you like best?",
    "仕事中、そばにいてくれます。どの子がお好みですか？",
    "일하는 동안 곁에 있을 친구예요. 누가 가장 마음에 드세요?",
  ],
  "personalization.partner.look": ["样子", "Looks", "見た目", "모습"],
  "personalization.partner.name": ["它叫什么？", "Its name", "名前", "이름"],
  "personalization.partner.personality": ["性格", "Character", "性格", "성격"],
  "personalization.partner.mission": [
    "希望它帮你做什么？",
    "What should it help you with?",
    "手伝ってほしいこと",
    "도와주었으면 하는 일",
  ],

  "personalization.says.hello": [
    "你好！我是你的数字伙伴。",
    "Hello! I'm your digital companion.",
    "こんにちは！あなたのデジタルパートナーです。",
    "안녕하세요! 저는 디지털 파트너예요.",
  ],
  "personalization.says.again": [
    "又见面了！有什么想改的吗？",
    "Good to see you again! What shall we change?",
    "また会えましたね！何を変えましょうか？",
    "또 만났네요! 무엇을 바꿔 볼까요?",
  ],
  "personalization.says.gentle": [
    "慢慢来，我会一直陪着你。",
    "Take your time. I'm right here.",
    "ゆっくりで大丈夫。そばにいますよ。",
    "천천히 하세요. 제가 곁에 있을게요.",
  ],
  "personalization.says.cheerful": [
    "太好了，今天也一起加油！",
    "Great, let's make it a good day!",
    "やったー、今日も一緒にがんばろう！",
    "좋아요, 오늘도 같이 힘내요!",
  ],
  "personalization.says.rational": [
    "先理清重点，再一步一步来。",
    "First what matters, then step by step.",
    "まず要点を整理して、順番に進めましょう。",
    "핵심부터 정리하고 차근차근 해 봐요.",
  ],
  "personalization.says.calm": [
    "不着急，事情总会有条理的。",
    "No rush. It will all fall into place.",
    "あせらずに。ひとつずつ片づいていきます。",
    "서두르지 않아도 돼요. 다 잘 정리될 거예요.",
  ],

  "personalization.ready.title": [
    "准备好了，{name}",
    "All set, {name}",
    "準備ができました、{name}さん",
    "준비됐어요, {name}님",
  ],
  "personalization.ready.partner": [
    "{partner}已经在工作空间里等你了。",
    "{partner} is waiting for you in the workspace.",
    "{partner}がワークスペースで待っています。",
    "{partner}이(가) 워크스페이스에서 기다리고 있어요.",
  ],
  "personalization.ready.unnamedPartner": [
    "你的数字伙伴已经在工作空间里等你了。",
    "Your digital companion is waiting for you in the workspace.",
    "デジタルパートナーがワークスペースで待っています。",
    "디지털 파트너가 워크스페이스에서 기다리고 있어요.",
  ],
});
