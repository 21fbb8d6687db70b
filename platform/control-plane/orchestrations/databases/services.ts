/*
 * Lets callers query a PostgreSQL or MySQL database by its address alone. withDatabase parses the
 * address, opens a connection with the driver for its engine, hands it to the caller's function
 * and closes it afterwards; loadDatabaseSchema is one such use. Driver failures come out as a 422
 * whose code tells whether a connection had been made, with a shortened and redacted reason.
 */
import type { DatabaseSchema } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { redactSecrets } from "@corvane/client-sdk/text/redaction.ts";
import { isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { ApiError } from "../../module.ts";
import { parseDatabaseAddress, type DatabaseAddress } from "./address.ts";

export interface QueryOptions {
  readonly maxRows: number;
  /** The server itself refuses to write then. */
  readonly readOnly: boolean;
  /** For one statement; the `?` of MySQL, or `$1` and so on. */
  readonly values?: readonly unknown[];
}

export interface QueryResult {
  readonly columns: readonly string[];
  /** JSON. */
  readonly rows: readonly ValueRecord[];
  /** There were more rows than asked for. */
  readonly isCut: boolean;
}

export interface DatabaseConnection {
  /** Runs one statement. */
  query(text: string, options: QueryOptions): Promise<QueryResult>;
  close(): void;
}

export interface ConnectionLimits {
  /** For connecting, and for each statement. */
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
}

/** JSON knows neither dates nor bytes, and loses digits of large numbers. */
export function toJsonValue(value: unknown): unknown {
  // 9007199254740993n becomes "9007199254740993", bytes become base64, and undefined becomes null.
  // Other values pass unchanged.
  if (value instanceof Date) return value.toISOString();
  if (Buffer.isBuffer(value)) return value.toString("base64");
  if (typeof value === "bigint") return String(value);
  return value ?? null;
}

/** What the server says, which may repeat the address. */
function reasonOf(failure: unknown, { password }: DatabaseAddress): string {
  // Some connection failures in Node have an empty message and only a code, such as ECONNREFUSED.
  const { message, code } = failure as { message?: unknown; code?: unknown };
  const text = isString(message) && message !== "" ? message : isString(code) ? code : "";
  // The password is replaced before the text is cut to 500 characters, since a cut through the
  // middle of it would leave a piece that no longer matches. An empty password is skipped, because
  // replacing "" would put asterisks between all characters.
  return redactSecrets(password ? text.replaceAll(password, "***") : text).slice(0, 500);
}

const hasNoTls = (failure: unknown) =>
  /does not support (?:ssl|secure) connection/i.test(String((failure as Error).message));

async function open(address: DatabaseAddress, limits: ConnectionLimits): Promise<DatabaseConnection> {
  // Imported on demand, so only the driver that the address needs is loaded.
  const connect =
    address.engine === "postgresql"
      ? (await import("./postgresql.ts")).connectPostgresql
      : (await import("./mysql.ts")).connectMysql;
  try {
    return await connect(address, limits);
  } catch (failure) {
    // Only "prefer" may go on without TLS, and only when the server says it has none. Other
    // failures, such as a refused login, aren't tried again unencrypted.
    if (address.tls !== "prefer" || !hasNoTls(failure)) throw failure;
    return connect({ ...address, tls: "off" }, limits);
  }
}

/** Connects, and closes the connection in the end or when the signal aborts. */
export async function withDatabase<Result>(
  uri: string,
  limits: ConnectionLimits,
  use: (connection: DatabaseConnection, engine: DatabaseAddress["engine"]) => Promise<Result>,
): Promise<Result> {
  const address = parseDatabaseAddress(uri);
  let connection: DatabaseConnection | undefined;
  // Closing makes a running query fail, which ends the wait in use(). While the connection is
  // still being opened there is nothing to close yet.
  const abort = () => connection?.close();
  try {
    limits.signal?.throwIfAborted();
    connection = await open(address, limits);
    limits.signal?.addEventListener("abort", abort);
    // An abort during open() found no connection, and a listener added to an aborted signal isn't
    // called, so the signal is checked once more.
    limits.signal?.throwIfAborted();
    return await use(connection, address.engine);
  } catch (failure) {
    // After an abort the query fails because its connection was closed. The caller gets the reason
    // of the abort instead of a database failure.
    limits.signal?.throwIfAborted();
    if (failure instanceof ApiError) throw failure;
    const code = connection ? "ORCHESTRATION_DATABASE_FAILED" : "ORCHESTRATION_DATABASE_UNREACHABLE";
    throw new ApiError(422, code, { reason: reasonOf(failure, address) });
  } finally {
    limits.signal?.removeEventListener("abort", abort);
    connection?.close();
  }
}

/**
 * Counts the columns of all tables together, as the query gives one row for each.
 */
const MAX_COLUMNS = 10_000;

/**
 * Tables of the current PostgreSQL schema come first and under their bare names, others as
 * "schema.table". The aliases give both engines the same keys.
 */
const columnQueries = {
  postgresql: `SELECT CASE WHEN table_schema = current_schema() THEN table_name
      ELSE table_schema || '.' || table_name END AS "table", column_name AS "column"
    FROM information_schema.columns
    WHERE table_schema NOT IN ('pg_catalog', 'information_schema')
    ORDER BY table_schema <> current_schema(), table_schema, table_name, ordinal_position`,
  mysql: `SELECT table_name AS \`table\`, column_name AS \`column\` FROM information_schema.columns
    WHERE table_schema = database() ORDER BY table_name, ordinal_position`,
};

export const loadDatabaseSchema = (uri: string, limits: ConnectionLimits): Promise<DatabaseSchema> =>
  withDatabase(uri, limits, async (connection, engine) => {
    const { rows } = await connection.query(columnQueries[engine], { maxRows: MAX_COLUMNS, readOnly: true });
    // Groups come in the order in which their first row appears, so the order of the query is
    // kept.
    const tables = Map.groupBy(rows, ({ table }) => String(table));
    return {
      tables: Array.from(tables, ([name, columns]) => ({
        name,
        columns: columns.map(({ column }) => String(column)),
      })),
    };
  });
