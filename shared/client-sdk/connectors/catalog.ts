/*
 * Holds the table of connectors and the form fields that each one needs. A built-in server's
 * `command` is the scheme followed by its id, while a remote one has its address in the same
 * place. The small builders keep each id as a literal type, so a definition's id is a closed union
 * rather than any string. Lookups go by id, and a separate check covers WeCom addresses, which
 * differ from the stored endpoint.
 */
import type { McpTransport } from "./records.ts";

export const BUILTIN_MCP_SCHEME = "builtin-mcp://";

/** The servers that the agent runtime's entry script starts. */
export const BUILTIN_IDS = [
  "ima-mcp-server",
  "notion-mcp-server",
  "mcp-server-markdown-docs",
  "excel-mcp-server",
  "mcp-server-office-parser",
  "email-mcp-server",
  "gitlab-mcp-server",
  "mcp-server-sql-lite",
  "filesystem-mcp-server",
  "pdf-mcp-server",
  "powerpoint-mcp-server",
  "csv-mcp-server",
  "ctrip-mcp",
] as const;

/**
 * Derived from the list, so `builtin` accepts no id that the list lacks.
 */
export type BuiltinMcpId = (typeof BUILTIN_IDS)[number];

/** These call no service: they return sample data, labelled as such. */
export const STAND_IN_IDS = ["email-mcp-server", "ima-mcp-server", "ctrip-mcp"] as const;

export const TRAIN_CATALOG_ID = "12306-mcp";
/**
 * `builtinMcpId` turns this back into "12306-mcp", although neither `BUILTIN_IDS` nor
 * `MCP_CATALOG` contains that id.
 */
export const TRAIN_COMMAND = `${BUILTIN_MCP_SCHEME}${TRAIN_CATALOG_ID}`;

export const WECOM_MCP_CATALOG_ID = "wecom-bot-mcp";
/** Stands for the server's own address, which holds a key and so is stored as the value `MCP_URL`. */
export const WECOM_MCP_ENDPOINT = "https://qyapi.weixin.qq.com/mcp/";
export const TENCENT_DOCS_MCP_ENDPOINT = "https://docs.qq.com/openapi/mcp";
export const TENCENT_MEETING_MCP_ENDPOINT = "https://mcp.meeting.tencent.com/mcp/wemeet-open/v1";
/** Takes its key in the address. */
export const ZSXQ_MCP_ENDPOINT = "https://mcp.zsxq.com/topic/mcp";

/**
 * Cuts off the scheme without looking the rest up in `BUILTIN_IDS`, hence the plain string type.
 * Any other command gives undefined.
 */
export const builtinMcpId = (command: string): string | undefined =>
  command.startsWith(BUILTIN_MCP_SCHEME) ? command.slice(BUILTIN_MCP_SCHEME.length) : undefined;

export interface McpCatalogField {
  readonly key:
    | "ACCESS_TOKEN"
    | "API_KEY"
    | "AUTHORIZATION"
    | "BASE_URL"
    | "DATABASE_PATH"
    | "MCP_URL"
    | "ROOT_DIRECTORY"
    | "X_LARK_MCP_ALLOWED_TOOLS"
    | "X_LARK_MCP_UAT"
    | "X_TENCENT_MEETING_TOKEN";
  readonly isSecret: boolean;
  readonly isRequired: boolean;
  /** The scheme that the service expects before its token. */
  readonly prefix?: string;
}

/**
 * Optional unless the caller says otherwise, whereas `secret` makes its field required in every
 * case.
 */
const setting = (key: McpCatalogField["key"], isRequired = false): McpCatalogField => ({
  key,
  isSecret: false,
  isRequired,
});

const secret = (key: McpCatalogField["key"], prefix?: string): McpCatalogField => ({
  key,
  isSecret: true,
  isRequired: true,
  prefix,
});

/**
 * The `const` type parameter keeps "zsxq-mcp" from widening to string, which the union of ids
 * depends on.
 */
const entry = <const Id extends string>(
  id: Id,
  transport: McpTransport,
  command: string,
  fields: readonly McpCatalogField[],
) => ({ id, transport, command, fields });

