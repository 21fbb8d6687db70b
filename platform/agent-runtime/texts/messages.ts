/*
 * Holds the texts that the runtime itself shows to users, and turns a key into the text for one
 * language. A caller first narrows a language tag to a supported locale, then binds a translator
 * to it, and from then on passes only keys and the names to fill in. Each entry lists its
 * languages by position, so a text in the wrong place would be shown to users of another language
 * without a type error. Placeholders in braces must be spelled alike in all four. Entries such as
 * `outside` and `readOnly` are additions to another text and bring their own leading space where
 * the language needs one.
 */
import { matchLocale, type Locale } from "@corvane/localization/locales.ts";
import type { Message } from "@corvane/localization/messages/define.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";

/** What users read of this program's own: zh-CN, en-US, ja-JP, ko-KR. */
const texts = {
  read: ["读取 {name}", "Read {name}", "{name} を読む", "{name} 읽기"],
  findTools: ["查找工具：{name}", "Look for a tool: {name}", "ツールを探す：{name}", "도구 찾기: {name}"],
  list: ["列出 {name}", "List {name}", "{name} の一覧", "{name} 목록"],
  search: ["搜索 {name}", "Search for {name}", "{name} を検索", "{name} 검색"],
  write: ["写入 {name}", "Write {name}", "{name} を書き込む", "{name} 쓰기"],
  edit: ["修改 {name}", "Edit {name}", "{name} を編集", "{name} 편집"],
  delete: ["删除 {name}", "Delete {name}", "{name} を削除", "{name} 삭제"],
  run: ["运行 {name}", "Run {name}", "{name} を実行", "{name} 실행"],
  deliver: ["交付 {name}", "Deliver {name}", "{name} を届ける", "{name} 전달"],
  ask: ["等待您的回答", "Waiting for your answer", "回答をお待ちしています", "답변을 기다리는 중"],
  plan: ["更新计划", "Update the plan", "計画を更新", "계획 업데이트"],
  graph: ["执行任务图", "Run the task graph", "タスクグラフを実行", "작업 그래프 실행"],
  finish: ["结束目标", "Finish the goal", "目標を終了", "목표 종료"],
  history: [
    "查找之前的对话",
    "Look into the earlier conversation",
    "以前の会話を調べる",
    "이전 대화 찾아보기",
  ],
  listHere: ["查看文件夹内容", "See what is in the folder", "フォルダーの内容を確認", "폴더 내용 확인"],
  screen: ["调整界面", "Adjust the screen", "画面を操作", "화면 조정"],
  record: ["开始会议录音", "Start recording the meeting", "会議の録音を開始", "회의 녹음 시작"],
  skillList: ["查看技能", "List skills", "スキルの一覧", "스킬 목록"],
  skillRead: ["读取技能 {name}", "Read skill {name}", "スキル {name} を読む", "스킬 {name} 읽기"],
  webSearch: ["联网搜索 {name}", "Search the web for {name}", "{name} をウェブ検索", "{name} 웹 검색"],
  transcribe: ["转写录音", "Transcribe the recording", "録音を文字起こし", "녹음 받아쓰기"],
  analyzeMedia: ["分析媒体附件", "Analyze the media attachment", "メディアの添付を分析", "미디어 첨부 분석"],
  generateVideo: ["生成视频 {name}", "Generate video {name}", "動画 {name} を生成", "동영상 {name} 생성"],
  generateImage: ["生成图片 {name}", "Generate image {name}", "画像 {name} を生成", "이미지 {name} 생성"],
  skillMaterialize: [
    "准备技能 {name} 的文件",
    "Prepare the files of skill {name}",
    "スキル {name} のファイルを準備",
    "스킬 {name} 파일 준비",
  ],
  skillHubSearch: ["搜索技能市场", "Search the SkillHub", "SkillHub を検索", "SkillHub 검색"],
  skillInstall: [
    "安装技能 {name}",
    "Install skill {name}",
    "スキル {name} をインストール",
    "스킬 {name} 설치",
  ],
  skillInstallFromHub: [
    "从技能市场安装技能",
    "Install a skill from the SkillHub",
    "SkillHub からスキルをインストール",
    "SkillHub에서 스킬 설치",
  ],
  skillEnable: ["启用技能 {name}", "Enable skill {name}", "スキル {name} を有効化", "스킬 {name} 켜기"],
  skillDisable: ["停用技能 {name}", "Disable skill {name}", "スキル {name} を無効化", "스킬 {name} 끄기"],
  skillUninstall: ["删除技能 {name}", "Delete skill {name}", "スキル {name} を削除", "스킬 {name} 삭제"],
  connectorConnect: ["连接 {name}", "Connect to {name}", "{name} に接続", "{name}에 연결"],
  connectorStart: [
    "在这台电脑上使用他人配置的连接器 {name}：{target}",
    "Use the connector {name}, which somebody else set up, on this computer: {target}",
    "他のユーザーが設定したコネクタ {name} をこのコンピューターで使用：{target}",
    "다른 사람이 설정한 커넥터 {name}을(를) 이 컴퓨터에서 사용: {target}",
  ],
  hostVariables: [
    "（它将获得本机环境变量 {names}）",
    " (it gets this computer's variables {names})",
    "（このコンピューターの環境変数 {names} が渡されます）",
    " (이 컴퓨터의 환경 변수 {names}이(가) 전달됩니다)",
  ],
  analysis: ["分析", "Analyze", "分析", "분석"],
  readOnly: ["（只读文件）", " (read-only file)", "（読み取り専用）", " (읽기 전용 파일)"],
  unknownTool: ["未知工具", "Unknown tool", "不明なツール", "알 수 없는 도구"],
  outside: [
    "（在任务文件夹之外）",
    " (outside the task's folder)",
    "（タスクのフォルダー外）",
    " (작업 폴더 밖)",
  ],

  dispatch: ["委派任务", "Delegate the task", "タスクを委任", "작업 위임"],
  delegate: ["委派给 {name}", "Delegate to {name}", "{name} に委任", "{name}에게 위임"],
  howToGoOn: [
    "{name} 未能完成任务。接下来怎么处理？",
    "{name} couldn't finish the task. What should happen next?",
    "{name} はタスクを完了できませんでした。どうしますか？",
    "{name}이(가) 작업을 마치지 못했습니다. 어떻게 할까요?",
  ],
  answeredElsewhere: [
    "这个问题已在运行页面回答过，运行按那个回答继续了。你的这条消息没有转交；如仍需要，请再发送一次。",
    "That question had already been answered on the run's page, and the run went on with that answer. Your message wasn't passed on; send it again if it still applies.",
    "この質問は実行ページで回答済みで、実行はその回答で続行されました。今回のメッセージは渡されていません。必要であればもう一度送信してください。",
    "이 질문은 실행 페이지에서 이미 답변되어 그 답변으로 실행이 계속되었습니다. 이번 메시지는 전달되지 않았으니 필요하면 다시 보내 주세요.",
  ],
  worksElsewhere: [
    "我在自己的文件夹中工作，看不到本对话文件夹中的文件。请把我需要的文件作为附件发送。",
    "I work in a folder of my own and can't see the files in this conversation's folder. Please attach those that I need.",
    "私は専用のフォルダーで作業しており、この会話のフォルダーにあるファイルは見えません。必要なファイルは添付してください。",
    "저는 별도의 폴더에서 작업하므로 이 대화의 폴더에 있는 파일을 볼 수 없습니다. 필요한 파일은 첨부해 주세요.",
  ],
  worksWithoutInstructions: [
    "我的指令只对能编辑我的人开放，所以在本对话中我只按职责和团队来工作。如需我遵循这些指令，请在消息中加上 /formal。",
    "My instructions are open only to those who may edit me, so here I work by my responsibilities and with my team. Add /formal to your message if I should follow them.",
    "私への指示は編集できる人にのみ公開されているため、ここでは担当業務とチームに基づいて作業します。指示に従わせたい場合は、メッセージに /formal を付けてください。",
    "제 지침은 저를 편집할 수 있는 사람에게만 공개되므로, 여기서는 담당 업무와 팀에 따라 작업합니다. 지침을 따르게 하려면 메시지에 /formal을 추가하세요.",
  ],
  delegateAgain: ["重新委派", "Delegate again", "もう一度委任", "다시 위임"],
  doItYourself: [
    "由 Corvane 直接完成",
    "Have Corvane do it",
    "Corvane が代わりに実行",
    "Corvane이 직접 수행",
  ],
  dispatchProposed: [
    "仅作为建议记录，未实际执行。",
    "Recorded as a proposal only; nobody has worked on it.",
    "提案として記録しただけで、実行はしていません。",
    "제안으로만 기록했으며 실행하지 않았습니다.",
  ],
  delegateUnavailable: [
    "目前无法运行（{code}）",
    "It can't run right now ({code})",
    "現在は実行できません（{code}）",
    "지금은 실행할 수 없습니다({code})",
  ],
  delegateRefused: [
    "所需的操作未获批准",
    "What it needed to do wasn't allowed",
    "必要な操作が許可されませんでした",
    "필요한 작업이 허용되지 않았습니다",
  ],
  delegateFlooded: [
    "输出过多，已被停止",
    "It produced too much output and was stopped",
    "出力が多すぎるため停止しました",
    "출력이 너무 많아 중지되었습니다",
  ],
  replyRejected: [
    "回复未通过评估：{reasons}",
    "Its reply didn't pass evaluation: {reasons}",
    "回答が評価に合格しませんでした：{reasons}",
    "답변이 평가를 통과하지 못했습니다: {reasons}",
  ],
  maxTokens: [
    "已达到委派的 Token 上限",
    "The delegation's token limit is reached",
    "委任のトークン上限に達しました",
    "위임의 토큰 한도에 도달했습니다",
  ],
  maxToolCalls: [
    "已达到委派的工具调用上限",
    "The delegation's limit of tool calls is reached",
    "委任のツール呼び出し上限に達しました",
    "위임의 도구 호출 한도에 도달했습니다",
  ],
  maxCost: [
    "已达到委派的费用上限",
    "The delegation's cost limit is reached",
    "委任の費用上限に達しました",
    "위임의 비용 한도에 도달했습니다",
  ],
  runCostBudget: [
    "已超出单次运行的费用预算",
    "It has spent its budget for one run",
    "1 回の実行の予算を超えました",
    "1회 실행 예산을 초과했습니다",
  ],
  runTimeBudget: [
    "已超出单次运行的时间上限",
    "It has used up its time for one run",
    "1 回の実行の時間上限を超えました",
    "1회 실행 시간 한도를 초과했습니다",
  ],
  monthlyBudget: [
    "本月预算已用完",
    "Its budget for this month is spent",
    "今月の予算を使い切りました",
    "이번 달 예산을 모두 사용했습니다",
  ],
  maxWallClock: [
    "已达到委派的时间上限",
    "The delegation's time limit is reached",
    "委任の時間上限に達しました",
    "위임의 시간 한도에 도달했습니다",
  ],
  createEmployee: [
    "创建数字员工 {name}（{roleTitle}）",
    "Create the digital employee {name} ({roleTitle})",
    "デジタル社員 {name}（{roleTitle}）を作成",
    "디지털 직원 {name}({roleTitle}) 만들기",
  ],
  startOrchestration: [
    "运行编排",
    "Run an orchestration",
    "オーケストレーションを実行",
    "오케스트레이션 실행",
  ],
  lookAtScreen: ["查看屏幕", "Look at the screen", "画面を見る", "화면 보기"],
  sendMessage: [
    "发消息给 {recipient}",
    "Message {recipient}",
    "{recipient} にメッセージを送信",
    "{recipient}에게 메시지 보내기",
  ],
  createAutomation: [
    "创建自动化“{title}”（{schedule}）",
    "Set up the automation “{title}” ({schedule})",
    "オートメーション「{title}」（{schedule}）を作成",
    "자동화 “{title}”({schedule}) 만들기",
  ],
  listAutomations: ["查看自动化", "List the automations", "オートメーションを一覧表示", "자동화 목록 보기"],
  changeAutomation: ["更改自动化", "Change an automation", "オートメーションを変更", "자동화 변경"],
  enableAutomation: [
    "启用自动化“{title}”",
    "Switch on the automation “{title}”",
    "オートメーション「{title}」を有効化",
    "자동화 “{title}” 켜기",
  ],
  disableAutomation: [
    "停用自动化“{title}”",
    "Switch off the automation “{title}”",
    "オートメーション「{title}」を無効化",
    "자동화 “{title}” 끄기",
  ],
  rescheduleAutomation: [
    "更改自动化“{title}”的时间",
    "Change the times of the automation “{title}”",
    "オートメーション「{title}」の時刻を変更",
    "자동화 “{title}”의 시간 변경",
  ],
  deleteAutomation: [
    "删除自动化“{title}”",
    "Delete the automation “{title}”",
    "オートメーション「{title}」を削除",
    "자동화 “{title}” 삭제",
  ],
  memorySearch: ["回想", "Look into the memory", "記憶を確認", "기억 살펴보기"],
  memorySave: ["记住", "Remember it", "記憶する", "기억하기"],
  memoryForget: ["忘记", "Forget it", "忘れる", "잊기"],
  memoryImport: [
    "将 {name} 导入记忆",
    "Import {name} into the memory",
    "{name} を記憶に取り込む",
    "{name}을(를) 기억으로 가져오기",
  ],
  wikiList: ["查看 Wiki", "Look into the wiki", "Wiki を確認", "Wiki 살펴보기"],
  wikiRead: ["读取笔记 {name}", "Read the note {name}", "ノート {name} を読む", "노트 {name} 읽기"],
  wikiWrite: [
    "将笔记“{title}”保存到 Wiki",
    "Save the note “{title}” to the wiki",
    "ノート「{title}」を Wiki に保存",
    "노트 “{title}”을(를) Wiki에 저장",
  ],
  wikiImport: [
    "将 {name} 保存到 Wiki",
    "Save {name} to the wiki",
    "{name} を Wiki に保存",
    "{name}을(를) Wiki에 저장",
  ],
  wikiArchive: [
    "将本次对话以“{title}”保存到 Wiki",
    "Save this conversation to the wiki as “{title}”",
    "この会話を「{title}」として Wiki に保存",
    "이 대화를 “{title}”(으)로 Wiki에 저장",
  ],

  allowOnce: ["允许本次", "Allow once", "今回だけ許可", "이번만 허용"],
  reject: ["拒绝", "Don't allow", "許可しない", "허용 안 함"],
  rejectAlways: [
    "拒绝，且本次对话不再询问",
    "Don't allow, and don't ask again in this conversation",
    "許可せず、この会話では再度確認しない",
    "허용하지 않고 이 대화에서 다시 묻지 않기",
  ],

  compact: ["整理对话上下文", "Condense the conversation", "会話のコンテキストを整理", "대화 컨텍스트 정리"],
  compacted: [
    "已整理对话，后续将基于摘要继续。",
    "The conversation is condensed and goes on from its summary.",
    "会話を整理しました。以降は要約をもとに続けます。",
    "대화를 정리했습니다. 이후에는 요약을 바탕으로 계속합니다.",
  ],
  nothingToCompact: [
    "对话还很短，无需整理。",
    "The conversation is still short: there is nothing to condense.",
    "会話はまだ短いため、整理する必要はありません。",
    "대화가 아직 짧아 정리할 내용이 없습니다.",
  ],
  cleared: [
    "已清空上下文，我们重新开始。文件没有改动。",
    "I start afresh and remember nothing of what was said before. Files are as they were.",
    "コンテキストを消去しました。ここから新しく始めます。ファイルは変更していません。",
    "컨텍스트를 비웠습니다. 새로 시작합니다. 파일은 그대로입니다.",
  ],

  noModel: [
    "尚未配置模型：缺少 API key。请先在模型设置中选择一个模型。",
    "No model is set up (missing API key). Choose one in the model settings first.",
    "モデルが設定されていません（missing API key）。先にモデル設定で選択してください。",
    "모델이 설정되지 않았습니다(missing API key). 먼저 모델 설정에서 선택하세요.",
  ],
  setup: [
    "Corvane 智能体使用工作区的模型，本机不保存 API key。\n请在 Corvane 的“设置”中添加模型供应商（或请工作区管理员添加），然后在对话中选择模型。",
    "Corvane agents use your workspace's models; no API key is stored on this computer.\nAdd a model provider in Corvane's Settings (or ask a workspace administrator to), then choose the model in the conversation.",
    "Corvane のエージェントはワークスペースのモデルを使用し、このコンピューターに API key は保存しません。\nCorvane の「設定」でモデル提供元を追加し（またはワークスペース管理者に依頼し）、会話でモデルを選択してください。",
    "Corvane 에이전트는 워크스페이스의 모델을 사용하며 이 컴퓨터에는 API key를 저장하지 않습니다.\nCorvane의 ‘설정’에서 모델 제공업체를 추가한 뒤(또는 워크스페이스 관리자에게 요청한 뒤) 대화에서 모델을 선택하세요.",
  ],
  budgetSpent: [
    "这个目标的 Token 预算已用完，我先停在这里。发送“继续”即可用新的预算接着完成。",
    "This goal has used its token budget, so I stop here. Write “go on” to have me continue with a new one.",
    "この目標のトークン予算を使い切ったため、ここで止めます。「続けて」と送ると新しい予算で続けます。",
    "이 목표의 토큰 예산을 모두 사용하여 여기서 멈춥니다. ‘계속’이라고 보내면 새 예산으로 계속합니다.",
  ],
  manySteps: [
    "已经执行了很多步骤，我先停在这里。发送“继续”即可接着完成。",
    "I have taken very many steps and stop here. Write “go on” to have me continue.",
    "多くの手順を実行したため、ここで一度止めます。続けるには「続けて」と送ってください。",
    "단계를 많이 실행하여 여기서 멈춥니다. 계속하려면 ‘계속’이라고 보내세요.",
  ],
  filtered: [
    "模型服务商的内容规则拦截了这次回答。请换一种说法再试。",
    "The model provider's content rules have stopped this answer. Try putting it differently.",
    "モデル提供元のコンテンツ規則により、この回答は止められました。言い方を変えてお試しください。",
    "모델 제공업체의 콘텐츠 규칙이 이 답변을 막았습니다. 다르게 표현해 보세요.",
  ],
} as const satisfies Readonly<Record<string, Message>>;

