import { isFilledText } from "../../../validation/values.ts";
import {
  anyInput,
  dataOutput,
  errorAliases,
  errorMode,
  errorOutput,
  hidden,
  timeoutSeconds,
  type OrchestrationComponent,
} from "../component.ts";

/** Other engines stay in the list for flows that were made for them. The last one only has addresses. */
const SUPPORTED_ENGINES: readonly unknown[] = ["postgresql", "mysql", "jdbc"];
/** Or a reference to a saved connection. */
const SUPPORTED_ADDRESS = /^\s*(?:(?:jdbc:)?(?:postgres(?:ql)?|mysql|mariadb):|secret:|\{\{|\[)/i;

const rows = { type: "array", items: { type: "object" } } as const;

/** Connects by `connection_uri`, or else by the separate fields. */
export const sqlDatabase: OrchestrationComponent = {
  key: "native.sql-database",
  name: "SQL 数据库",
  description: "使用 SQL 查询已配置的数据库连接。",
  category: "数据获取",
  glyph: "库",
  role: "step",
  inputs: anyInput,
  outputs: [
    {
      ...dataOutput("out", {
        type: "object",
        properties: { columns: { type: "array", items: { type: "string" } }, rows },
      }),
      types: ["Table", "DataFrame", "Data"],
    },
    hidden(dataOutput("result", rows)),
    hidden(dataOutput("columns", { type: "array", items: { type: "string" } })),
    errorOutput,
  ],
  fields: {
    engine: {
      type: "string",
      enum: ["postgresql", "mysql", "sqlserver", "oracle", "kingbase", "dameng", "jdbc"],
      default: "postgresql",
    },
    host: { type: "string", default: "" },
    port: { type: "integer", minimum: 1, maximum: 65_535, default: 5432 },
    database: { type: "string", default: "" },
    username: { type: "string", default: "" },
    password: { type: "string", default: "", sensitive: true },
    connection_uri: { type: "string", default: "", sensitive: true },
    query: { type: "string", default: "", mandatory: true },
    maxRows: { type: "integer", minimum: 1, maximum: 10_000, default: 500 },
    readOnly: { type: "boolean", default: true },
    timeoutSeconds,
    errorMode: { ...errorMode, default: "fail" },
  },
  aliases: errorAliases,
  validate: ({ connection_uri: uri, engine, host, database }) => {
    if (isFilledText(uri) ? !SUPPORTED_ADDRESS.test(uri) : !SUPPORTED_ENGINES.includes(engine))
      return [{ path: isFilledText(uri) ? "connection_uri" : "engine", code: "NOT_SUPPORTED" }];
    return isFilledText(uri) || (engine !== "jdbc" && isFilledText(host) && isFilledText(database))
      ? []
      : [{ path: "connection_uri", code: "CONNECTION_REQUIRED" }];
  },
};