const builtin = <const Id extends BuiltinMcpId>(id: Id, ...fields: McpCatalogField[]) =>
  entry(id, "STDIO", BUILTIN_MCP_SCHEME + id, fields);

const remote = <const Id extends string>(id: Id, url: string, ...fields: McpCatalogField[]) =>
  entry(id, "STREAMABLE_HTTP", url, fields);

/** The connectors that a user adds by filling in a form. */
export const MCP_CATALOG = [
  builtin("filesystem-mcp-server", setting("ROOT_DIRECTORY", true)),
  builtin("mcp-server-markdown-docs", setting("ROOT_DIRECTORY", true)),
  builtin("mcp-server-sql-lite", setting("DATABASE_PATH", true)),
  builtin("csv-mcp-server", setting("ROOT_DIRECTORY")),
  builtin("excel-mcp-server", setting("ROOT_DIRECTORY")),
  builtin("pdf-mcp-server", setting("ROOT_DIRECTORY")),
  builtin("powerpoint-mcp-server", setting("ROOT_DIRECTORY")),
  builtin("mcp-server-office-parser", setting("ROOT_DIRECTORY")),
  builtin("gitlab-mcp-server", secret("ACCESS_TOKEN"), setting("BASE_URL")),
  builtin("notion-mcp-server", secret("ACCESS_TOKEN")),
  ...STAND_IN_IDS.map((id) => builtin(id)),
  remote("tencent-docs-mcp", TENCENT_DOCS_MCP_ENDPOINT, secret("AUTHORIZATION")),
  remote("tencent-meeting-mcp", TENCENT_MEETING_MCP_ENDPOINT, secret("X_TENCENT_MEETING_TOKEN")),
  remote("tencent-survey", "https://wj.qq.com/api/v2/mcp", secret("AUTHORIZATION", "Bearer ")),
  remote("qcc-company", "https://agent.qcc.com/mcp/company/stream", secret("AUTHORIZATION", "Bearer ")),
  remote("tianyancha", "https://mcp.tianyancha.com/v1", secret("AUTHORIZATION")),
  remote(
    "feishu-mcp",
    "https://mcp.feishu.cn/mcp",
    secret("X_LARK_MCP_UAT"),
    setting("X_LARK_MCP_ALLOWED_TOOLS"),
  ),
  remote("zsxq-mcp", ZSXQ_MCP_ENDPOINT, secret("API_KEY")),
  remote(WECOM_MCP_CATALOG_ID, WECOM_MCP_ENDPOINT, secret("MCP_URL")),
] as const;

export type McpCatalogDefinition = (typeof MCP_CATALOG)[number];

/**
 * An undefined id matches no row, so callers may pass an optional catalog id directly.
 */
export const findMcpCatalogDefinition = (id: string | undefined): McpCatalogDefinition | undefined =>
  MCP_CATALOG.find((definition) => definition.id === id);

export function isWecomMcpEndpointUrl(text: string): boolean {
  // This has to look at the raw text, because URL parsing strips tabs and line breaks and turns
  // backslashes into slashes in https addresses.
  if (text.length > 8192 || /[\s\\]|%(?:00|0a|0d)/i.test(text)) return false;
  const url = URL.parse(text);
  // The parser would resolve dot segments, so the text is tested.
  const [beforeQuery = ""] = text.split(/[?#]/, 1);
  // "/mcp/a/../b" would parse to "/mcp/b" and pass the path test below, so dot segments and
  // encoded dots or slashes are refused here. The query isn't searched for them.
  if (!url || /\/\.\.?(?:\/|$)|%(?:2e|2f|5c)/i.test(beforeQuery)) return false;
  // Comparing origins covers scheme, host and port together. "#" is sought in the text because a
  // bare one leaves `url.hash` empty. The path needs something after "/mcp/", so
  // `WECOM_MCP_ENDPOINT` itself doesn't pass.
  return (
    url.origin === new URL(WECOM_MCP_ENDPOINT).origin &&
    !(url.username || url.password || text.includes("#")) &&
    /^\/mcp\/./.test(url.pathname)
  );
}
