/*
 * Texts for a conversation that works in a cloud sandbox. One group covers its desktop, which may
 * be absent, starting or failed. The other covers which device holds the conversation, since
 * sending a message from a device moves it there.
 */
import { defineMessages } from "./define.ts";

/**
 * `heldElsewhere` and `runningElsewhere` differ in what a message costs: the second also warns
 * that the run on the other device stops. `takenOver` and `takenOverWhileRunning` speak to the
 * device that lost the conversation, and again only the second mentions a stopped run. Both take
 * `{title}`, and the quotation marks around it belong to each language's text, so the value should
 * come without any.
 */
export const cloudSandboxMessages = defineMessages({
  "cloudSandbox.noDesktop": [
    "此沙箱没有图形桌面",
    "This sandbox has no graphical desktop",
    "このサンドボックスにはデスクトップ画面がありません",
    "이 샌드박스에는 그래픽 데스크톱이 없습니다",
  ],
  "cloudSandbox.noDesktopDetail": [
    "智能体在这里通过命令和文件完成工作。每一步都显示在对话中，成果会作为附件交付。",
    "The agent works here with commands and files. The conversation shows each step, and results arrive as attachments.",
    "エージェントはここでコマンドとファイルを使って作業します。各ステップは会話に表示され、成果は添付ファイルで届きます。",
    "에이전트는 여기서 명령과 파일로 작업합니다. 각 단계는 대화에 표시되고 결과는 첨부 파일로 전달됩니다.",
  ],
  "cloudSandbox.desktop": ["云端桌面", "Cloud desktop", "クラウドデスクトップ", "클라우드 데스크톱"],
  "cloudSandbox.desktopStarting": [
    "云端桌面正在启动。",
    "The cloud desktop is starting.",
    "クラウドデスクトップを起動しています。",
    "클라우드 데스크톱을 시작하는 중입니다.",
  ],
  "cloudSandbox.desktopFailed": [
    "云端桌面未能启动。",
    "The cloud desktop didn't start.",
    "クラウドデスクトップを起動できませんでした。",
    "클라우드 데스크톱을 시작하지 못했습니다.",
  ],
  "cloudSandbox.heldElsewhere": [
    "此对话目前由另一台设备持有。发送消息即可在这里继续。",
    "Another device holds this conversation. Send a message to continue it here.",
    "この会話は別のデバイスで使われています。メッセージを送ると、ここで続けられます。",
    "이 대화는 다른 기기에서 사용 중입니다. 메시지를 보내면 여기에서 이어집니다.",
  ],
  "cloudSandbox.stopped": [
    "已停止。发送消息即可在这里继续。",
    "Stopped. Send a message to continue here.",
    "停止しました。メッセージを送ると、ここで続けられます。",
    "중지되었습니다. 메시지를 보내면 여기에서 이어집니다.",
  ],
  "cloudSandbox.runningElsewhere": [
    "此对话正在另一台设备上运行。发送消息会停止那边的运行，并在这里继续。",
    "This conversation is running on another device. Sending a message stops it there and continues it here.",
    "この会話は別のデバイスで実行中です。メッセージを送ると、そちらを止めてここで続けます。",
    "이 대화는 다른 기기에서 실행 중입니다. 메시지를 보내면 그쪽은 중지되고 여기에서 이어집니다.",
  ],
  "cloudSandbox.takenOver": [
    "另一台设备接管了“{title}”。",
    "Another device took over “{title}”.",
    "別のデバイスが「{title}」を引き継ぎました。",
    "다른 기기가 “{title}”을(를) 이어받았습니다.",
  ],
  "cloudSandbox.takenOverWhileRunning": [
    "另一台设备接管了“{title}”，这里的运行已停止。",
    "Another device took over “{title}”, so it has stopped running here.",
    "別のデバイスが「{title}」を引き継いだため、ここでの実行は停止しました。",
    "다른 기기가 “{title}”을(를) 이어받아 여기에서의 실행이 중지되었습니다.",
  ],
});
