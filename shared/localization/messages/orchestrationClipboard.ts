import { defineMessages } from "./define.ts";

/** Copying nodes and their settings. */
export const orchestrationClipboardMessages = defineMessages({
  "orchestration.clipboard.pasteSettings": ["粘贴设置", "Paste settings", "設定を貼り付け", "설정 붙여넣기"],
  "orchestration.clipboard.review": [
    "以下设置将会更改，可以撤销。",
    "These settings change. You can undo this.",
    "次の設定が変わります。元に戻せます。",
    "다음 설정이 바뀝니다. 실행 취소할 수 있습니다.",
  ],
  "orchestration.clipboard.manual": [
    "无法读取剪贴板，请在此处粘贴。",
    "The clipboard can't be read. Paste what you copied here.",
    "クリップボードを読み取れません。コピーしたものをここに貼り付けてください。",
    "클립보드를 읽을 수 없습니다. 복사한 내용을 여기에 붙여넣으세요.",
  ],
  "orchestration.clipboard.copiedText": ["复制的内容", "Copied node", "コピーした内容", "복사한 내용"],
  "orchestration.clipboard.mode": ["粘贴方式", "How to paste", "貼り付け方", "붙여넣는 방법"],
  "orchestration.clipboard.merge": ["与现有设置合并", "Merge", "今の設定と合わせる", "현재 설정과 합치기"],
  "orchestration.clipboard.replace": ["替换现有设置", "Replace", "今の設定を置き換える", "현재 설정 바꾸기"],
  "orchestration.clipboard.apply": ["应用", "Apply", "適用", "적용"],
  "orchestration.clipboard.configurationApplied": [
    "设置已粘贴。",
    "The settings were pasted.",
    "設定を貼り付けました。",
    "설정을 붙여넣었습니다.",
  ],
  "orchestration.clipboard.empty": [
    "剪贴板中没有节点。",
    "There is no node on the clipboard.",
    "クリップボードにノードがありません。",
    "클립보드에 노드가 없습니다.",
  ],
  "orchestration.clipboard.scopeDenied": [
    "这些节点来自其他工作空间，无法粘贴到此处。",
    "These nodes come from another workspace and can't be pasted here.",
    "別のワークスペースのノードはここに貼り付けられません。",
    "다른 워크스페이스의 노드는 여기에 붙여넣을 수 없습니다.",
  ],
  "orchestration.clipboard.unavailable": [
    "复制后组件已更改或不可用，请重新复制。",
    "A component has changed since, or isn't available. Copy the nodes again.",
    "コピー後にコンポーネントが変わったか、利用できません。コピーし直してください。",
    "복사한 뒤 구성 요소가 바뀌었거나 사용할 수 없습니다. 다시 복사하세요.",
  ],
  "orchestration.clipboard.incompatible": [
    "设置只能粘贴到同类节点。",
    "Settings can only be pasted onto a node of the same kind.",
    "設定は同じ種類のノードにだけ貼り付けられます。",
    "설정은 같은 종류의 노드에만 붙여넣을 수 있습니다.",
  ],
  "orchestration.clipboard.unchanged": [
    "两个节点的设置相同。",
    "Both nodes have the same settings.",
    "両方のノードの設定は同じです。",
    "두 노드의 설정이 같습니다.",
  ],
  "orchestration.clipboard.stale": [
    "流程图已更改，请重新粘贴。",
    "The graph has changed meanwhile. Paste again.",
    "グラフが変わりました。もう一度貼り付けてください。",
    "그래프가 바뀌었습니다. 다시 붙여넣으세요.",
  ],
});