/**
 * Derived from the table, so a new entry is usable at once, and a removed or renamed one fails
 * type checking wherever it is still used. This works because the table is declared with `as const
 * satisfies`: its shape is checked against Message, yet its own keys are kept. With a plain Record
 * annotation, WordKey would be just `string`, and a misspelled key would be found only at run
 * time. A key that arrives as an ordinary string has to be narrowed before it can be used.
 */
export type WordKey = keyof typeof texts;
/** Returns a message in the user's language. */
export type Translate = (key: WordKey, names?: Readonly<Record<string, string>>) => string;

/**
 * Narrows a language tag from outside, such as the one that Intl reports for this computer, to a
 * locale that the table covers. Undefined and the empty string both become an empty list of
 * wishes, so it is matchLocale that decides on the language when none is known, just as it does
 * for a tag it has no match for. Callers need no default of their own, and should pass a raw tag
 * through here before they use it as a Locale.
 */
export const localeOf = (locale: string | undefined): Locale => matchLocale(locale ? [locale] : []);

/**
 * Works in two steps, so that the language is settled once and the resulting function can be
 * handed to code that knows nothing of locales. For example, createTranslator("en-US")("read", {
 * name: "notes.html" }) looks up the `read` entry and passes it on with the locale and the name,
 * to be shown as "Read notes.html". The types don't tell which names an entry needs: leaving out
 * `names` for a text with placeholders compiles, so check the entry's braces when adding a call.
 * Values must be strings; convert numbers first. The locale stays fixed for the translator's life,
 * so another language needs another translator.
 */
export const createTranslator =
  (locale: Locale): Translate =>
  (key, names) =>
    formatMessage(texts[key], locale, names);
