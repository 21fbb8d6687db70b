/*
 * Explains why creating, saving or deleting a project didn't work, in Chinese, English, Japanese
 * and Korean, in that order. The general texts ending in "Failed" only suggest another try, while
 * those under "errors" and "validation" name a cause. None of them has a placeholder, so they can
 * be shown as they stand.
 */
import { defineMessages } from "./define.ts";

/**
 * Where a way out exists, the text names it, and that advice must keep matching what the program
 * allows: an archived project is to be restored first, running agents stopped, and remaining tasks
 * moved or deleted. textInvalid covers two causes, an empty required field and one that is too
 * long, so it names neither the field nor a length. After versionConflict the reader is told to
 * look at the latest version first, because repeating the change unseen could undo someone else's.
 */
export const projectErrorMessages = defineMessages({
  "projects.createFailed": [
    "无法创建项目，请重试。",
    "The project could not be created. Try again.",
    "プロジェクトを作成できませんでした。もう一度お試しください。",
    "프로젝트를 만들지 못했습니다. 다시 시도하세요.",
  ],
  "projects.detail.accessDenied": [
    "你没有管理此项目的权限。",
    "You don't have permission to manage this project.",
    "このプロジェクトを管理する権限がありません。",
    "이 프로젝트를 관리할 권한이 없습니다.",
  ],
  "projects.detail.deleteFailed": [
    "无法删除项目，请重试。",
    "The project could not be deleted. Try again.",
    "プロジェクトを削除できませんでした。もう一度お試しください。",
    "프로젝트를 삭제하지 못했습니다. 다시 시도하세요.",
  ],
  "projects.detail.saveFailed": [
    "无法保存项目，请重试。",
    "The project could not be saved. Try again.",
    "プロジェクトを保存できませんでした。もう一度お試しください。",
    "프로젝트를 저장하지 못했습니다. 다시 시도하세요.",
  ],
  "projects.errors.activeExecution": [
    "智能体仍在处理此项目的任务，请先停止运行。",
    "Agents are still working on this project's tasks. Stop their runs first.",
    "エージェントがこのプロジェクトのタスクを実行中です。先に停止してください。",
    "에이전트가 아직 이 프로젝트의 작업을 진행 중입니다. 먼저 실행을 중지하세요.",
  ],
  "projects.errors.archived": [
    "项目已归档，请先恢复。",
    "The project is archived. Restore it first.",
    "プロジェクトはアーカイブ済みです。先に復元してください。",
    "프로젝트가 보관되었습니다. 먼저 복원하세요.",
  ],
  "projects.errors.notEmpty": [
    "项目中还有任务。请移走或删除这些任务，或改为归档项目。",
    "The project still has tasks. Move or delete them, or archive the project instead.",
    "プロジェクトにタスクが残っています。移動または削除するか、プロジェクトをアーカイブしてください。",
    "프로젝트에 작업이 남아 있습니다. 이동하거나 삭제하거나 프로젝트를 보관하세요.",
  ],
  "projects.errors.notFound": [
    "该项目已不存在。",
    "This project no longer exists.",
    "このプロジェクトはもう存在しません。",
    "이 프로젝트는 더 이상 존재하지 않습니다.",
  ],
  "projects.errors.referenceInvalid": [
    "请输入不含用户名和密码的 http、https 或 file 地址。",
    "Enter an http, https or file address without a user name or password.",
    "ユーザー名やパスワードを含まない http、https、file のアドレスを入力してください。",
    "사용자 이름이나 비밀번호가 없는 http, https 또는 file 주소를 입력하세요.",
  ],
  "projects.errors.textInvalid": [
    "有必填项为空或内容过长。",
    "A required field is empty or too long.",
    "必須項目が空か、長すぎます。",
    "필수 항목이 비어 있거나 너무 깁니다.",
  ],
  "projects.errors.versionConflict": [
    "项目已被他人修改，请查看最新内容后重试。",
    "Someone else has changed this project. Review the latest version and try again.",
    "他のユーザーがこのプロジェクトを変更しました。最新の内容を確認してもう一度お試しください。",
    "다른 사용자가 이 프로젝트를 변경했습니다. 최신 내용을 확인한 후 다시 시도하세요.",
  ],
  "projects.validation.nameConflict": [
    "已有同名项目。",
    "A project with this name already exists.",
    "同じ名前のプロジェクトがすでにあります。",
    "같은 이름의 프로젝트가 이미 있습니다.",
  ],
});
