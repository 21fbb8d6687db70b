import { defineMessages } from "./define.ts";

/** Controls of every node graph. */
export const graphMessages = defineMessages({
  "graph.zoomIn": ["放大", "Zoom in", "拡大", "확대"],
  "graph.zoomOut": ["缩小", "Zoom out", "縮小", "축소"],
  "graph.actualSize": ["实际大小", "Actual size", "実際のサイズ", "실제 크기"],
  "graph.showAll": ["显示全部", "Show all", "全体を表示", "전체 보기"],
});
