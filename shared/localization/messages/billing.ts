/*
 * Holds the texts for a view of costs: its headings, a load failure, the empty state and the line
 * that says how calls are dated and priced.
 */
import { defineMessages } from "./define.ts";

/**
 * `{tokens}` and `{zone}` appear in all four languages, so renaming one means changing each text
 * and whatever fills it in.
 */
export const billingMessages = defineMessages({
  "billing.title": ["账单", "Billing", "請求", "결제"],
  "billing.loadError": [
    "暂时无法加载账单。",
    "Billing can't be loaded right now.",
    "請求を読み込めません。",
    "결제 정보를 불러올 수 없습니다.",
  ],
  "billing.month": ["月份", "Month", "月", "월"],
  "billing.total": ["合计", "Total", "合計", "합계"],
  "billing.models": ["按模型", "By model", "モデル別", "모델별"],
  "billing.tokens": ["{tokens} Token", "{tokens} tokens", "{tokens} トークン", "{tokens} 토큰"],
  "billing.zone": [
    "按{zone}的日期和每次调用时的价格计算",
    "By the dates of {zone}, at the price of each call's time",
    "{zone}の日付と、各呼び出し時点の価格で計算",
    "{zone} 날짜와 각 호출 시점의 가격 기준",
  ],
  "billing.empty": [
    "还没有费用。智能体使用模型后，费用会显示在这里。",
    "There is nothing to pay for yet. What agents' models cost appears here.",
    "まだ費用はありません。モデルを使うとここに表示されます。",
    "아직 비용이 없습니다. 모델을 사용하면 여기에 표시됩니다.",
  ],
});
