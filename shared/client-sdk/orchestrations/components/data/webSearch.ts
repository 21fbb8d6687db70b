/*
 * Declares the web search step, whose main port carries a list of results with title, url and
 * snippet, beside an error port. Of the settings written out here only `query` is mandatory; the
 * limit, the time range and the domain list start from defaults.
 */
import {
  anyInput,
  dataOutput,
  errorAliases,
  errorMode,
  errorOutput,
  textList,
  timeoutSeconds,
  type OrchestrationComponent,
} from "../component.ts";

const text = { type: "string" } as const;

export const webSearch: OrchestrationComponent = {
  key: "native.web-search",
  name: "Web 搜索",
  description: "通过已配置的搜索服务检索互联网信息。",
  category: "数据获取",
  glyph: "搜",
  role: "step",
  inputs: anyInput,
  outputs: [
    dataOutput("out", {
      type: "array",
      items: { type: "object", properties: { title: text, url: text, snippet: text } },
    }),
    errorOutput,
  ],
  fields: {
    query: { type: "string", default: "", mandatory: true },
    limit: { type: "integer", minimum: 1, maximum: 50, default: 10 },
    timeRange: { type: "string", enum: ["any", "day", "week", "month", "year"], default: "any" },
    domains: { ...textList, default: [] },
    timeoutSeconds,
    errorMode: { ...errorMode, default: "fail" },
  },
  aliases: errorAliases,
};
