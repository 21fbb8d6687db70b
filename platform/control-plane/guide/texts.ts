/*
 * Holds the guide's wording in each supported language and picks one by locale. Each entry is a
 * function, not a finished object, because one sentence quotes a label of the login screen that
 * comes from the shared translations. guideIn looks that label up in the same locale and passes it
 * in. The texts are plain, without markup: sendGuide escapes them and builds the HTML.
 */
import { createTranslator, type Locale } from "@corvane/localization";

interface Guide {
  readonly title: string;
  /**
   * Goes through the same paragraph conversion as the sections' texts, so it is escaped there as
   * well.
   */
  readonly introduction: string;
  /**
   * The first string of a section becomes its heading and each further one a paragraph of its own.
   * `{data}` therefore has to stand alone as an entry: `["Your data", "{data}", "To start
   * afresh…"]` gives a heading, the path and one more paragraph.
   */
  readonly sections: readonly (readonly [heading: string, ...paragraphs: string[]])[];
}

/** What a reader should know before the first login. `{data}` is where everything is kept. */
const guides: Readonly<Record<Locale, (forgotten: string) => Guide>> = {
  "zh-CN": (forgotten) => ({
    title: "Corvane 已在这台电脑上运行",
    introduction:
      "你没有配置服务器地址，所以应用自带了一个本机服务：账号和工作空间只保存在这台电脑上，无需联网即可试用。",
    sections: [
      [
        "登录",
        "在应用中输入任意邮箱地址，首次使用会自动创建账号。这里不会真正发送邮件，验证码直接显示在登录页面上。",
        `如需用密码登录，请先在密码登录页面点击“${forgotten}”，设置一个密码。`,
      ],
      ["目前可用", "登录与找回密码、工作空间及其成员、邀请、个人资料与偏好设置。"],
      ["数据位置", "{data}", "退出应用后删除这个文件夹，即可重新开始。"],
    ],
  }),
  "en-US": (forgotten) => ({
    title: "Corvane runs on this computer",
    introduction:
      "No server address is set, so the application brought a service of its own. Accounts and workspaces stay on this computer, and no network is needed.",
    sections: [
      [
        "Sign in",
        "Enter any email address in the application; the first time, this creates your account. No mail is sent: the code appears right on the sign-in screen.",
        `To sign in with a password, set one first: choose “${forgotten}” where the application asks for it.`,
      ],
      [
        "What works",
        "Signing in and resetting a password, workspaces and their members, invitations, your profile and preferences.",
      ],
      ["Your data", "{data}", "To start afresh, quit the application and delete this folder."],
    ],
  }),
  "ja-JP": (forgotten) => ({
    title: "Corvane はこのコンピューターで動いています",
    introduction:
      "サーバーのアドレスが設定されていないため、アプリに付属のサービスを使っています。アカウントとワークスペースはこのコンピューターだけに保存され、ネットワークなしで試せます。",
    sections: [
      [
        "サインイン",
        "アプリで任意のメールアドレスを入力してください。初めての場合はアカウントが作成されます。メールは送信されず、コードはサインイン画面に表示されます。",
        `パスワードでサインインするには、パスワードの入力画面で「${forgotten}」を選び、先にパスワードを設定してください。`,
      ],
      [
        "使える機能",
        "サインインとパスワードの再設定、ワークスペースとメンバー、招待、プロフィールと個人設定。",
      ],
      ["データの場所", "{data}", "最初からやり直すには、アプリを終了してこのフォルダーを削除してください。"],
    ],
  }),
  "ko-KR": (forgotten) => ({
    title: "Corvane가 이 컴퓨터에서 실행 중입니다",
    introduction:
      "서버 주소가 설정되지 않아 앱에 포함된 서비스를 사용합니다. 계정과 워크스페이스는 이 컴퓨터에만 저장되며, 네트워크 없이도 사용해 볼 수 있습니다.",
    sections: [
      [
        "로그인",
        "앱에서 아무 이메일 주소나 입력하세요. 처음이라면 새 계정이 만들어집니다. 실제 메일은 보내지 않으며, 인증 코드는 로그인 화면에 바로 표시됩니다.",
        `비밀번호로 로그인하려면 먼저 비밀번호 입력 화면에서 ‘${forgotten}’를 눌러 비밀번호를 설정하세요.`,
      ],
      ["사용할 수 있는 기능", "로그인과 비밀번호 재설정, 워크스페이스와 멤버, 초대, 프로필과 개인 설정."],
      ["데이터 위치", "{data}", "처음부터 다시 시작하려면 앱을 종료한 뒤 이 폴더를 삭제하세요."],
    ],
  }),
};

/**
 * Taking the label from the translations keeps the quoted words equal to the translated ones when
 * those change. The record is keyed by `Locale`, so a new locale doesn't compile until it has a
 * guide here.
 */
export const guideIn = (locale: Locale): Guide =>
  guides[locale](createTranslator(locale)("login.password.forgotten"));
