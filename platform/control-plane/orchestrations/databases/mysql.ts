/*
 * Connects to a MySQL or MariaDB server and fits the callbacks and events of mysql2 to the
 * DatabaseConnection of services.ts. A failed connection attempt destroys the connection and
 * passes the failure on. After that, each query collects its columns and rows from events and
 * resolves at the end of the result.
 */
import { createConnection, type Connection } from "mysql2";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { DatabaseAddress } from "./address.ts";
import { toJsonValue, type ConnectionLimits, type DatabaseConnection } from "./services.ts";

const run = (connection: Connection, sql: string, timeout: number) =>
  new Promise<void>((resolve, reject) => {
    connection.query({ sql, timeout }, (failure) => (failure ? reject(failure) : resolve()));
  });

export async function connectMysql(
  { host, port, database, user, password, tls }: DatabaseAddress,
  { timeoutMs }: ConnectionLimits,
): Promise<DatabaseConnection> {
  // An empty database name is left out, so none is selected. "prefer" and "require" encrypt
  // without checking the certificate; only "verify" checks it. Dates stay text as the server wrote
  // them, and integers too large for a JavaScript number arrive as strings.
  const connection = createConnection({
    host,
    port,
    user,
    password,
    ...(database !== "" && { database }),
    ...(tls !== "off" && { ssl: { rejectUnauthorized: tls === "verify" } }),
    connectTimeout: timeoutMs,
    dateStrings: true,
    supportBigNumbers: true,
    multipleStatements: false,
  });
  // Without a listener, a connection that breaks off would end the process. The query fails as well.
  connection.on("error", () => undefined);
  try {
    await new Promise<void>((resolve, reject) => {
      connection.connect((failure) => (failure ? reject(failure) : resolve()));
    });
  } catch (failure) {
    connection.destroy();
    throw failure;
  }
  return {
    async query(sql, { maxRows, readOnly, values = [] }) {
      // This has to come before the statement, and it holds for the rest of the session.
      if (readOnly) await run(connection, "SET SESSION TRANSACTION READ ONLY", timeoutMs);
      const rows: ValueRecord[] = [];
      let columns: readonly string[] = [];
      let isCut = false;
      await new Promise<void>((resolve, reject) => {
        const statement = { sql, values: [...values], timeout: timeoutMs };
        // The client itself would also fill in a `?` within a text, and so let a value become SQL.
        (values.length > 0 ? connection.execute(statement) : connection.query(statement))
          .on("error", reject)
          .on("fields", (fields: readonly { readonly name: string }[] | undefined) => {
            columns = (fields ?? []).map(({ name }) => name);
          })
          .on("result", (row: ValueRecord) => {
            // A statement that gives no rows reports what it has done.
            if (columns.length === 0) return;
            // Later rows still arrive but are dropped. With maxRows 1 and two rows, one is kept
            // and isCut becomes true.
            if (rows.length >= maxRows) isCut = true;
            else
              rows.push(
                Object.fromEntries(Object.entries(row).map(([name, value]) => [name, toJsonValue(value)])),
              );
          })
          .on("end", () => resolve());
      });
      return { columns, rows, isCut };
    },
    close: () => connection.destroy(),
  };
}
