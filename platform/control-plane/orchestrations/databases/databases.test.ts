/*
 * Checks how addresses are read and refused, which needs no server, and then puts a real
 * PostgreSQL and a real MySQL server through the same steps where they are installed. Those steps
 * are in tryDatabase and build on each other: the table made at the start is what the later ones
 * read, try to change and look up in the schema.
 */
import { expect, test, vi } from "vitest";
import { WAIT_LIMIT_MS } from "../../../../scripts/testLimits.ts";
import { parseDatabaseAddress } from "./address.ts";
import { loadDatabaseSchema, withDatabase } from "./services.ts";
import { hasMysql, hasPostgresql, startMysql, startPostgresql, TEST_PASSWORD } from "./testing/servers.ts";

// The first address has its user and password among the options and a space in the database name.
// The second leaves out the port and has an IPv6 host and an encoded slash in the password.
test.each([
  [
    "jdbc:postgresql://db.example:6432/my db?user=ann%40x&password=a%26b&sslmode=require",
    {
      engine: "postgresql",
      host: "db.example",
      port: 6432,
      database: "my db",
      user: "ann@x",
      password: "a&b",
      tls: "require",
    },
  ],
  [
    "mysql://ann:s%2Fcret@[::1]/crm",
    {
      engine: "mysql",
      host: "::1",
      port: 3306,
      database: "crm",
      user: "ann",
      password: "s/cret",
      tls: "prefer",
    },
  ],
])("the address %s is read", (uri, address) => {
  expect(parseDatabaseAddress(uri)).toEqual(address);
});

test.each([
  ["jdbc:oracle:thin:a/b@//db:1521/x", "ORCHESTRATION_DATABASE_UNSUPPORTED"],
  ["jdbc:postgresql:", "ORCHESTRATION_DATABASE_ADDRESS_INVALID"],
  ["db.example", "ORCHESTRATION_DATABASE_ADDRESS_INVALID"],
])("%s is refused as %s", (uri, code) => {
  expect(() => parseDatabaseAddress(uri)).toThrow(code);
});

/** The same on both: what is written and read, and what a reader can't do. */
async function tryDatabase(uri: string): Promise<void> {
  const limits = { timeoutMs: 30_000 };
  const run = (text: string, readOnly = true) =>
    withDatabase(uri, limits, (connection) => connection.query(text, { maxRows: 1, readOnly }));
  // The server has only just been started, so the first attempts may fail until it accepts
  // connections.
  await vi.waitFor(() => run("SELECT 1"), { timeout: WAIT_LIMIT_MS, interval: 100 });
  await run("CREATE TABLE orders (id bigint, placed timestamp NULL)", false);
  // 9007199254740993 is 2^53 + 1, which a JavaScript number would round to 9007199254740992. It
  // has to come back as text.
  await run("INSERT INTO orders VALUES (9007199254740993, '2026-05-04 10:00:00'), (1, NULL)", false);
  // Two rows match and maxRows is 1, so the second is dropped and reported by isCut.
  expect(await run("SELECT * FROM orders ORDER BY id DESC")).toEqual({
    columns: ["id", "placed"],
    rows: [{ id: "9007199254740993", placed: "2026-05-04 10:00:00" }],
    isCut: true,
  });
  // The last one hides the write behind a harmless statement. That the table is still there shows
  // in the schema read next.
  for (const write of ["DELETE FROM orders", "DROP TABLE orders", "SELECT 1; DROP TABLE orders"])
    await expect(run(write)).rejects.toMatchObject({ message: "ORCHESTRATION_DATABASE_FAILED" });
  expect(await loadDatabaseSchema(uri, limits)).toEqual({
    tables: [{ name: "orders", columns: ["id", "placed"] }],
  });
  // The added "x" makes the password wrong while the real one stays part of it, so the reason must
  // not repeat either.
  const refused = withDatabase(uri.replace("password=", "password=x"), limits, async () => undefined);
  await expect(refused).rejects.toSatisfy(
    ({ message, details }: { message: string; details: unknown }) =>
      message === "ORCHESTRATION_DATABASE_UNREACHABLE" && !JSON.stringify(details).includes(TEST_PASSWORD),
  );
}

test.runIf(hasPostgresql)("a real PostgreSQL server is read, and written to only with consent", async () => {
  await using database = await startPostgresql();
  await tryDatabase(database.uri);
});

test.runIf(hasMysql)("so is a real MySQL server", async () => {
  await using database = await startMysql();
  await tryDatabase(database.uri);
});
