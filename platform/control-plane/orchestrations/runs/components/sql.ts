import { buildDatabaseConnectionUrl } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { dataText, toolText, valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isFilledText } from "@corvane/client-sdk/validation/values.ts";
import type { DatabaseAddress } from "../../databases/address.ts";
import { withDatabase } from "../../databases/services.ts";
import { NodeFailure, type CallComponent, type NodeContext } from "../component.ts";
import { evaluate, splitTemplate } from "../values.ts";
import { timeoutOf } from "./web.ts";

const invalid = (field: string) => new NodeFailure("ORCHESTRATION_NODE_CONFIGURATION_INVALID", field);

const addressOf = ({ config, databaseAddress }: NodeContext): string => {
  const [engine = "", host = "", port = "", database = "", username = "", password = ""] = [
    "engine",
    "host",
    "port",
    "database",
    "username",
    "password",
  ].map((field) => valueText(config[field]));
  const uri = databaseAddress();
  return uri || buildDatabaseConnectionUrl(engine, host, port, database, username, password, uri);
};

const LITERAL = /'(?:[^']|'')*'|"(?:[^"]|"")*"|--[^\n]*|\/\*.*?\*\/|\$\$.*?\$\$/gs;
const BEFORE_ARRAY = /\b(?:any|all|some)\s*\(\s*$/i;
const BEFORE_LIST = /\bin\s*\(\s*$/i;
/** As in `interval '…'`, where only a literal may follow. */
const BEFORE_TYPED = /\b(interval|date|timetz|time|timestamptz|timestamp|uuid|jsonb?|numeric)\s*$/i;
const LONGEST_BEFORE = 40;

/**
 * References never become part of the SQL: each is sent as a parameter, and so is a whole text literal that holds
 * some, as in `LIKE '%{{…}}%'`.
 */
export function prepareQuery(
  query: string,
  { read }: Pick<NodeContext, "read">,
  engine: DatabaseAddress["engine"],
): { readonly text: string; readonly values: readonly unknown[] } {
  const values: unknown[] = [];
  let text = "";
  const before = (pattern: RegExp) => pattern.exec(text.slice(-LONGEST_BEFORE));
  const send = (value: unknown) => {
    const index = values.push(value);
    return engine === "mysql" ? "?" : `$${index}`;
  };
  const json = (value: unknown) => (typeof value === "object" && value ? JSON.stringify(value) : value);
  function sendValue(value: unknown): string {
    if (Array.isArray(value) && engine === "postgresql" && before(BEFORE_ARRAY)) return send(value);
    if (Array.isArray(value) && before(BEFORE_LIST))
      return value.map((each) => send(json(each))).join(", ") || "NULL";
    return send(json(value));
  }
  function addLiteral(literal: string): void {
    const filled = splitTemplate(
      literal.slice(1, -1).replaceAll("''", "'"),
      (part) => part,
      (expression) => dataText(evaluate(expression, read)),
    ).join("");
    const type = engine === "postgresql" ? before(BEFORE_TYPED) : null;
    if (type) text = text.slice(0, text.length - type[0].length);
    text += type ? `CAST(${send(filled)} AS ${type[1]})` : send(filled);
  }
  const addOutside = (part: string) =>
    splitTemplate(
      part,
      (kept) => void (text += kept),
      (expression) => {
        const value = evaluate(expression, read);
        text += sendValue(toolText(value) ?? value);
      },
    );
  let end = 0;
  for (const { 0: literal, index } of query.matchAll(LITERAL)) {
    addOutside(query.slice(end, index));
    end = index + literal.length;
    if (!/\{\{|\$\{/.test(literal)) text += literal;
    else if (literal.startsWith("'")) addLiteral(literal);
    else if (/^(?:--|\/\*)/.test(literal)) text += " ";
    // A name can't be a parameter.
    else throw invalid("query");
  }
  addOutside(query.slice(end));
  return { text, values };
}

export const sqlDatabase: CallComponent = {
  kind: "call",
  rawFields: ["query", "connection_uri"],
  privateFields: ["connection_uri", "password"],
  acts: ({ config }) => config["readOnly"] === false,
  async run(context, signal) {
    const { config, settings } = context;
    const query = valueText(settings["query"]).trim().replace(/;\s*$/, "");
    if (!isFilledText(query)) throw invalid("query");
    const limits = { timeoutMs: timeoutOf(config), signal };
    const { columns, rows, isCut } = await withDatabase(addressOf(context), limits, (connection, engine) => {
      const { text, values } = prepareQuery(query, context, engine);
      const maxRows = Math.min(10_000, Number(config["maxRows"]) || 500);
      return connection.query(text, { maxRows, readOnly: config["readOnly"] !== false, values });
    });
    return {
      outputs: { out: { columns, rows }, result: rows, columns },
      omissions: isCut ? [{ reason: "ROWS_CUT", count: rows.length }] : [],
    };
  },
};
