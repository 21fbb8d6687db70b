import { defineMessages } from "./define.ts";

/** Importing into a graph, and why a file can't be. */
export const orchestrationImportMessages = defineMessages({
  "orchestration.import.replaceTitle": [
    "用文件替换流程图？",
    "Replace the graph with the file?",
    "グラフをファイルの内容で置き換えますか？",
    "그래프를 파일로 바꾸시겠습니까?",
  ],
  "orchestration.import.replaceDescription": [
    "当前的节点和连线将被替换，可以撤销。",
    "It takes the place of the present nodes and connections. You can undo this.",
    "現在のノードと接続が置き換わります。元に戻せます。",
    "현재 노드와 연결이 바뀝니다. 실행 취소할 수 있습니다.",
  ],
  "orchestration.import.replace": ["导入文件…", "Import a file…", "ファイルをインポート…", "파일 가져오기…"],
  "orchestration.import.several": [
    "文件包含多个编排。请在编排列表中导入。",
    "The file holds several orchestrations. Import it from their list.",
    "ファイルに複数のオーケストレーションが含まれています。一覧からインポートしてください。",
    "파일에 오케스트레이션이 여러 개 있습니다. 목록에서 가져오세요.",
  ],
  "orchestration.import.fieldNameInvalid": [
    "节点“{node}”中有名为“{name}”的字段，系统无法保存此名称。请在文件中改名后重试。",
    "“{node}” has a field named “{name}”, which can't be stored. Rename it in the file and try again.",
    "ノード「{node}」に、保存できない名前「{name}」の項目があります。ファイルで名前を変えてもう一度お試しください。",
    "노드 “{node}”에 저장할 수 없는 이름 “{name}”의 항목이 있습니다. 파일에서 이름을 바꾸고 다시 시도하세요.",
  ],
  "orchestration.import.nodeInvalid": [
    "无法读取节点“{node}”，它可能来自旧版本。请重新导出后再试。",
    "“{node}” can't be read; it may come from an older version. Export the graph again and try once more.",
    "ノード「{node}」を読み取れません。古いバージョンのものかもしれません。もう一度エクスポートしてお試しください。",
    "노드 “{node}”을(를) 읽을 수 없습니다. 이전 버전의 노드일 수 있습니다. 다시 내보낸 뒤 시도하세요.",
  ],
  "orchestration.import.graphInvalid": [
    "文件中的连线或视图无法读取，它可能来自旧版本。请重新导出后再试。",
    "The file's connections or its view can't be read; it may come from an older version. Export the graph again and try once more.",
    "ファイルの接続または表示を読み取れません。古いバージョンのものかもしれません。もう一度エクスポートしてお試しください。",
    "파일의 연결이나 보기를 읽을 수 없습니다. 이전 버전의 파일일 수 있습니다. 다시 내보낸 뒤 시도하세요.",
  ],
});
