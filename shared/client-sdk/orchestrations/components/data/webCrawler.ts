/*
 * Declares the web crawling step, with a text port, a hidden `pages` list of url, title and
 * content, and an error port. The crawl settings carry bounds: `depth` runs from 0 to 5,
 * `maxPages` from 1 to 500, and `requestsPerSecond` may be a fraction down to 0.1.
 */
import {
  anyInput,
  dataOutput,
  errorAliases,
  errorMode,
  errorOutput,
  hidden,
  textOutput,
  timeoutSeconds,
  type OrchestrationComponent,
} from "../component.ts";

/**
 * Shared by a page's three properties; `as const` keeps `type` a literal.
 */
const text = { type: "string" } as const;

export const webCrawler: OrchestrationComponent = {
  key: "native.web-crawler",
  name: "网页抓取",
  description: "抓取指定网页并提取页面内容。",
  category: "数据获取",
  glyph: "爬",
  role: "step",
  inputs: anyInput,
  outputs: [
    textOutput("out"),
    hidden(
      dataOutput("pages", {
        type: "array",
        items: { type: "object", properties: { url: text, title: text, content: text } },
      }),
    ),
    errorOutput,
  ],
  fields: {
    url: { type: "string", default: "", mandatory: true },
    depth: { type: "integer", minimum: 0, maximum: 5, default: 1 },
    maxPages: { type: "integer", minimum: 1, maximum: 500, default: 10 },
    requestsPerSecond: { type: "number", minimum: 0.1, maximum: 10, default: 1 },
    contentScope: { type: "string", enum: ["main", "full"], default: "main" },
    respectRobotsTxt: { type: "boolean", default: true },
    sameHostOnly: { type: "boolean", default: true },
    timeoutSeconds,
    errorMode: { ...errorMode, default: "fail" },
  },
  aliases: errorAliases,
};
