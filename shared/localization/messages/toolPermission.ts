import { defineMessages } from "./define.ts";

/** What a card says that asks whether an agent may go on. */
export const toolPermissionMessages = defineMessages({
  "toolPermission.ask": ["{title}？", "{title}?", "{title}？", "{title}?"],
  "toolPermission.ask.step": [
    "允许这一步？",
    "Allow this step?",
    "この操作を許可しますか？",
    "이 단계를 허용할까요?",
  ],
  "toolPermission.ask.command": [
    "运行这条命令？",
    "Run this command?",
    "このコマンドを実行しますか？",
    "이 명령을 실행할까요?",
  ],
  "toolPermission.ask.script": [
    "运行 {count} 行的脚本？",
    "Run a script of {count} lines?",
    "{count} 行のスクリプトを実行しますか？",
    "{count}줄짜리 스크립트를 실행할까요?",
  ],
  "toolPermission.ask.connector": [
    "使用 {title}？",
    "Use {title}?",
    "{title} を使用しますか？",
    "{title}을(를) 사용할까요?",
  ],
  "toolPermission.ask.kelt": [
    "以你的身份向 Kelt 发送这个请求？",
    "Send this request to Kelt in your name?",
    "このリクエストをあなたの名義で Kelt に送信しますか？",
    "이 요청을 내 이름으로 Kelt에 보낼까요?",
  ],

  "toolPermission.act.allow": ["允许", "Allow", "許可", "허용"],
  "toolPermission.act.run": ["运行", "Run", "実行", "실행"],
  "toolPermission.act.write": ["写入", "Write", "書き込む", "쓰기"],
  "toolPermission.act.edit": ["修改", "Edit", "編集", "편집"],
  "toolPermission.act.delete": ["删除", "Delete", "削除", "삭제"],
  "toolPermission.act.read": ["读取", "Read", "読み取る", "읽기"],
  "toolPermission.act.open": ["打开", "Open", "開く", "열기"],
  "toolPermission.act.send": ["发送", "Send", "送信", "보내기"],
  "toolPermission.act.save": ["保存", "Save", "保存", "저장"],
  "toolPermission.act.install": ["安装", "Install", "インストール", "설치"],
  "toolPermission.act.create": ["创建", "Create", "作成", "만들기"],
  "toolPermission.act.turnOn": ["开启", "Turn on", "オンにする", "켜기"],

  "toolPermission.field.path": ["位置", "Path", "場所", "위치"],
  "toolPermission.field.name": ["名称", "Name", "名前", "이름"],
  "toolPermission.field.title": ["标题", "Title", "タイトル", "제목"],
  "toolPermission.field.folder": ["文件夹", "Folder", "フォルダー", "폴더"],
  "toolPermission.field.recipient": ["收件人", "To", "宛先", "받는 사람"],
  "toolPermission.field.employeeId": ["以谁的名义", "Written by", "差出人", "보내는 사람"],
  "toolPermission.field.runbook": ["要做的事", "Task", "作業内容", "할 일"],
  "toolPermission.field.schedule": ["时间", "Schedule", "スケジュール", "일정"],
  "toolPermission.field.timezone": ["时区", "Time zone", "タイムゾーン", "시간대"],
  "toolPermission.field.seconds": ["最长时间（秒）", "Time limit (s)", "制限時間（秒）", "제한 시간(초)"],
  "toolPermission.field.all": ["全部替换", "Replace all", "すべて置換", "모두 바꾸기"],
  "toolPermission.field.source": ["来源", "Source", "入手元", "출처"],
});
