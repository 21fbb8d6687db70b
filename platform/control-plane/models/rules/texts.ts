/*
 * Holds the wording of the replies in four languages and turns a key with its values into a
 * finished message. Each message lists its versions in one fixed order, and the placeholders in
 * braces are filled from the values that a task passes under the same names. The example requests
 * are kept apart from the replies and are inserted into the greeting and the help as a bulleted
 * list. The tasks receive a translator that is already bound to the conversation's language, so
 * they deal only with keys and values.
 */
import type { Locale } from "@corvane/localization/locales.ts";
import type { Message } from "@corvane/localization/messages/define.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";

/** What the rules answer, in zh-CN, en-US, ja-JP and ko-KR. */
const texts = {
  greet: [
    "你好！我是 Corvane 自带的离线小助手，按固定规则处理简单的文件请求。可以试试：\n{examples}\n\n想用真正的模型，问我“怎么连接模型”。",
    "Hello! I'm the small offline assistant that comes with Corvane. I follow fixed rules and can do simple things with files. Try one of these:\n{examples}\n\nFor a real model, ask me “How do I connect a model?”",
    "こんにちは！Corvane に付属の小さなオフラインアシスタントです。決まったルールで、ファイルの簡単な作業ができます。たとえば：\n{examples}\n\n本物のモデルを使うには「モデルを接続する方法を教えて」と聞いてください。",
    "안녕하세요! Corvane에 들어 있는 작은 오프라인 도우미입니다. 정해진 규칙에 따라 파일에 관한 간단한 일을 합니다. 이렇게 말해 보세요:\n{examples}\n\n실제 모델을 쓰려면 “모델 연결 방법 알려줘”라고 물어보세요.",
  ],
  introduce: [
    "我是 Corvane 自带的离线小助手，在还没有连接模型时为你服务。我不是大语言模型：我按固定的规则工作，能查看和整理这个文件夹里的文件，但不会推理，也不会写文章。想用真正的模型，问我“怎么连接模型”。",
    "I'm the small offline assistant that comes with Corvane, here until a model is connected. I'm not a language model: I follow fixed rules. I can look after the files in this folder, but I can't reason or write texts. For a real model, ask me “How do I connect a model?”",
    "Corvane に付属の小さなオフラインアシスタントです。モデルが接続されるまでお手伝いします。大規模言語モデルではなく、決まったルールで動いています。このフォルダーのファイルを見たり整理したりできますが、推論や文章の作成はできません。本物のモデルを使うには「モデルを接続する方法を教えて」と聞いてください。",
    "Corvane에 들어 있는 작은 오프라인 도우미입니다. 모델이 연결될 때까지 도와 드립니다. 대규모 언어 모델이 아니라 정해진 규칙에 따라 움직입니다. 이 폴더의 파일을 살펴보고 정리할 수 있지만, 추론하거나 글을 지어내지는 못합니다. 실제 모델을 쓰려면 “모델 연결 방법 알려줘”라고 물어보세요.",
  ],
  help: [
    "你可以这样对我说：\n{examples}\n\n更复杂的工作需要真正的模型，问我“怎么连接模型”就好。",
    "You can say things like these:\n{examples}\n\nAnything beyond that takes a real model. Just ask me “How do I connect a model?”",
    "こんなふうに話しかけてください：\n{examples}\n\nもっと複雑な作業には本物のモデルが必要です。「モデルを接続する方法を教えて」と聞いてください。",
    "이렇게 말씀해 보세요:\n{examples}\n\n더 복잡한 일에는 실제 모델이 필요합니다. “모델 연결 방법 알려줘”라고 물어보세요.",
  ],
  connect: [
    "请工作空间管理员打开“设置 → AI 模型”，选择服务商，粘贴密钥，测试后保存。任何兼容 Chat Completions 接口的服务都可以作为自定义连接添加。保存后，新的对话就会使用它。",
    "A workspace administrator opens Settings → AI models, picks a provider, pastes its key, tests it and saves. Any service that speaks the chat-completions protocol can be added as a custom connection. New conversations use it at once.",
    "ワークスペースの管理者が「設定 → AI モデル」でプロバイダーを選び、キーを貼り付けてテストし、保存します。Chat Completions 形式のサービスはカスタム接続として追加できます。保存すると、新しい会話から使われます。",
    "워크스페이스 관리자가 “설정 → AI 모델”에서 제공업체를 고르고 키를 붙여 넣은 뒤 테스트하고 저장합니다. Chat Completions 형식의 서비스는 사용자 지정 연결로 추가할 수 있습니다. 저장하면 새 대화부터 사용됩니다.",
  ],
  part: ["再见！", "Goodbye!", "さようなら！", "안녕히 가세요!"],
  thank: [
    "不客气！有需要随时说。",
    "You're welcome! I'm here when you need me.",
    "どういたしまして！必要なときはいつでもどうぞ。",
    "천만에요! 필요할 때 언제든 말씀하세요.",
  ],
  unknown: [
    "抱歉，这个我没听懂，或者还不会。我只认得一些固定的说法，比如：\n{examples}\n\n要自由地提要求，需要连接真正的模型：问我“怎么连接模型”。",
    "Sorry, I don't understand that, or I can't do it. I only know certain phrases, such as:\n{examples}\n\nTo ask for anything you like, connect a real model: ask me “How do I connect a model?”",
    "すみません、理解できないか、できないことのようです。決まった言い方しかわかりません。たとえば：\n{examples}\n\n自由に頼むには本物のモデルが必要です。「モデルを接続する方法を教えて」と聞いてください。",
    "죄송합니다. 이해하지 못했거나 할 수 없는 일입니다. 정해진 표현만 알아듣습니다. 예를 들면:\n{examples}\n\n자유롭게 부탁하려면 실제 모델이 필요합니다. “모델 연결 방법 알려줘”라고 물어보세요.",
  ],
  whichFile: [
    "你说的是哪个文件？请带上文件名，比如“总结 notes.md”。",
    "Which file do you mean? Please name it, as in “summarise notes.md”.",
    "どのファイルのことですか？「notes.md を要約して」のように、ファイル名を入れてください。",
    "어떤 파일을 말씀하시나요? “notes.md 요약해줘”처럼 파일 이름을 함께 적어 주세요.",
  ],
  newName: [
    "新文件叫什么名字？请带上文件名，比如“新建 notes.md”。",
    "What shall the new file be called? Please name it, as in “create notes.md”.",
    "新しいファイルの名前は何ですか？「notes.md を作って」のように、ファイル名を入れてください。",
    "새 파일의 이름은 무엇인가요? “notes.md 만들어줘”처럼 파일 이름을 함께 적어 주세요.",
  ],
  nearly: [
    "没有找到 {file}，所以没有改动。你是说 {near} 吗？",
    "There is no {file}, so nothing has changed. Do you mean {near}?",
    "{file} が見つからないため、変更していません。{near} のことですか？",
    "{file} 파일을 찾지 못해 바꾸지 않았습니다. {near} 파일을 말씀하시나요?",
  ],
  wordForWord: [
    "我只会原样写入文字，不会自己构思内容。如果要写的就是“{words}”，请给它加上引号；要我来写，需要连接真正的模型：问我“怎么连接模型”。",
    "I only write what I'm given, word for word. If “{words}” is what shall stand there, put it in quotation marks. To have something written for you, connect a real model: ask me “How do I connect a model?”",
    "渡された文字をそのまま書き込むことしかできません。「{words}」という文字そのものを書く場合は、かぎかっこで囲んでください。内容を考えて書くには本物のモデルが必要です。「モデルを接続する方法を教えて」と聞いてください。",
    "주어진 글자를 그대로 쓰는 일만 할 수 있습니다. “{words}”라는 글자 그대로 쓰려면 따옴표로 묶어 주세요. 내용을 지어서 쓰려면 실제 모델이 필요합니다. “모델 연결 방법 알려줘”라고 물어보세요.",
  ],
  onlyText: [
    "{file} 不是纯文本格式，我写出来的会打不开。可以换成 .md 或 .txt 文件。",
    "{file} wouldn't open if I wrote it: I can only write plain text. A .md or .txt file will do.",
    "{file} はテキスト形式ではないため、書き込んでも開けなくなります。.md か .txt にしてください。",
    "{file} 파일은 일반 텍스트 형식이 아니어서 제가 쓰면 열리지 않습니다. .md나 .txt 파일로 해 주세요.",
  ],

  here: ["这个文件夹", "This folder", "このフォルダー", "이 폴더"],
  listing: [
    "{folder}里有 {entries}：",
    "{folder} has {entries}:",
    "{folder}には{entries}があります：",
    "{folder}에 {entries}가 있습니다:",
  ],
  and: ["、", " and ", "、", ", "],
  folders: ["{count} 个文件夹", "{count} folder(s)", "フォルダー {count} 個", "폴더 {count}개"],
  files: ["{count} 个文件", "{count} file(s)", "ファイル {count} 個", "파일 {count}개"],
  emptyFolder: [
    "{folder}还是空的。想新建文件，可以说“新建 notes.md，内容是：买牛奶”。",
    "{folder} is still empty. To make a file, say “create notes.md with buy milk”.",
    "{folder}はまだ空です。ファイルを作るには「notes.md に「牛乳を買う」と書いて」と言ってください。",
    "{folder}는 아직 비어 있습니다. 파일을 만들려면 “notes.md에 '우유 사기'라고 써줘”라고 말해 보세요.",
  ],
  more: ["……还有 {count} 项", "… and {count} more", "…ほか {count} 件", "…외 {count}개"],
  kinds: ["文件类型：{kinds}", "Kinds of files: {kinds}", "ファイルの種類：{kinds}", "파일 종류: {kinds}"],
  inside: ["{count} 项", "{count} inside", "{count} 件", "{count}개"],

  content: ["{file} 的内容：", "This is {file}:", "{file} の内容です：", "{file}의 내용입니다:"],
  beginning: [
    "{file} 有 {lines} 行，这是前 {shown} 行：",
    "{file} has {lines} lines. These are the first {shown}:",
    "{file} は {lines} 行あります。最初の {shown} 行です：",
    "{file} 파일은 {lines}줄입니다. 처음 {shown}줄입니다:",
  ],
  emptyFile: ["{file} 是空的。", "{file} is empty.", "{file} は空です。", "{file} 파일은 비어 있습니다."],
  size: [
    "{file}：{lines} 行，{words} 字，{characters} 个字符。",
    "{file}: {lines} line(s), {words} word(s), {characters} character(s).",
    "{file}：{lines} 行、{words} 語、{characters} 文字。",
    "{file}: {lines}줄, 단어 {words}개, 글자 {characters}자.",
  ],
  sizeAtLeast: [
    "{file} 很长，我只读了前 {lines} 行：{words} 字，{characters} 个字符。",
    "{file} is long. I have read its first {lines} lines: {words} word(s), {characters} character(s).",
    "{file} は長いため、最初の {lines} 行だけ読みました：{words} 語、{characters} 文字。",
    "{file} 파일은 길어서 처음 {lines}줄만 읽었습니다: 단어 {words}개, 글자 {characters}자.",
  ],
  headings: ["标题：", "Headings:", "見出し：", "제목:"],
  opening: ["开头：", "It begins:", "冒頭：", "시작 부분:"],
  noUnderstanding: [
    "我只能摘出结构和开头；要归纳意思，需要连接真正的模型。",
    "I can only show how it is built and how it begins. To sum up what it means takes a real model.",
    "構成と冒頭を抜き出しただけです。意味の要約には本物のモデルが必要です。",
    "구조와 시작 부분만 보여 드립니다. 뜻을 요약하려면 실제 모델이 필요합니다.",
  ],

  found: [
    "找到 {count} 处“{text}”：",
    "“{text}” is found in {count} place(s):",
    "「{text}」が {count} 件見つかりました：",
    "“{text}” 검색 결과 {count}곳:",
  ],
  foundNames: [
    "名字里有“{text}”的文件：",
    "These names have “{text}” in them:",
    "名前に「{text}」を含むもの：",
    "이름에 “{text}”이 들어 있는 항목:",
  ],
  notFound: [
    "没有找到“{text}”。",
    "“{text}” is nowhere to be found.",
    "「{text}」は見つかりませんでした。",
    "“{text}” 검색 결과가 없습니다.",
  ],

  created: ["已新建 {file}：", "I've made {file}:", "{file} を作成しました：", "{file} 파일을 만들었습니다:"],
  createdEmpty: [
    "已新建空文件 {file}。要写内容，可以说“在 {file} 末尾添加一行：买牛奶”。",
    "I've made {file}; it is empty. To write something into it, say “add buy milk to {file}”.",
    "空のファイル {file} を作成しました。書き込むには「{file}に「牛乳を買う」を追加して」と言ってください。",
    "빈 파일 {file} 파일을 만들었습니다. 내용을 쓰려면 “{file}에 '우유 사기'를 추가해줘”라고 말해 보세요.",
  ],
  exists: [
    "{file} 已经存在，我没有改动它。要加内容，说“在 {file} 末尾添加一行：……”；要整个换掉，说“覆盖 {file}：……”。",
    "{file} exists already, and I've left it as it is. To add to it, say “add … to {file}”; to replace all of it, “overwrite {file}: …”.",
    "{file} はすでにあるため、変更していません。追記するには「{file}に「…」を追加して」、全体を置き換えるには「{file}を「…」で上書きして」と言ってください。",
    "{file} 파일이 이미 있어 그대로 두었습니다. 내용을 더하려면 “{file}에 '…'를 추가해줘”, 전부 바꾸려면 “{file}을 '…'로 덮어써줘”라고 말해 보세요.",
  ],
  overwritten: [
    "{file} 的内容已换成：",
    "{file} now says:",
    "{file} の内容を次のとおり置き換えました：",
    "{file}의 내용을 다음으로 바꿨습니다:",
  ],
  appended: [
    "已添加到 {file} 的末尾：",
    "I've added this at the end of {file}:",
    "{file} の末尾に追加しました：",
    "{file} 끝에 추가했습니다:",
  ],
  replaced: [
    "已把 {file} 里的 {count} 处“{old}”改成“{new}”。",
    "I've changed “{old}” to “{new}” in {count} place(s) of {file}.",
    "{file} の「{old}」を「{new}」に変えました（{count} か所）。",
    "{file}에서 {count}곳을 바꿨습니다: “{old}” → “{new}”",
  ],
  notInFile: [
    "{file} 里没有“{old}”，所以没有改动。",
    "“{old}” doesn't stand in {file}, so nothing has changed.",
    "{file} に「{old}」がないため、変更していません。",
    "{file}에 “{old}” 문구가 없어 바꾸지 않았습니다.",
  ],
  inWord: [
    "{file} 里的“{old}”也出现在“{word}”里，所以没有改动。请把要改的词写完整。",
    "“{old}” is also a part of “{word}” in {file}, so nothing has changed. Give me the whole words to change.",
    "{file} の「{old}」は「{word}」の一部にもなっているため、変更していません。変える語を省略せずに書いてください。",
    "{file}에서 “{old}” 문구는 “{word}”의 일부이기도 해서 바꾸지 않았습니다. 바꿀 낱말을 온전히 적어 주세요.",
  ],
  tooLong: [
    "{file} 太长，我没法安全地改动它。",
    "{file} is too long for me to change it safely.",
    "{file} は長すぎるため、安全に変更できません。",
    "{file} 파일은 너무 길어 안전하게 바꿀 수 없습니다.",
  ],
  ran: ["{command} 的输出：", "{command} says:", "{command} の出力：", "{command}의 출력:"],
  ranSilently: [
    "{command} 已运行，没有输出。",
    "{command} has run and said nothing.",
    "{command} を実行しました。出力はありません。",
    "{command} 명령을 실행했습니다. 출력은 없습니다.",
  ],

  remindOfWhat: [
    "要提醒你什么？比如“九点提醒我给工厂打电话”。",
    "What shall I remind you of? For example: “remind me at nine to call Ann”.",
    "何をお知らせしますか？たとえば「9時に電話をリマインドして」。",
    "무엇을 알려 드릴까요? 예: “9시에 '전화하기'라고 알려줘”.",
  ],
  remindWhen: [
    "什么时候提醒你？每次说一个时间，比如“1月5日九点提醒我给工厂打电话”或“每周一九点提醒我打卡”。",
    "When shall I remind you? Say one time, as in “remind me on January 5 at nine to call Ann” or “remind me every Monday at nine to clock in”.",
    "いつお知らせしますか？一度に一つの時刻でお願いします。たとえば「1月5日の9時に電話をリマインドして」「毎週月曜9時に出勤をリマインドして」。",
    "언제 알려 드릴까요? 한 번에 한 시각만 말해 주세요. 예: “1월 5일 9시에 '전화하기'라고 알려줘”, “매주 월요일 9시에 '출근하기'라고 알려줘”.",
  ],
  timeIsOver: [
    "这个时间已经过了。改到什么时候提醒你？",
    "That time is over. When shall I remind you instead?",
    "その時刻はもう過ぎています。いつお知らせしますか？",
    "이미 지난 시간입니다. 언제 알려 드릴까요?",
  ],
  officeReady: [
    "工具已装好，你也已登录。待办会出现在首页的“待办”里。",
    "The tool is installed and you are signed in. Your to-dos are on the home page.",
    "ツールをインストールし、サインインも完了しました。To-Do はホームに表示されます。",
    "도구를 설치했고 로그인도 마쳤습니다. 할 일은 홈에 표시됩니다.",
  ],
  officeClosed: [
    "工具已装好，但还没有登录。可以再点一次“登录”。",
    "The tool is installed, but you aren't signed in yet. Choose “Sign in” again when you like.",
    "ツールをインストールしましたが、サインインはまだです。もう一度「サインイン」を選んでください。",
    "도구를 설치했지만 아직 로그인하지 않았습니다. “로그인”을 다시 선택해 주세요.",
  ],
  officeFailed: [
    "登录工具没有装好（{reason}）。可以再点一次“登录”重试。",
    "The login tool couldn't be installed ({reason}). Choose “Sign in” again to retry.",
    "ログインツールをインストールできませんでした（{reason}）。もう一度「サインイン」を選んでください。",
    "로그인 도구를 설치하지 못했습니다({reason}). “로그인”을 다시 선택해 주세요.",
  ],
  reminderSet: [
    "好，{when} 提醒你：{title}",
    "I'll remind you {when}: {title}",
    "{when} にお知らせします：{title}",
    "{when}에 알려 드리겠습니다: {title}",
  ],
  remindedInApp: [
    "提醒会出现在你电脑上的应用里，不会发到手机。",
    "It comes in the application on your computer, not on your phone.",
    "お知らせはコンピューターのアプリに表示され、スマートフォンには届きません。",
    "알림은 컴퓨터의 앱에 표시되며 휴대폰으로는 오지 않습니다.",
  ],
  reminderList: ["你的提醒：", "Your reminders:", "リマインダー：", "알림:"],
  noReminders: [
    "现在没有提醒。可以说“九点提醒我给工厂打电话”。",
    "You have no reminders. Say “remind me at nine to call Ann” to set one.",
    "リマインダーはありません。「9時に電話をリマインドして」と言ってください。",
    "알림이 없습니다. “9시에 '전화하기'라고 알려줘”라고 말해 보세요.",
  ],
  colon: ["：", ": ", "：", ": "],
  everyDay: ["每天 {time}", "every day at {time}", "毎日 {time}", "매일 {time}"],
  everyWeek: ["每{day} {time}", "every {day} at {time}", "毎週{day} {time}", "매주 {day} {time}"],
  onDay: ["{day} {time}", "on {day} at {time}", "{day} {time}", "{day} {time}"],
  remembered: ["好，我记住了。", "I'll remember that.", "覚えておきます。", "기억하겠습니다."],
  notMemorable: [
    "这条我没有记。太短或太长的内容、密码和指令都不进记忆。",
    "I haven't kept this. Passwords, orders and what is very short or long stay out of my memory.",
    "これは覚えていません。パスワードや指示、短すぎる・長すぎる内容は記憶しません。",
    "이 내용은 기억하지 않았습니다. 비밀번호, 지시, 너무 짧거나 긴 내용은 기억에 담지 않습니다.",
  ],
  known: ["我记得这些：", "This is what I remember:", "覚えていること：", "기억하고 있는 내용입니다:"],
  nothingKnown: [
    "我还没有记住什么。可以说“记住：我喜欢简短的回答”。",
    "I don't remember anything yet. Say “remember that I like short answers”.",
    "まだ何も覚えていません。「覚えて：短い回答が好き」と言ってください。",
    "아직 기억한 것이 없습니다. “기억해 줘: 짧은 답이 좋아”라고 말해 보세요.",
  ],
  forgotten: ["好，已经忘掉了。", "I've forgotten it.", "忘れました。", "잊었습니다."],
  unknownFact: [
    "我记住的事里没有“{text}”。",
    "Nothing that I remember says “{text}”.",
    "覚えていることに「{text}」はありません。",
    "기억한 내용에 “{text}” 문구가 없습니다.",
  ],
  briefWhen: [
    "简报改到几点？比如“晚报六点发”。",
    "When shall the brief come? For example: “move the evening brief to 6 pm”.",
    "ブリーフは何時にしますか？たとえば「夕刊を18時にして」。",
    "브리핑을 몇 시에 받으시겠어요? 예: “석간을 18시로 바꿔줘”.",
  ],
  morningBriefSet: [
    "早报改为每天 {time}。",
    "The morning brief now comes at {time}.",
    "朝刊は毎日 {time} に届きます。",
    "조간은 매일 {time}에 옵니다.",
  ],
  eveningBriefSet: [
    "晚报改为每天 {time}。",
    "The evening brief now comes at {time}.",
    "夕刊は毎日 {time} に届きます。",
    "석간은 매일 {time}에 옵니다.",
  ],
  refused: [
    "你没有允许这一步，所以我没有做。",
    "You didn't allow this, so I haven't done it.",
    "許可されなかったため、実行していません。",
    "허용하지 않으셔서 실행하지 않았습니다.",
  ],
  neverAsked: [
    "这一步需要你的许可，但这个对话设置为从不询问，所以我没有做。",
    "This needs your permission, and this conversation is set never to ask for it. So I haven't done it.",
    "この操作には許可が必要ですが、この会話は確認しない設定のため、実行していません。",
    "허락이 필요한 일이지만 이 대화는 묻지 않도록 설정되어 있어 실행하지 않았습니다.",
  ],
  missing: [
    "没有找到 {name}。问我“这里有什么”，就能看到有哪些文件。",
    "There is no {name}. Ask me “what is here?” to see the files.",
    "{name} が見つかりません。「ここに何がありますか」と聞くと、ファイルを確認できます。",
    "“{name}” 항목을 찾지 못했습니다. “여기 뭐가 있어?”라고 물으면 파일을 볼 수 있습니다.",
  ],
  notText: [
    "{name} 不是文本文件，我读不了。",
    "{name} isn't a text file, so I can't read it.",
    "{name} はテキストファイルではないため、読めません。",
    "{name} 파일은 텍스트 파일이 아니어서 읽을 수 없습니다.",
  ],
  failed: [
    "这一步没有成功：{reason}",
    "That didn't work: {reason}",
    "うまくいきませんでした：{reason}",
    "잘되지 않았습니다: {reason}",
  ],
  noTool: [
    "我现在做不了这件事：这个对话没有给我所需的工具。只做计划时，我不能改动文件或运行命令。",
    "I can't do that now: this conversation doesn't give me the tool for it. While only a plan is made, I can't change files or run commands.",
    "今はできません。この会話では必要なツールが使えません。計画だけを立てるときは、ファイルの変更やコマンドの実行はできません。",
    "지금은 할 수 없습니다. 이 대화에는 필요한 도구가 없습니다. 계획만 세울 때는 파일을 바꾸거나 명령을 실행할 수 없습니다.",
  ],
} as const satisfies Readonly<Record<string, Message>>;

