import { defineMessages } from "./define.ts";

/** The window before there is a workspace in it. */
export const startMessages = defineMessages({
  "desktop.start.waiting": ["正在启动…", "Starting…", "起動しています…", "시작하는 중…"],

  "desktop.start.running": [
    "应用已启动",
    "The application is running",
    "アプリは起動しています",
    "앱이 실행 중입니다",
  ],
  "desktop.start.signInLater": [
    "登录功能将在后续版本中提供，您可以先阅读产品文档。",
    "Signing in comes with a later version. Until then, the documentation shows you what to expect.",
    "サインインは今後のバージョンで利用できるようになります。それまでは製品ドキュメントをご覧ください。",
    "로그인은 이후 버전에서 제공됩니다. 그때까지 제품 설명서를 살펴보세요.",
  ],
  "desktop.start.openDocumentation": [
    "阅读文档",
    "Read the documentation",
    "ドキュメントを読む",
    "설명서 읽기",
  ],
  "desktop.start.documentationFailed": [
    "无法在浏览器中打开文档。",
    "The documentation could not be opened in your browser.",
    "ブラウザーでドキュメントを開けませんでした。",
    "브라우저에서 설명서를 열지 못했습니다.",
  ],
  "desktop.start.version": ["版本", "Version", "バージョン", "버전"],
  "desktop.start.address": ["服务地址", "Service address", "サービスのアドレス", "서비스 주소"],

  "desktop.start.failed": [
    "启动未完成",
    "Corvane could not start",
    "起動できませんでした",
    "시작하지 못했습니다",
  ],
  "desktop.start.failed.hostGone": [
    "后台服务已停止。如果重试无效，请关闭此窗口，然后重新打开应用。",
    "The background service has stopped. If trying again does not help, close this window and open the application again.",
    "バックグラウンドサービスが停止しました。再試行しても変わらない場合は、このウィンドウを閉じてアプリを開き直してください。",
    "백그라운드 서비스가 중지되었습니다. 다시 시도해도 해결되지 않으면 이 창을 닫고 앱을 다시 여세요.",
  ],
  "desktop.start.failed.capabilityMissing": [
    "应用缺少一项必需的服务。请重试；如果仍然无效，请重新安装应用。",
    "A service that the application needs is missing. If trying again does not help, reinstall the application.",
    "アプリに必要なサービスが見つかりません。再試行しても変わらない場合は、アプリを再インストールしてください。",
    "앱에 필요한 서비스가 없습니다. 다시 시도해도 해결되지 않으면 앱을 다시 설치하세요.",
  ],
  "desktop.start.failed.unknown": [
    "发生了意外问题。如果重试无效，请将下方的错误代码告诉管理员。",
    "Something unexpected happened. If trying again does not help, give your administrator the error code below.",
    "予期しない問題が発生しました。再試行しても変わらない場合は、下のエラーコードを管理者にお伝えください。",
    "예기치 않은 문제가 발생했습니다. 다시 시도해도 해결되지 않으면 아래 오류 코드를 관리자에게 알려 주세요.",
  ],
});
