/*
 * Texts for a chart: the fallback when it can't be shown, and the label that reveals its data.
 */
import { defineMessages } from "./define.ts";

export const chartMessages = defineMessages({
  "chart.unavailable": [
    "无法显示此图表。",
    "This chart can't be shown.",
    "このグラフは表示できません。",
    "이 차트를 표시할 수 없습니다.",
  ],
  "chart.showData": ["显示数据", "Show the data", "データを表示", "데이터 보기"],
});
