import { defineMessages } from "./define.ts";

/** What the desktop itself shows: tray, menus and native dialogs. */
export const nativeMessages = defineMessages({
  "desktop.native.tray.show": ["打开 Corvane", "Open Corvane", "Corvane を開く", "Corvane 열기"],

  "desktop.native.menu.about": ["关于 Corvane", "About Corvane", "Corvane について", "Corvane 정보"],
  "desktop.native.menu.quit": ["退出", "Quit", "終了", "종료"],
  "desktop.native.menu.file": ["文件", "File", "ファイル", "파일"],
  "desktop.native.menu.edit": ["编辑", "Edit", "編集", "편집"],
  "desktop.native.menu.navigation": ["导航", "Go", "移動", "이동"],
  "desktop.native.menu.view": ["视图", "View", "表示", "보기"],
  "desktop.native.menu.help": ["帮助", "Help", "ヘルプ", "도움말"],
  "desktop.native.menu.checkUpdates": [
    "检查更新…",
    "Check for Updates…",
    "アップデートを確認…",
    "업데이트 확인…",
  ],
  "desktop.native.menu.newTab": ["新建标签页", "New Tab", "新しいタブ", "새 탭"],
  "desktop.native.menu.closeTab": ["关闭标签页", "Close Tab", "タブを閉じる", "탭 닫기"],
  "desktop.native.menu.nextTab": ["下一个标签页", "Next Tab", "次のタブ", "다음 탭"],
  "desktop.native.menu.previousTab": ["上一个标签页", "Previous Tab", "前のタブ", "이전 탭"],
  "desktop.native.menu.switchWorkspace": [
    "切换工作空间…",
    "Switch Workspace…",
    "ワークスペースを切り替え…",
    "워크스페이스 전환…",
  ],
  "desktop.native.menu.immersive": ["全屏", "Full Screen", "フルスクリーン", "전체 화면"],

  "desktop.native.edit.undo": ["撤销", "Undo", "元に戻す", "실행 취소"],
  "desktop.native.edit.redo": ["重做", "Redo", "やり直す", "다시 실행"],
  "desktop.native.edit.cut": ["剪切", "Cut", "切り取り", "잘라내기"],
  "desktop.native.edit.copy": ["复制", "Copy", "コピー", "복사"],
  "desktop.native.edit.paste": ["粘贴", "Paste", "貼り付け", "붙여넣기"],
  "desktop.native.edit.selectAll": ["全选", "Select All", "すべて選択", "모두 선택"],

  "desktop.native.context.openLink": ["打开链接", "Open Link", "リンクを開く", "링크 열기"],
  "desktop.native.context.copyLink": [
    "复制链接地址",
    "Copy Link Address",
    "リンクのアドレスをコピー",
    "링크 주소 복사",
  ],

  "desktop.native.startFailed.message": [
    "Corvane 无法启动",
    "Corvane could not start",
    "Corvane を起動できませんでした",
    "Corvane을 시작할 수 없습니다",
  ],
  "desktop.native.startFailed.storage": [
    "无法写入数据文件夹 {folder}。请检查磁盘空间和该文件夹的权限，然后重新启动。",
    "The data folder {folder} can't be written. Check the free disk space and the folder's permissions, then start again.",
    "データフォルダー {folder} に書き込めません。ディスクの空き容量とフォルダーの権限を確認して、もう一度起動してください。",
    "데이터 폴더 {folder}에 쓸 수 없습니다. 디스크 공간과 폴더 권한을 확인한 후 다시 시작하세요.",
  ],
  "desktop.native.startFailed.unresponsive": [
    "Corvane 已在运行，但没有响应。请结束该进程，然后重新启动。",
    "Corvane is already running but isn't responding. End that process, then start again.",
    "Corvane はすでに実行中ですが、応答していません。そのプロセスを終了してから、もう一度起動してください。",
    "Corvane이 이미 실행 중이지만 응답하지 않습니다. 해당 프로세스를 종료한 후 다시 시작하세요.",
  ],
  "desktop.native.startFailed.detail": [
    "请重新启动。如果问题仍然存在，请将此代码告诉管理员：{code}",
    "Start it again. If that doesn't help, tell your administrator this code: {code}",
    "もう一度起動してください。解決しない場合は、次のコードを管理者に伝えてください：{code}",
    "다시 시작해 보세요. 문제가 계속되면 관리자에게 이 코드를 알려 주세요: {code}",
  ],

  "desktop.native.recovery.title": [
    "Corvane 页面恢复",
    "Corvane Page Recovery",
    "Corvane ページの復旧",
    "Corvane 페이지 복구",
  ],
  "desktop.native.recovery.unresponsive": [
    "页面没有响应",
    "The page is not responding",
    "ページが応答していません",
    "페이지가 응답하지 않습니다",
  ],
  "desktop.native.recovery.crashed": [
    "页面意外停止",
    "The page stopped unexpectedly",
    "ページが予期せず停止しました",
    "페이지가 예기치 않게 중지되었습니다",
  ],
  "desktop.native.recovery.detail": [
    "重新加载后即可继续使用。正在运行的工作不受影响，但页面上尚未保存的内容可能会丢失。",
    "Reload it to go on. Running work is not affected, but unsaved text on the page may be lost.",
    "再読み込みすると続けて使えます。実行中の作業には影響しませんが、ページ上の未保存の内容は失われることがあります。",
    "다시 불러오면 계속 사용할 수 있습니다. 실행 중인 작업에는 영향이 없지만 페이지에서 저장하지 않은 내용은 사라질 수 있습니다.",
  ],
  "desktop.native.recovery.reload": ["重新加载", "Reload", "再読み込み", "다시 불러오기"],
  "desktop.native.recovery.later": ["稍后", "Not Now", "後で", "나중에"],
});
