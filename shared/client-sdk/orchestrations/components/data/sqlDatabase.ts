/*
 * Declares the SQL query step and checks that its settings name a supported database and a way to
 * reach it. The rows appear inside `out`, next to the column names, and alone on the hidden
 * `result` port. The check returns at most one finding, with support tested before the connection.
 */
import { isFilledText, isString } from "../../../validation/values.ts";
import { isDatabaseSupported } from "../../governance/variables.ts";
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

/**
 * Shared by `out` and `result`, so both describe the rows alike.
 */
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
  validate({ connection_uri: uri, engine, host, database }) {
    // Values that aren't strings are passed as empty text. The finding points at the URI if one is
    // filled in, otherwise at the engine.
    if (!isDatabaseSupported(isString(engine) ? engine : "", isString(uri) ? uri : ""))
      return [{ path: isFilledText(uri) ? "connection_uri" : "engine", code: "NOT_SUPPORTED" }];
    // A filled URI is enough alone. Without one, host and database must both be filled, and `jdbc`
    // can't use them: `jdbc` with host `db` and database `app` still gives CONNECTION_REQUIRED.
    return isFilledText(uri) || (engine !== "jdbc" && isFilledText(host) && isFilledText(database))
      ? []
      : [{ path: "connection_uri", code: "CONNECTION_REQUIRED" }];
  },
};