/** What people may say; each stands for one thing that the rules can do. */
export const examples: readonly Message[] = [
  ["这里有什么？", "What is here?", "ここに何がありますか？", "여기 뭐가 있어?"],
  [
    "新建 notes.md，内容是：买牛奶",
    "Create notes.md with buy milk",
    "notes.md に「牛乳を買う」と書いて",
    "notes.md에 '우유 사기'라고 써줘",
  ],
  ["总结 notes.md", "Summarize notes.md", "notes.md を要約して", "notes.md 요약해줘"],
  [
    "在 notes.md 末尾添加一行：给小林打电话",
    "Add call Ann to notes.md",
    "notes.mdに「林さんに電話」を追加して",
    "notes.md에 '전화하기'를 추가해줘",
  ],
  [
    "把 notes.md 里的“牛奶”改成“豆浆”",
    "Change milk to tea in notes.md",
    "notes.mdの「牛乳」を「お茶」に変えて",
    "notes.md에서 '우유'를 '두유'로 바꿔줘",
  ],
  [
    "notes.md 有多少字？",
    "How many words are in notes.md?",
    "notes.mdの文字数を教えて",
    "notes.md 글자 수 알려줘",
  ],
  ["搜索“牛奶”", "Find “milk”", "「牛乳」を探して", "'우유' 찾아줘"],
  [
    "给这个文件夹做个概览",
    "Give me an overview of this folder",
    "このフォルダーの概要を教えて",
    "이 폴더 요약해줘",
  ],
  [
    "明天九点提醒我给工厂打电话",
    "Remind me at nine to call Ann",
    "明日9時に電話をリマインドして",
    "내일 9시에 '전화하기'라고 알려줘",
  ],
  ["运行 `git status`", "Run `git status`", "`git status` を実行して", "`git status` 실행해줘"],
];

