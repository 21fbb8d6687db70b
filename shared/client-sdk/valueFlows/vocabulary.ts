/** How a day's samples of a metric make one value. */
export const VALUE_FLOW_AGGREGATIONS = ["SUM", "AVERAGE", "LATEST"] as const;
export type ValueFlowAggregation = (typeof VALUE_FLOW_AGGREGATIONS)[number];
