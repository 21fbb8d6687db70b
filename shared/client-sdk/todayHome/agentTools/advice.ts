import type { Message } from "@corvane/localization/messages/define.ts";

/** What an agent is told when a tool of the home page can't do something, by failure code. */
export const toolAdvice: ReadonlyMap<string, Message> = new Map<string, Message>(
  Object.entries({
    OSTREL_KELT_AUTH_REQUIRED: [
      "该应用尚未授权。请用 corvane_authorize_todo 打开登录页，由用户本人登录，然后再试一次。",
      "This application isn't signed in. Open its login with corvane_authorize_todo, let the user sign in, then try again.",
      "このアプリは未認証です。corvane_authorize_todo でログイン画面を開き、ユーザー本人がログインしてからもう一度試してください。",
      "이 앱은 인증되지 않았습니다. corvane_authorize_todo로 로그인 화면을 열고 사용자가 직접 로그인한 뒤 다시 시도하세요.",
    ],
    OSTREL_KELT_FORM_CHANGED: [
      "用户确认之后表单又有变化，所以没有处理。请用 corvane_read_todo_workflow 重新阅读，再决定是否继续。",
      "The form is no longer the one that the user has agreed to, so nothing was done. Read it again with corvane_read_todo_workflow before you go on.",
      "ユーザーが確認した後にフォームが変更されたため、処理していません。corvane_read_todo_workflow で読み直してください。",
      "사용자가 확인한 뒤 양식이 변경되어 처리하지 않았습니다. corvane_read_todo_workflow로 다시 읽으세요.",
    ],
    OSTREL_KELT_NODE_CONFIRMATION_REQUIRED: [
      "平台要求用户本人确认，这一步不能由你完成。请告诉用户在首页的“外部待办”中处理。",
      'The platform asks the user to confirm this themselves. Tell them to do it under "External to-dos" on the home page.',
      "プラットフォームが本人の確認を求めています。ホームページの「外部の ToDo」で対応するよう伝えてください。",
      "플랫폼이 사용자 본인의 확인을 요구합니다. 홈의 “외부 할 일”에서 처리하도록 알려 주세요.",
    ],
    OSTREL_KELT_OPINION_REQUIRED: [
      "这个操作需要签批意见。请用 request_user_input 问用户要写什么，再调用一次。",
      "This needs a comment. Ask the user with request_user_input what it should say, then call again.",
      "この操作にはコメントが必要です。request_user_input で内容を確認してから、もう一度呼び出してください。",
      "이 작업에는 의견이 필요합니다. request_user_input으로 내용을 물어본 뒤 다시 호출하세요.",
    ],
    OSTREL_KELT_RECIPIENT_REQUIRED: [
      "这个操作需要指定处理人。请用 corvane_read_todo_workflow 查看可选的人，不确定时问用户。",
      "This needs people to go to. See who can be chosen with corvane_read_todo_workflow, and ask the user if in doubt.",
      "この操作には宛先が必要です。corvane_read_todo_workflow で選べる人を確認し、不明な場合はユーザーに確認してください。",
      "이 작업에는 받을 사람이 필요합니다. corvane_read_todo_workflow로 선택할 수 있는 사람을 확인하고, 불확실하면 사용자에게 물어보세요.",
    ],
    OSTREL_KELT_TODO_NOT_ACTIONABLE: [
      "平台没有为这条待办提供唯一对应的操作。请用 corvane_read_todo_workflow 查看可用操作，或使用流程平台的技能。",
      "The platform offers no single action for this. See what it offers with corvane_read_todo_workflow, or use the skill for the workflow platform.",
      "この操作に一意に対応するものがありません。corvane_read_todo_workflow で可能な操作を確認するか、ワークフローのスキルを使ってください。",
      "이 작업에 해당하는 동작이 하나로 정해지지 않습니다. corvane_read_todo_workflow로 가능한 동작을 확인하거나 워크플로 스킬을 사용하세요.",
    ],
    TODAY_HOME_ACTION_DECLINED: [
      "用户看过之后选择先不处理，所以什么都没有做。不要换一种方式再试；继续其他事情，或问用户想怎么做。",
      "The user has seen this and left it open, so nothing was done. Don't try it in another way: go on with other things, or ask what they want.",
      "ユーザーは内容を確認し、実行しないことを選びました。別の方法で試さず、ほかの作業を続けるか、希望を確認してください。",
      "사용자가 내용을 보고 그대로 두기로 해 아무것도 하지 않았습니다. 다른 방법으로 시도하지 말고 다른 일을 계속하거나 원하는 바를 물어보세요.",
    ],
    TODAY_HOME_ACTION_NEEDS_CLICK: [
      "这需要用户本人点击确认，而这里没有人能点击，所以什么都没有做。请告诉用户：可以在首页的“外部待办”中自己处理。",
      'This needs the user\'s own click, and nobody can click here, so nothing was done. Tell them that they can do it themselves under "External to-dos" on the home page.',
      "これには本人のクリックが必要ですが、ここでは誰もクリックできないため、何も行っていません。ホームページの「外部の ToDo」で自分で対応できることを伝えてください。",
      "사용자가 직접 클릭해야 하는 일인데 여기서는 클릭할 사람이 없어 아무것도 하지 않았습니다. 홈의 “외부 할 일”에서 직접 처리할 수 있다고 알려 주세요.",
    ],
    TODAY_HOME_CARD_NOT_FOUND: [
      "页面上没有这张卡片，或用户已无权查看其来源。请先用 corvane_read_visible_page 查看页面。",
      "The page has no such card, or the user may no longer see its sources. Look at the page with corvane_read_visible_page first.",
      "ページにそのカードがないか、情報源を閲覧できなくなっています。先に corvane_read_visible_page でページを確認してください。",
      "페이지에 이 카드가 없거나 출처를 더 이상 볼 수 없습니다. 먼저 corvane_read_visible_page로 페이지를 확인하세요.",
    ],
    TODAY_HOME_FORM_UNREAD: [
      "你还没有读完这张表单的当前内容，所以没有询问用户。请用 corvane_read_todo_workflow 读完每一页，再决定是否继续。",
      "You haven't read the whole form as it is now, so the user wasn't asked. Read every page with corvane_read_todo_workflow before you go on.",
      "現在のフォームをまだ最後まで読んでいないため、ユーザーには確認していません。corvane_read_todo_workflow で全ページを読んでから進めてください。",
      "현재 양식을 아직 끝까지 읽지 않아 사용자에게 묻지 않았습니다. corvane_read_todo_workflow로 모든 페이지를 읽은 뒤 진행하세요.",
    ],
    TODAY_HOME_INPUT_INVALID: [
      "参数不符合要求。请按工具的说明重新填写。",
      "The input isn't valid. Follow the tool's schema.",
      "入力が正しくありません。ツールの定義に従ってください。",
      "입력이 올바르지 않습니다. 도구의 형식에 맞추세요.",
    ],
    TODAY_HOME_QUESTION_CLOSED: [
      "这个问题已经不用回答了。请用 corvane_read_auto_approval 查看现有的问题。",
      "This question needs no answer any more. See the open ones with corvane_read_auto_approval.",
      "この質問への回答はもう不要です。corvane_read_auto_approval で未回答の質問を確認してください。",
      "이 질문에는 더 이상 답할 필요가 없습니다. corvane_read_auto_approval로 남은 질문을 확인하세요.",
    ],
    TODAY_HOME_RULES_CHANGED: [
      "自动审批规则已有变化，所以没有执行。请用 corvane_read_auto_approval 重新读取，再继续。",
      "The rules for automatic approval have changed, so nothing was done. Read them again with corvane_read_auto_approval.",
      "自動承認のルールが変更されたため、何も行っていません。corvane_read_auto_approval でもう一度読み取ってください。",
      "자동 승인 규칙이 변경되어 아무것도 하지 않았습니다. corvane_read_auto_approval로 다시 읽으세요.",
    ],
    TODAY_HOME_TODO_CHANGED: [
      "用户确认期间，这条待办有了变化，所以没有处理。请重新查看，再决定是否继续。",
      "The to-do has changed while the user was asked, so nothing was done. Read it again before you go on.",
      "確認中にこのタスクが変更されたため、処理していません。もう一度内容を確認してください。",
      "확인하는 동안 할 일이 변경되어 처리하지 않았습니다. 다시 확인한 뒤 진행하세요.",
    ],
    TODAY_HOME_TODO_READ_ONLY: [
      "这条待办只能查看，不能处理。请如实告诉用户。",
      "This to-do can only be read. Tell the user so.",
      "このタスクは閲覧のみ可能です。その旨をユーザーに伝えてください。",
      "이 할 일은 보기만 할 수 있습니다. 사용자에게 그대로 알리세요.",
    ],
    TODAY_REMINDER_NOT_FOUND: [
      "没有这个提醒。请用 corvane_list_reminders 查看现有提醒。",
      "There is no such reminder. See those that exist with corvane_list_reminders.",
      "そのリマインダーはありません。corvane_list_reminders で確認してください。",
      "해당 알림이 없습니다. corvane_list_reminders로 확인하세요.",
    ],
    TODAY_REMINDER_TIME_MISSING: [
      "缺少提醒时间。请用 request_user_input 问用户什么时候提醒。",
      "The time is missing. Ask the user with request_user_input when to remind them.",
      "時刻がありません。request_user_input でいつ知らせるかを確認してください。",
      "시간이 없습니다. request_user_input으로 언제 알릴지 물어보세요.",
    ],
    TODAY_REMINDER_TIME_PAST: [
      "这个时间已经过去。请换一个将来的时间，或问用户。",
      "That time is over. Choose one to come, or ask the user.",
      "その時刻は過ぎています。これからの時刻にするか、ユーザーに確認してください。",
      "이미 지난 시간입니다. 앞으로의 시간을 고르거나 사용자에게 물어보세요.",
    ],
  } as const satisfies Readonly<Record<string, Message>>),
);