/**
 * Derived from the table, so a key that has no text is a compile error wherever a message is
 * requested, and removing a text shows up at its uses.
 */
export type TextKey = keyof typeof texts;
/** Returns a message in the conversation's language. */
export type Translate = (key: TextKey, values?: Readonly<Record<string, string | number>>) => string;

/**
 * Binds the language once; the returned function fills in the message and then settles the English
 * plurals. "1 file(s)" becomes "1 file", "3 file(s)" becomes "3 files" and "50+ place(s)" becomes
 * "50+ places", as only an exact "1" is singular. The pattern needs the number directly before a
 * single word, so a new text has to keep that form, or the "(s)" stays visible. The other
 * languages don't use the mark and pass through unchanged.
 */
export const createTranslator =
  (locale: Locale): Translate =>
  (key, values) =>
    // "1 file(s)" is how the texts leave the number open.
    formatMessage(texts[key], locale, values).replace(
      /\b([\d,]+\+?)( \w+)\(s\)/g,
      (_all, count: string, word: string) => `${count}${word}${count === "1" ? "" : "s"}`,
    );

/**
 * Takes the examples from the start, so their order decides which ones a short list shows: the
 * greeting asks for three and gets the first three. Without a count all are listed, and a count
 * above their number does no harm, as the slice simply ends with the array.
 */
export const exampleList = (locale: Locale, count = examples.length): string =>
  examples
    .slice(0, count)
    .map((example) => `- ${formatMessage(example, locale)}`)
    .join("\n");
