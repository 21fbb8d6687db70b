import { defineMessages } from "./define.ts";

/** What the user reads after an edit or an import. */
export const orchestrationServerMessages = defineMessages({
  "orchestration.server.saved": ["已保存。", "Saved.", "保存しました。", "저장했습니다."],
  "orchestration.server.importFileInvalid": [
    "请选择不超过 2 MB 的流程图文件。",
    "Choose a graph file of at most 2 MB.",
    "2 MB 以下のグラフファイルを選んでください。",
    "2MB 이하의 그래프 파일을 선택하세요.",
  ],
  "orchestration.server.invalidImportJson": [
    "此文件不是流程图。",
    "This file holds no graph.",
    "このファイルはグラフではありません。",
    "이 파일은 그래프가 아닙니다.",
  ],
  "orchestration.server.noImportableNodes": [
    "文件中没有可导入的节点。",
    "The file has no nodes that can be imported.",
    "インポートできるノードがファイルにありません。",
    "파일에 가져올 수 있는 노드가 없습니다.",
  ],
  "orchestration.server.unsupportedImportNodes": [
    "没有对应的组件，无法导入：{nodes}。请从文件中移除这些节点后重试。",
    "No component here can stand for: {nodes}. Take these nodes out of the file and try again.",
    "対応するコンポーネントがありません：{nodes}。これらのノードをファイルから除いてもう一度お試しください。",
    "해당하는 구성 요소가 없습니다: {nodes}. 파일에서 이 노드를 빼고 다시 시도하세요.",
  ],
  "orchestration.server.jsonImported": [
    "流程图已导入。{details}",
    "The graph was imported. {details}",
    "グラフをインポートしました。{details}",
    "그래프를 가져왔습니다. {details}",
  ],
  "orchestration.server.importedVariables": [
    "导入 {count} 个变量",
    "{count, plural, one {# variable imported} other {# variables imported}}",
    "変数を {count} 件インポートしました",
    "변수 {count}개를 가져옴",
  ],
  "orchestration.server.existingVariablesKept": [
    "保留 {count} 个已有变量",
    "{count, plural, one {# existing variable kept} other {# existing variables kept}}",
    "既存の変数 {count} 件はそのままです",
    "기존 변수 {count}개를 유지함",
  ],
  "orchestration.server.secretVariablesNeedBinding": [
    "{count} 个机密变量需要手动设置",
    "{count, plural, one {# secret variable has to be set by hand} other {# secret variables have to be set by hand}}",
    "シークレット変数 {count} 件は手動で設定してください",
    "비밀 변수 {count}개는 직접 설정해야 함",
  ],
  "orchestration.server.variablesImportFailed": [
    "{count} 个变量导入失败",
    "{count, plural, one {# variable could not be imported} other {# variables could not be imported}}",
    "変数 {count} 件をインポートできませんでした",
    "변수 {count}개를 가져오지 못함",
  ],
});
