/*
 * Labels the settings of the program that runs agents' tasks on this computer. The texts cover
 * what it does, whether it starts by itself and whether its command-line tool is available. They
 * go on to diagnostics that can be copied as a report and to a log file, with separate texts for
 * opening it and for failing to.
 */
import { defineMessages } from "./define.ts";

/**
 * The keys say daemon where the English text says host program, so searching for the visible words
 * leads here but not to the places that use the keys. daemonExternalDescription states that
 * nothing can be changed here, so it fits only when the program is managed outside the
 * application. The English daemonAutoStartDescription is no full sentence: it continues its label,
 * “Start automatically”, and has to stay next to it.
 */
export const hostProgramSettingsMessages = defineMessages({
  "desktop.settings.daemon": ["本机服务", "Host program", "ホストプログラム", "호스트 프로그램"],
  "desktop.settings.daemonDescription": [
    "在这台电脑上执行指派给智能体的任务。",
    "Runs the tasks assigned to agents on this computer.",
    "エージェントのタスクをこのコンピューターで実行します。",
    "에이전트에게 배정된 작업을 이 컴퓨터에서 실행합니다.",
  ],
  "desktop.settings.daemonExternalDescription": [
    "本机服务由应用之外的程序管理，无法在此更改。",
    "The host program is managed outside this application and can't be changed here.",
    "ホストプログラムは外部で管理されているため、ここでは変更できません。",
    "호스트 프로그램이 외부에서 관리되어 여기서 변경할 수 없습니다.",
  ],
  "desktop.settings.daemonAutoStart": ["自动启动", "Start automatically", "自動的に起動", "자동으로 시작"],
  "desktop.settings.daemonAutoStartDescription": [
    "登录或切换工作空间后启动。",
    "After you sign in or switch workspaces.",
    "サインイン後やワークスペースの切り替え後に起動します。",
    "로그인하거나 워크스페이스를 전환한 후 시작합니다.",
  ],
  "desktop.settings.daemonCliStatus": [
    "命令行工具",
    "Command-line tool",
    "コマンドラインツール",
    "명령줄 도구",
  ],
  "desktop.settings.daemonCliAvailable": ["可用", "Available", "利用可能", "사용 가능"],
  "desktop.settings.daemonCliUnavailable": ["不可用", "Unavailable", "利用不可", "사용 불가"],
  "desktop.settings.daemonDiagnostics": ["诊断", "Diagnostics", "診断", "진단"],
  "desktop.settings.daemonDiagnosticsDescription": [
    "反馈问题时可附上这些信息。",
    "Include these when you report a problem.",
    "問題を報告する際に添えてください。",
    "문제를 신고할 때 함께 보내 주세요.",
  ],
  "desktop.settings.daemonDiagnosticState": ["状态", "State", "状態", "상태"],
  "desktop.settings.daemonDiagnosticPid": ["进程 ID", "Process ID", "プロセス ID", "프로세스 ID"],
  "desktop.settings.daemonDiagnosticRuntime": ["运行时 ID", "Runtime ID", "ランタイム ID", "런타임 ID"],
  "desktop.settings.daemonDiagnosticDevice": ["设备", "Device", "デバイス", "기기"],
  "desktop.settings.daemonDiagnosticWorkspace": [
    "工作空间 ID",
    "Workspace ID",
    "ワークスペース ID",
    "워크스페이스 ID",
  ],
  "desktop.settings.daemonDiagnosticServer": [
    "平台地址",
    "Platform address",
    "プラットフォームのアドレス",
    "플랫폼 주소",
  ],
  "desktop.settings.daemonCopyReport": ["复制诊断信息", "Copy report", "診断情報をコピー", "진단 정보 복사"],
  "desktop.settings.daemonOpenLogFile": [
    "打开日志文件",
    "Open log file",
    "ログファイルを開く",
    "로그 파일 열기",
  ],
  "desktop.settings.daemonLogFileOpened": [
    "已打开日志文件",
    "Log file opened",
    "ログファイルを開きました",
    "로그 파일을 열었습니다",
  ],
  "desktop.settings.daemonLogFileOpenFailed": [
    "无法打开日志文件。",
    "The log file couldn't be opened.",
    "ログファイルを開けませんでした。",
    "로그 파일을 열 수 없습니다.",
  ],
});
