/*
 * Texts for sharing a conversation by link, on both sides of that link. Whoever shares chooses
 * whether steps and attachments go along, creates and copies the link, and can revoke it after a
 * confirmation. The errors name the option to leave out before trying again. The `page` entries
 * are for those who open the link: a notice about the snapshot, or word that nothing is there.
 */
import { defineMessages } from "./define.ts";

/**
 * The description makes promises to the person sharing: recognized secrets are removed, later
 * messages stay private, and access lasts until the link is revoked. A change to that behaviour
 * has to change the text in all four languages. `includeFilesHint` narrows the first promise,
 * because attachments go out as they are. In `messageCount` only English inflects: a count of 1
 * gives "1 message" and 3 gives "3 messages". `page.missing` gives one answer for a link that
 * never existed and one that was revoked.
 */
export const conversationShareMessages = defineMessages({
  "conversationShare.title": ["分享对话", "Share conversation", "会話を共有", "대화 공유"],
  "conversationShare.description": [
    "任何获得链接的人都能看到下面的内容，直到你撤销链接。识别出的密码和密钥会被隐去，之后的消息不会公开。",
    "Anyone with the link can read what you see below, until you revoke it. Recognized passwords and keys are removed, and later messages stay private.",
    "リンクを無効にするまで、リンクを知っている人は誰でも以下の内容を閲覧できます。検出されたパスワードやキーは伏せられ、以降のメッセージは公開されません。",
    "링크를 해지하기 전까지 링크가 있는 누구나 아래 내용을 볼 수 있습니다. 인식된 비밀번호와 키는 가려지며 이후 메시지는 공개되지 않습니다.",
  ],
  "conversationShare.includeProcess": [
    "包含执行步骤、命令和输出",
    "Include the agent's steps, commands and outputs",
    "実行ステップ、コマンド、出力を含める",
    "실행 단계, 명령, 출력 포함",
  ],
  "conversationShare.includeFiles": [
    "包含附件",
    "Include attachments",
    "添付ファイルを含める",
    "첨부 파일 포함",
  ],
  "conversationShare.includeFilesHint": [
    "文件将原样公开，最多 {count} 个。",
    "Files are published as they are, {count} at most.",
    "ファイルはそのまま公開されます（最大 {count} 個）。",
    "파일은 그대로 공개되며 최대 {count}개입니다.",
  ],
  "conversationShare.processTitle": ["执行过程", "Steps", "実行過程", "실행 과정"],
  "conversationShare.create": ["创建链接", "Create link", "リンクを作成", "링크 만들기"],
  "conversationShare.links": ["已创建的链接", "Active links", "有効なリンク", "사용 중인 링크"],
  "conversationShare.messageCount": [
    "{count} 条消息",
    "{count, plural, one {# message} other {# messages}}",
    "{count} 件のメッセージ",
    "메시지 {count}개",
  ],
  "conversationShare.copy": ["复制链接", "Copy link", "リンクをコピー", "링크 복사"],
  "conversationShare.copied": ["链接已复制", "Link copied", "リンクをコピーしました", "링크를 복사했습니다"],
  "conversationShare.revoke": ["撤销", "Revoke", "無効にする", "해지"],
  "conversationShare.revokeTitle": [
    "撤销此链接？",
    "Revoke this link?",
    "このリンクを無効にしますか？",
    "이 링크를 해지할까요?",
  ],
  "conversationShare.revokeDescription": [
    "链接及其中的文件将立即无法访问。",
    "The link and its files stop working at once.",
    "リンクとそのファイルは直ちに利用できなくなります。",
    "링크와 파일을 즉시 사용할 수 없게 됩니다.",
  ],
  "conversationShare.revoked": [
    "链接已撤销",
    "Link revoked",
    "リンクを無効にしました",
    "링크를 해지했습니다",
  ],
  "conversationShare.error.tooManyFiles": [
    "附件太多，请取消“包含附件”后重试。",
    "There are too many attachments. Share without them.",
    "添付ファイルが多すぎます。添付なしで共有してください。",
    "첨부 파일이 너무 많습니다. 첨부 없이 공유하세요.",
  ],
  "conversationShare.error.tooLarge": [
    "对话内容过多，请尝试不包含执行步骤。",
    "The conversation is too large. Try it without the steps.",
    "会話が大きすぎます。実行ステップなしでお試しください。",
    "대화가 너무 큽니다. 실행 단계 없이 시도하세요.",
  ],
  "conversationShare.error.file": [
    "有附件已被改动或无法读取，请取消“包含附件”后重试。",
    "An attachment has changed or can't be read. Share without attachments.",
    "変更された、または読み取れない添付ファイルがあります。添付なしで共有してください。",
    "변경되었거나 읽을 수 없는 첨부 파일이 있습니다. 첨부 없이 공유하세요.",
  ],
  "conversationShare.page.notice": [
    "这是一段对话的只读快照，其中包含 AI 生成的内容。",
    "A read-only snapshot of a conversation. It contains AI-generated content.",
    "会話の読み取り専用スナップショットです。AI が生成した内容を含みます。",
    "대화의 읽기 전용 스냅샷입니다. AI가 생성한 내용이 포함되어 있습니다.",
  ],
  "conversationShare.page.missing": [
    "此链接不存在或已被撤销。",
    "This link doesn't exist, or has been revoked.",
    "このリンクは存在しないか、無効になっています。",
    "이 링크는 없거나 해지되었습니다.",
  ],
});
