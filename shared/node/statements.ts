import type { DatabaseSync, SQLTagStore, StatementSync } from "node:sqlite";

export type Statements = Pick<SQLTagStore, "all" | "get" | "iterate" | "run" | "db">;

/**
 * Each statement is prepared once. Those of the database's own `createTagStore` outlive its `close` and keep the
 * file open, and Windows neither replaces nor deletes an open file.
 */
export function prepareOnce(database: DatabaseSync): Statements {
  const prepared = new Map<string, StatementSync>();
  const find = (texts: TemplateStringsArray) => {
    const text = texts.join("?");
    let statement = prepared.get(text);
    if (!statement) prepared.set(text, (statement = database.prepare(text)));
    return statement;
  };
  return {
    db: database,
    all: (text, ...values) => find(text).all(...values),
    get: (text, ...values) => find(text).get(...values),
    iterate: (text, ...values) => find(text).iterate(...values),
    run: (text, ...values) => find(text).run(...values),
  };
}
