import pg from "pg";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { DatabaseAddress } from "./address.ts";
import { toJsonValue, type ConnectionLimits, type DatabaseConnection } from "./services.ts";

/** Dates and times, which as objects would move to this machine's time zone. */
const TEXT_TYPES = new Set([1082, 1083, 1114, 1184, 1266]);

export async function connectPostgresql(
  { host, port, database, user, password, tls }: DatabaseAddress,
  { timeoutMs }: ConnectionLimits,
): Promise<DatabaseConnection> {
  const client = new pg.Client({
    host,
    port,
    database,
    user,
    password,
    ssl: tls === "off" ? false : { rejectUnauthorized: tls === "verify" },
    connectionTimeoutMillis: timeoutMs,
    statement_timeout: timeoutMs,
    application_name: "corvane",
    types: {
      getTypeParser: ((type: number, format: "text") =>
        TEXT_TYPES.has(type)
          ? (text: string) => text
          : pg.types.getTypeParser(type, format)) as typeof pg.types.getTypeParser,
    },
  });
  // Without a listener, a connection that breaks off would end the process. The query fails as well.
  client.on("error", () => undefined);
  try {
    await client.connect();
  } catch (failure) {
    void client.end().catch(() => undefined);
    throw failure;
  }
  return {
    async query(text, { maxRows, readOnly, values = [] }) {
      if (readOnly) {
        await client.query("BEGIN READ ONLY");
        // From the first query on, the transaction can't be made one that writes.
        await client.query("SELECT 1");
      }
      const rows: ValueRecord[] = [];
      let isCut = false;
      // The driver's own time limit would take the place of the query's events.
      const lost = Promise.withResolvers<never>();
      const timer = setTimeout(
        () => lost.reject(new Error("The database doesn't answer.")),
        timeoutMs + 1000,
      );
      const answer = new Promise<readonly string[]>((resolve, reject) => {
        // As a prepared statement it can only be one.
        const query = new pg.Query<ValueRecord>({
          text,
          values: [...values],
          queryMode: "extended",
        } as never);
        query.on("row", (row) => {
          if (rows.length >= maxRows) isCut = true;
          else
            rows.push(
              Object.fromEntries(Object.entries(row).map(([name, value]) => [name, toJsonValue(value)])),
            );
        });
        query.on("end", ({ fields }) => resolve((fields ?? []).map(({ name }) => name)));
        query.on("error", reject);
        client.query(query);
      });
      const columns = await Promise.race([answer, lost.promise]).finally(() => clearTimeout(timer));
      if (readOnly) await client.query("ROLLBACK");
      return { columns, rows, isCut };
    },
    close: () => void client.end().catch(() => undefined),
  };
}
