import { MCP_CATALOG } from "@corvane/client-sdk/connectors/catalog.ts";
import { expect, test } from "vitest";
import { endpointOf } from "./httpChannel.ts";

const WECOM_URL = "https://qyapi.weixin.qq.com/mcp/v2/bot/doc?apikey=k";

test.each([
  ["tencent-docs-mcp", { AUTHORIZATION: "k" }, "https://docs.qq.com/openapi/mcp", { authorization: "k" }],
  ["tianyancha", { AUTHORIZATION: "k" }, "https://mcp.tianyancha.com/v1", { authorization: "k" }],
  ["zsxq-mcp", { API_KEY: "k&a" }, "https://mcp.zsxq.com/topic/mcp?api_key=k%26a", {}],
  ["wecom-bot-mcp", { MCP_URL: WECOM_URL }, WECOM_URL, {}],
  ["feishu-mcp", { X_LARK_MCP_UAT: "k" }, "https://mcp.feishu.cn/mcp", { "x-lark-mcp-uat": "k" }],
  [
    "tencent-meeting-mcp",
    { X_TENCENT_MEETING_TOKEN: "k" },
    "https://mcp.meeting.tencent.com/mcp/wemeet-open/v1",
    { "x-tencent-meeting-token": "k", "x-skill-version": "v1.0.9" },
  ],
])("the catalog's %s is reached as the service expects", (id, values, url, headers) => {
  const { command = "" } = MCP_CATALOG.find((entry) => entry.id === id) ?? {};
  const pairs = Object.entries(values).map(([name, value]) => ({ name, value }));
  expect(endpointOf({ name: id, type: "http", url: command, headers: pairs })).toEqual({ url, headers });
});
