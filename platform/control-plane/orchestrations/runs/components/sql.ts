import { buildDatabaseConnectionUrl } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isFilledText, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { withDatabase } from "../../databases/services.ts";
import { NodeFailure, type CallComponent, type NodeContext } from "../component.ts";
import { evaluate, splitTemplate } from "../values.ts";
import { timeoutOf } from "./web.ts";

const invalid = (field: string) => new NodeFailure("ORCHESTRATION_NODE_CONFIGURATION_INVALID", field);

const addressOf = (config: ValueRecord): string => {
  const [engine = "", host = "", port = "", database = "", username = "", password = ""] = [
    "engine",
    "host",
    "port",
    "database",
    "username",
    "password",
  ].map((field) => valueText(config[field]));
  const uri = valueText(config["connection_uri"]);
  return uri || buildDatabaseConnectionUrl(engine, host, port, database, username, password, uri);
};

const LITERAL = /'(?:[^']|'')*'|"(?:[^"]|"")*"|--[^\n]*|\/\*.*?\*\/|\$\$.*?\$\$/gs;

/**
 * References never become part of the SQL: each is sent as a parameter, and so is a whole text literal that holds
 * some, as in `LIKE '%{{…}}%'`.
 */
export function prepareQuery(
  query: string,
  { read }: Pick<NodeContext, "read">,
  placeholder: (index: number) => string,
): { readonly text: string; readonly values: readonly unknown[] } {
  const values: unknown[] = [];
  const add = (value: unknown) =>
    placeholder(values.push(typeof value === "object" && value ? JSON.stringify(value) : value));
  const outside = (text: string) =>
    splitTemplate(
      text,
      (part) => part,
      (expression) => add(evaluate(expression, read)),
    ).join("");
  let text = "";
  let end = 0;
  for (const { 0: literal, index } of query.matchAll(LITERAL)) {
    text += outside(query.slice(end, index));
    end = index + literal.length;
    if (!/\{\{|\$\{/.test(literal)) text += literal;
    else if (literal.startsWith("'")) {
      const parts = splitTemplate(
        literal.slice(1, -1).replaceAll("''", "'"),
        (part) => part,
        (expression) => valueText(evaluate(expression, read)),
      );
      text += add(parts.join(""));
    } else if (/^(?:--|\/\*)/.test(literal)) text += " ";
    // A name can't be a parameter.
    else throw invalid("query");
  }
  return { text: text + outside(query.slice(end)), values };
}

export const sqlDatabase: CallComponent = {
  kind: "call",
  rawFields: ["query"],
  acts: ({ config }) => config["readOnly"] === false,
  async run(context, signal) {
    const { config, settings } = context;
    const query = valueText(settings["query"]).trim().replace(/;\s*$/, "");
    if (!isFilledText(query)) throw invalid("query");
    const limits = { timeoutMs: timeoutOf(config), signal };
    const { columns, rows } = await withDatabase(addressOf(config), limits, (connection, engine) => {
      const placeholder = (index: number) => (engine === "mysql" ? "?" : `$${index}`);
      const { text, values } = prepareQuery(query, context, placeholder);
      const maxRows = Math.min(10_000, Number(config["maxRows"]) || 500);
      return connection.query(text, { maxRows, readOnly: config["readOnly"] !== false, values });
    });
    return { outputs: { out: { columns, rows }, result: rows, columns } };
  },
};
