import { defineMessages } from "./define.ts";

/** Why a graph can't be tidied, under the codes of the layout. */
export const orchestrationLayoutMessages = defineMessages({
  "orchestration.layout.tidy": ["整理布局", "Tidy up", "整列", "정렬"],
  "orchestration.layout.CANCELLED": [
    "已取消整理布局。",
    "Tidying up was cancelled.",
    "整列を中止しました。",
    "정렬을 취소했습니다.",
  ],
  "orchestration.layout.LIMIT_EXCEEDED": [
    "流程图太大，无法自动整理。",
    "This graph is too large to be tidied up.",
    "グラフが大きすぎるため、整列できません。",
    "그래프가 너무 커서 정렬할 수 없습니다.",
  ],
  "orchestration.layout.INVALID_GRAPH": [
    "有节点所在的分组不存在，或分组互相包含，无法整理。请将标出的节点移出分组后重试。",
    "A node stands in a group that is gone, or that stands in itself. Take the marked nodes out of their group and try again.",
    "存在しないグループ、または自分自身を含むグループにノードがあります。示されたノードをグループから外してもう一度お試しください。",
    "없는 그룹이나 자기 자신을 포함하는 그룹에 노드가 있습니다. 표시된 노드를 그룹에서 빼고 다시 시도하세요.",
  ],
  "orchestration.layout.CYCLE": [
    "连线形成了循环，无法整理。请断开标出节点之间的一条连线，或改用循环节点。",
    "Connections lead in a circle. Remove one between the marked nodes, or use a loop instead.",
    "接続が循環しています。示されたノード間の接続を一つ外すか、ループを使ってください。",
    "연결이 순환합니다. 표시된 노드 사이의 연결을 하나 끊거나 루프 노드를 사용하세요.",
  ],
  "orchestration.layout.CONSTRAINT_CONFLICT": [
    "标出的节点放不下。请解锁或移开它旁边的节点后重试。",
    "There is no room for the marked node. Unlock or move the nodes beside it and try again.",
    "示されたノードを置く場所がありません。隣のノードのロックを解除するか動かしてもう一度お試しください。",
    "표시된 노드를 놓을 자리가 없습니다. 옆 노드의 잠금을 풀거나 옮긴 뒤 다시 시도하세요.",
  ],
  "orchestration.layout.GROUP_BOUNDS_CONFLICT": [
    "标出的分组装不下其中的节点。请解锁分组内的节点后重试。",
    "The marked group is too small for its nodes. Unlock the nodes in it and try again.",
    "示されたグループにノードが収まりません。中のノードのロックを解除してもう一度お試しください。",
    "표시된 그룹에 노드가 들어가지 않습니다. 그룹 안 노드의 잠금을 풀고 다시 시도하세요.",
  ],
});
