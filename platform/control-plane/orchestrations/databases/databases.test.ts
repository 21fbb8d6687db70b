import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { chownSync, existsSync, globSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { buildDatabaseConnectionUrl } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { WAIT_LIMIT_MS } from "../../../../scripts/testLimits.ts";
import { parseDatabaseAddress } from "./address.ts";
import { loadDatabaseSchema, withDatabase } from "./services.ts";

const PASSWORD = "p@ss&/wörd";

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

const [postgresBin] = globSync("/usr/lib/postgresql/*/bin").toReversed();
const mariadb = ["/usr/sbin/mariadbd", "/usr/bin/mariadb-install-db"];

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

/** Servers refuse to run as root, so they get a user of their own. */
function startServer(user: string, prepare: (folder: string, run: typeof execFileSync) => readonly string[]) {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-database-"));
  const id = (flag: string) => Number(execFileSync("id", [flag, user], { encoding: "utf8" }));
  const identity = process.getuid?.() === 0 ? { uid: id("-u"), gid: id("-g") } : {};
  if (identity.uid !== undefined) chownSync(folder, identity.uid, identity.gid);
  const run = ((file: string, list: string[]) =>
    execFileSync(file, list, { ...identity, cwd: folder, stdio: "pipe" })) as typeof execFileSync;
  const [command = "", ...list] = prepare(folder, run);
  const server = spawn(command, list, { ...identity, cwd: folder, stdio: "ignore" });
  onTestFinished(async () => {
    const ended = new Promise((resolve) => server.once("exit", resolve));
    server.kill("SIGKILL");
    await ended;
    rmSync(folder, { recursive: true, force: true });
  });
}

/** The same on both: what is written and read, and what a reader can't do. */
async function tryDatabase(uri: string): Promise<void> {
  const limits = { timeoutMs: 30_000 };
  const run = (text: string, readOnly = true) =>
    withDatabase(uri, limits, (connection) => connection.query(text, { maxRows: 1, readOnly }));
  await vi.waitFor(() => run("SELECT 1"), { timeout: WAIT_LIMIT_MS, interval: 100 });
  await run("CREATE TABLE orders (id bigint, placed timestamp NULL)", false);
  await run("INSERT INTO orders VALUES (9007199254740993, '2026-05-04 10:00:00'), (1, NULL)", false);
  expect(await run("SELECT * FROM orders ORDER BY id DESC")).toEqual({
    columns: ["id", "placed"],
    rows: [{ id: "9007199254740993", placed: "2026-05-04 10:00:00" }],
  });
  for (const write of ["DELETE FROM orders", "DROP TABLE orders", "SELECT 1; DROP TABLE orders"])
    await expect(run(write)).rejects.toMatchObject({ message: "ORCHESTRATION_DATABASE_FAILED" });
  expect(await loadDatabaseSchema(uri, limits)).toEqual({
    tables: [{ name: "orders", columns: ["id", "placed"] }],
  });
  const refused = withDatabase(uri.replace("password=", "password=x"), limits, async () => undefined);
  await expect(refused).rejects.toSatisfy(
    ({ message, details }: { message: string; details: unknown }) =>
      message === "ORCHESTRATION_DATABASE_UNREACHABLE" && !JSON.stringify(details).includes(PASSWORD),
  );
}

test.runIf(postgresBin)("a real PostgreSQL server is read, and written to only with consent", async () => {
  const port = await freePort();
  startServer("postgres", (folder, run) => {
    writeFileSync(path.join(folder, "password"), PASSWORD, { mode: 0o644 });
    const options = ["-D", "data", "-U", "corvane", "-A", "scram-sha-256", "--pwfile=password", "--no-sync"];
    run(`${postgresBin}/initdb`, options);
    return [`${postgresBin}/postgres`, "-D", "data", "-p", String(port), "-h", "127.0.0.1", "-k", folder];
  });
  await tryDatabase(
    buildDatabaseConnectionUrl("postgresql", "127.0.0.1", port, "postgres", "corvane", PASSWORD, ""),
  );
});

test.runIf(mariadb.every(existsSync))("so is a real MySQL server", async () => {
  const port = await freePort();
  startServer("mysql", (folder, run) => {
    run("/usr/bin/mariadb-install-db", ["--no-defaults", `--datadir=${folder}/data`, "--skip-test-db"]);
    const start = `CREATE DATABASE crm;
CREATE USER 'corvane'@'%' IDENTIFIED BY '${PASSWORD}';
GRANT ALL ON crm.* TO 'corvane'@'%';`;
    writeFileSync(path.join(folder, "start.sql"), start, { mode: 0o644 });
    const files = ["--datadir=data", "--socket=socket", "--pid-file=pid", "--init-file=start.sql"].map(
      (option) => option.replace("=", `=${folder}/`),
    );
    return ["/usr/sbin/mariadbd", "--no-defaults", ...files, `--port=${port}`, "--bind-address=127.0.0.1"];
  });
  await tryDatabase(buildDatabaseConnectionUrl("mysql", "127.0.0.1", port, "crm", "corvane", PASSWORD, ""));
});
