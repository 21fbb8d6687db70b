import { defineMessages } from "./define.ts";

/** Bringing exported orchestrations into a workspace. */
export const orchestrationTransferMessages = defineMessages({
  "orchestration.transfer.title": [
    "导入编排",
    "Import orchestrations",
    "オーケストレーションをインポート",
    "오케스트레이션 가져오기",
  ],
  "orchestration.transfer.description": [
    "选择导出的文件。密钥不会随文件导出，导入后需要重新填写。",
    "Choose an exported file. Secrets are never exported; enter them again afterwards.",
    "エクスポートしたファイルを選んでください。シークレットはエクスポートされないため、後で入力し直してください。",
    "내보낸 파일을 선택하세요. 시크릿은 내보내지 않으므로 나중에 다시 입력해야 합니다.",
  ],
  "orchestration.transfer.choose": ["选择文件", "Choose a file", "ファイルを選ぶ", "파일 선택"],
  "orchestration.transfer.import": ["导入", "Import", "インポート", "가져오기"],
  "orchestration.transfer.later": ["稍后设置", "Set it later", "後で設定", "나중에 설정"],
  "orchestration.transfer.issues": [
    "有 {count} 处问题需要在导入后处理。",
    "{count, plural, one {# problem has} other {# problems have}} to be solved after the import.",
    "インポート後に解決が必要な問題が {count} 件あります。",
    "가져온 뒤 해결해야 할 문제가 {count}개 있습니다.",
  ],
  "orchestration.transfer.fileInvalid": [
    "无法读取此文件。请选择从编排列表导出、不超过 5 MB 的文件。",
    "This file can't be read. Choose one that was exported from the list of orchestrations, of at most 5 MB.",
    "このファイルを読み取れません。オーケストレーションの一覧からエクスポートした 5 MB 以下のファイルを選んでください。",
    "이 파일을 읽을 수 없습니다. 오케스트레이션 목록에서 내보낸 5MB 이하의 파일을 선택하세요.",
  ],
  "orchestration.transfer.importFailed": [
    "导入失败，请重试。",
    "The import failed. Try again.",
    "インポートできませんでした。もう一度お試しください。",
    "가져오지 못했습니다. 다시 시도하세요.",
  ],
  "orchestration.transfer.type.orchestration": [
    "编排",
    "Orchestration",
    "オーケストレーション",
    "오케스트레이션",
  ],
  "orchestration.transfer.type.agent": ["智能体", "Agent", "エージェント", "에이전트"],
  "orchestration.transfer.type.digital-employee": [
    "数字员工",
    "Digital employee",
    "デジタル社員",
    "디지털 직원",
  ],
  "orchestration.transfer.type.squad": ["小队", "Squad", "スクワッド", "스쿼드"],
  "orchestration.transfer.type.member": ["成员", "Member", "メンバー", "구성원"],
  "orchestration.transfer.type.model": ["模型", "Model", "モデル", "모델"],
  "orchestration.transfer.type.mcp-server": ["MCP 服务器", "MCP server", "MCP サーバー", "MCP 서버"],
  "orchestration.transfer.type.knowledge-base": ["知识库", "Knowledge base", "ナレッジベース", "지식 베이스"],
  "orchestration.transfer.missingVariables": [
    "导入后请由管理员添加这些变量：{names}",
    "An administrator has to add these variables here: {names}",
    "管理者が次の変数を追加してください：{names}",
    "관리자가 다음 변수를 추가해야 합니다: {names}",
  ],
});
