/*
 * Texts for a reference of the API: its title and document, what a call returns on success or
 * failure, what access it needs, and a short phrase for what an operation does. The access texts
 * range from any scope, through a named scope or a lowest role, to personal tokens only.
 */
import { defineMessages } from "./define.ts";

/**
 * `{scope}` and `{role}` are filled with the value as given, so "admin" reads "Role admin or
 * above" in English and stays "admin" in the other languages. A value that is left out of the
 * given values leaves "{role}" visible. `code` and `traceId` name fields of the JSON and therefore
 * stand untranslated in all four columns.
 */
export const apiReferenceMessages = defineMessages({
  "apiReference.title": ["Corvane 开放接口", "Corvane API", "Corvane API", "Corvane API"],
  "apiReference.document": [
    "OpenAPI 文档（JSON）",
    "OpenAPI document (JSON)",
    "OpenAPI ドキュメント（JSON）",
    "OpenAPI 문서(JSON)",
  ],
  "apiReference.success": [
    "成功时返回 JSON；没有内容时返回 204。",
    "A successful call returns JSON, or 204 when there is nothing to return.",
    "成功すると JSON を返し、返す内容がなければ 204 を返します。",
    "성공하면 JSON을 반환하고, 반환할 내용이 없으면 204를 반환합니다.",
  ],
  "apiReference.failure": [
    "失败时返回带有 code 和 traceId 的 JSON。",
    "A failed call returns JSON with a code and a traceId.",
    "失敗すると code と traceId を含む JSON を返します。",
    "실패하면 code와 traceId가 담긴 JSON을 반환합니다.",
  ],
  "apiReference.anyScope": ["任意权限范围", "Any scope", "すべてのスコープ", "모든 범위"],
  "apiReference.scope": ["权限范围 {scope}", "Scope {scope}", "スコープ {scope}", "범위 {scope}"],
  "apiReference.role": [
    "角色 {role} 及以上",
    "Role {role} or above",
    "ロール {role} 以上",
    "역할 {role} 이상",
  ],
  "apiReference.personalOnly": ["仅限个人令牌", "Personal tokens only", "個人トークンのみ", "개인 토큰 전용"],
  "apiReference.operation.getProfile": [
    "读取自己的资料",
    "Read your profile",
    "自分のプロフィールを取得",
    "내 프로필 조회",
  ],
  "apiReference.operation.listWorkspaces": [
    "列出自己的工作空间",
    "List your workspaces",
    "自分のワークスペースを一覧",
    "내 워크스페이스 목록 조회",
  ],
  "apiReference.operation.getWorkspace": [
    "读取工作空间",
    "Read a workspace",
    "ワークスペースを取得",
    "워크스페이스 조회",
  ],
  "apiReference.operation.startAutomationRun": [
    "运行自动化",
    "Start an automation",
    "オートメーションを実行",
    "자동화 실행",
  ],
  "apiReference.operation.getAutomationRun": [
    "读取自动化的运行",
    "Read an automation's run",
    "オートメーションの実行を取得",
    "자동화 실행 내역 조회",
  ],
  "apiReference.operation.listRepositories": [
    "列出允许的仓库",
    "List the allowed repositories",
    "許可されたリポジトリを一覧",
    "허용된 저장소 목록 조회",
  ],
  "apiReference.operation.addRepository": [
    "添加仓库",
    "Allow a repository",
    "リポジトリを追加",
    "저장소 추가",
  ],
  "apiReference.operation.removeRepository": [
    "移除仓库",
    "Remove a repository",
    "リポジトリを削除",
    "저장소 제거",
  ],
});
