/** `node main.ts <catalog id> stdio` is one of the built-in MCP servers. Its settings are its environment. */
import { BUILTIN_IDS, type BuiltinMcpId, type STAND_IN_IDS } from "@corvane/client-sdk/connectors/catalog.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { serveTools, type ServedTool } from "@corvane/mcp/server.ts";

const documents = () => import("./documents.ts");
const files = () => import("./files.ts");
const services = () => import("./services.ts");
const standIn = (id: (typeof STAND_IN_IDS)[number]) => async () =>
  (await import("../../../connector-stand-ins/sampleTools.ts")).SAMPLE_TOOLS[id];

const SERVERS: Readonly<Record<BuiltinMcpId, () => Promise<readonly ServedTool[]>>> = {
  "csv-mcp-server": async () => (await import("./csv.ts")).csvTools,
  "ctrip-mcp": standIn("ctrip-mcp"),
  "email-mcp-server": standIn("email-mcp-server"),
  "excel-mcp-server": async () => (await documents()).excelTools,
  "filesystem-mcp-server": async () => (await files()).filesystemTools,
  "gitlab-mcp-server": async () => (await services()).gitlabTools,
  "ima-mcp-server": standIn("ima-mcp-server"),
  "mcp-server-markdown-docs": async () => (await files()).markdownTools,
  "mcp-server-office-parser": async () => (await documents()).officeTools,
  "mcp-server-sql-lite": async () => (await import("./sqlite.ts")).sqliteTools,
  "notion-mcp-server": async () => (await services()).notionTools,
  "pdf-mcp-server": async () => (await documents()).pdfTools,
  "powerpoint-mcp-server": async () => (await documents()).powerpointTools,
};

const [id, transport] = process.argv.slice(2);
if (!isOneOf(id, BUILTIN_IDS) || transport !== "stdio") {
  console.error(`Usage: <${BUILTIN_IDS.join(" | ")}> stdio`);
  process.exit(2);
}

await serveTools({ serverInfo: { name: id, version: "1.0.0" }, tools: await SERVERS[id]() });
process.exit();
