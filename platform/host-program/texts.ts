import { JSON_OUTPUT } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { matchLocale } from "@corvane/localization/locales.ts";
import { formatMessage, type MessageValues } from "@corvane/localization/messageFormat.ts";
import { defineMessages } from "@corvane/localization/messages/define.ts";

/** What the program says to whoever runs it in a terminal. */
const messages = defineMessages({
  "hostProgram.usage": [
    `用法：corvane daemon 命令

  setup --server-url 地址 --workspace-id 编号    让这台电脑执行你的智能体的任务
                                                 （API 令牌放在 {variable} 中）
  start, stop, status                            启动、停止、查看后台进程
  install, uninstall                             登录这台电脑时自动启动，或取消
  disconnect                                     停止，并将这台电脑移出工作空间
  logs [--lines 行数]                            查看最近的日志`,
    `Usage: corvane daemon COMMAND

  setup --server-url ADDRESS --workspace-id ID   make this computer run your agents' tasks
                                                 (with an API token in {variable})
  start, stop, status                            the background process
  install, uninstall                             start it with each login to this computer
  disconnect                                     end it, and remove this computer from the workspace
  logs [--lines COUNT]                           its latest messages`,
    `使い方：corvane daemon コマンド

  setup --server-url アドレス --workspace-id ID  このコンピューターでエージェントのタスクを実行する
                                                 （API トークンは {variable} に設定）
  start, stop, status                            バックグラウンドプロセスの開始、停止、状態
  install, uninstall                             ログイン時の自動起動の設定、解除
  disconnect                                     終了し、このコンピューターをワークスペースから外す
  logs [--lines 行数]                            最近のログ`,
    `사용법: corvane daemon 명령

  setup --server-url 주소 --workspace-id ID      이 컴퓨터에서 에이전트의 작업을 실행
                                                 (API 토큰은 {variable}에 설정)
  start, stop, status                            백그라운드 프로세스 시작, 중지, 상태
  install, uninstall                             로그인할 때 자동 시작 설정, 해제
  disconnect                                     종료하고 이 컴퓨터를 워크스페이스에서 제거
  logs [--lines 줄수]                            최근 로그`,
  ],
  "hostProgram.online": [
    "守护进程在线（PID {pid}，版本 {version}），执行认领{claims}",
    "The daemon is running (PID {pid}, version {version}). Taking on tasks: {claims}",
    "デーモンは実行中です（PID {pid}、バージョン {version}）。タスクの引き受け：{claims}",
    "데몬이 실행 중입니다(PID {pid}, 버전 {version}). 작업 수락: {claims}",
  ],
  "hostProgram.onlineAsService": [
    "守护进程在线（PID {pid}，版本 {version}，系统自启），执行认领{claims}",
    "The daemon is running (PID {pid}, version {version}, starts with the system). Taking on tasks: {claims}",
    "デーモンは実行中です（PID {pid}、バージョン {version}、自動起動）。タスクの引き受け：{claims}",
    "데몬이 실행 중입니다(PID {pid}, 버전 {version}, 자동 시작). 작업 수락: {claims}",
  ],
  "hostProgram.setUp": [
    "这台电脑已设置完成。运行 corvane daemon start 开始执行任务",
    "This computer is set up. Run corvane daemon start to take on tasks",
    "このコンピューターの設定が完了しました。corvane daemon start を実行するとタスクを引き受けます",
    "이 컴퓨터의 설정이 끝났습니다. corvane daemon start를 실행하면 작업을 수락합니다",
  ],
  "hostProgram.stopped": [
    "守护进程未运行",
    "The daemon is not running",
    "デーモンは実行されていません",
    "데몬이 실행되고 있지 않습니다",
  ],
  "hostProgram.stoppedService": [
    "守护进程未运行（已安装系统自启）",
    "The daemon is not running (it starts with the system)",
    "デーモンは実行されていません（自動起動は設定済み）",
    "데몬이 실행되고 있지 않습니다(자동 시작 설정됨)",
  ],
  "hostProgram.claims.READY": ["就绪", "ready", "準備完了", "준비됨"],
  "hostProgram.claims.UNAVAILABLE": ["异常", "out of order", "異常", "비정상"],
  "hostProgram.claims.AUTH_REQUIRED": [
    "需要重新登录",
    "a new login is needed",
    "再ログインが必要",
    "다시 로그인 필요",
  ],
  "hostProgram.claims.INCOMPATIBLE": [
    "协议不兼容",
    "incompatible with the server",
    "サーバーと互換性がありません",
    "서버와 호환되지 않음",
  ],
  "hostProgram.claims.UNKNOWN": ["待验证", "not checked yet", "未確認", "확인 전"],
  "hostProgram.noService": [
    "未安装系统自启",
    "No background service is installed",
    "自動起動は設定されていません",
    "자동 시작이 설정되어 있지 않습니다",
  ],
  "hostProgram.serviceRemoved": [
    "已取消系统自启",
    "The background service was removed",
    "自動起動を解除しました",
    "자동 시작을 해제했습니다",
  ],
  "hostProgram.CLI_ACCESS_TOKEN_REQUIRED": [
    "请先将 API 令牌放在 {variable} 中",
    "Put an API token into {variable} first",
    "先に API トークンを {variable} に設定してください",
    "먼저 API 토큰을 {variable}에 설정하세요",
  ],
  "hostProgram.CLI_DAEMON_ALREADY_RUNNING": [
    "守护进程已在运行",
    "The daemon is already running",
    "デーモンはすでに実行中です",
    "데몬이 이미 실행 중입니다",
  ],
  "hostProgram.CLI_DAEMON_NOT_RUNNING": [
    "守护进程未运行",
    "The daemon is not running",
    "デーモンは実行されていません",
    "데몬이 실행되고 있지 않습니다",
  ],
  "hostProgram.CLI_DAEMON_START_FAILED": [
    "守护进程未能启动，请查看日志",
    "The daemon could not be started. Its log may say why",
    "デーモンを起動できませんでした。ログを確認してください",
    "데몬을 시작하지 못했습니다. 로그를 확인하세요",
  ],
  "hostProgram.CLI_DEVICE_NOT_CONFIGURED": [
    "这台电脑尚未设置，请先运行 corvane daemon setup",
    "This computer is not set up. Run corvane daemon setup first",
    "このコンピューターは未設定です。先に corvane daemon setup を実行してください",
    "이 컴퓨터가 설정되지 않았습니다. 먼저 corvane daemon setup을 실행하세요",
  ],
  "hostProgram.CLI_SERVICE_MANAGER_UNAVAILABLE": [
    "系统的服务管理器不可用",
    "The system's service manager is not available",
    "システムのサービスマネージャーを利用できません",
    "시스템의 서비스 관리자를 사용할 수 없습니다",
  ],
  "hostProgram.RUNNER_CREDENTIAL_INVALID": [
    "这台电脑的凭据已失效，请重新运行 corvane daemon setup",
    "This computer's credential is no longer valid. Run corvane daemon setup again",
    "このコンピューターの資格情報は無効です。corvane daemon setup をもう一度実行してください",
    "이 컴퓨터의 자격 증명이 유효하지 않습니다. corvane daemon setup을 다시 실행하세요",
  ],
});

type HostProgramText = keyof typeof messages extends `hostProgram.${infer Name}` ? Name : never;

// It never asks anything.
const given = process.argv.slice(2).filter((word) => word !== "--non-interactive");
export const isJson = JSON_OUTPUT.every((word, index) => given[index] === word);
export const words = given.slice(isJson ? JSON_OUTPUT.length : 0);

/** The desktop reads the state from the Chinese texts. */
const locale = isJson ? "zh-CN" : matchLocale([Intl.DateTimeFormat().resolvedOptions().locale]);

export const text = (name: HostProgramText, values?: MessageValues): string =>
  formatMessage(messages[`hostProgram.${name}`], locale, values);

/** What a failure's code means, if there is anything to say about it. */
export function failureText(code: string, values: MessageValues): string {
  const message = Object.entries(messages).find(([key]) => key === `hostProgram.${code}`)?.[1];
  return message ? `${formatMessage(message, locale, values)} (${code})` : code;
}
