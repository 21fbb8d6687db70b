/*
 * Starts throwaway PostgreSQL and MariaDB servers on local ports, each in a temporary folder that
 * is deleted when the test disposes of it. The two start functions pick a port, build the address
 * and give startServer a function that fills the folder and returns the command line. startServer
 * doesn't wait until the server accepts connections, so whoever uses the address has to try again
 * at first.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { chownSync, existsSync, globSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { buildDatabaseConnectionUrl } from "@corvane/client-sdk/orchestrations/governance/variables.ts";

/** Real database servers, where they are installed. */

export const TEST_PASSWORD = "p@ss&/wörd";

/**
 * Takes the last folder found; without one, postgresBin is undefined and hasPostgresql false.
 */
const [postgresBin] = globSync("/usr/lib/postgresql/*/bin").toReversed();
export const hasPostgresql = postgresBin !== undefined;
export const hasMysql = ["/usr/sbin/mariadbd", "/usr/bin/mariadb-install-db"].every(existsSync);

export interface TestDatabase extends AsyncDisposable {
  readonly uri: string;
}

/**
 * Port 0 has the system pick a free port, which is then released for the database server to take.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

/** Servers refuse to run as root, so they get a user of their own. */
function startServer(
  user: string,
  uri: string,
  prepare: (folder: string, run: typeof execFileSync) => readonly string[],
): TestDatabase {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-database-"));
  const id = (flag: string) => Number(execFileSync("id", [flag, user], { encoding: "utf8" }));
  // Only root switches to the other user. Anyone else runs the server under their own account, and
  // no user is looked up.
  const identity = process.getuid?.() === 0 ? { uid: id("-u"), gid: id("-g") } : {};
  // mkdtemp makes a folder that only its creator can enter, so it has to be handed over to the
  // server's user.
  if (identity.uid !== undefined) chownSync(folder, identity.uid, identity.gid);
  // Preparing runs under the same identity as the server, so that the files it makes belong to
  // that user.
  const run = ((file: string, list: string[]) =>
    execFileSync(file, list, { ...identity, cwd: folder, stdio: "pipe" })) as typeof execFileSync;
  const [command = "", ...list] = prepare(folder, run);
  const server = spawn(command, list, { ...identity, cwd: folder, stdio: "ignore" });
  return {
    uri,
    async [Symbol.asyncDispose]() {
      // Listening starts before the kill, so the exit can't be missed, and the files go only after
      // the process has ended. Nothing in them is needed again, so a hard kill will do.
      const ended = new Promise((resolve) => server.once("exit", resolve));
      server.kill("SIGKILL");
      await ended;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

export async function startPostgresql(): Promise<TestDatabase> {
  const port = await freePort();
  const uri = buildDatabaseConnectionUrl(
    "postgresql",
    "127.0.0.1",
    port,
    "postgres",
    "corvane",
    TEST_PASSWORD,
    "",
  );
  return startServer("postgres", uri, (folder, run) => {
    // Written by the user of the test but read by that of the server, hence readable for all.
    // initdb finds it by its bare name because it runs in the folder.
    writeFileSync(path.join(folder, "password"), TEST_PASSWORD, { mode: 0o644 });
    const options = ["-D", "data", "-U", "corvane", "-A", "scram-sha-256", "--pwfile=password", "--no-sync"];
    run(`${postgresBin}/initdb`, options);
    // "-k" puts the socket into the folder as well, in place of the default directory.
    return [`${postgresBin}/postgres`, "-D", "data", "-p", String(port), "-h", "127.0.0.1", "-k", folder];
  });
}

export async function startMysql(): Promise<TestDatabase> {
  const port = await freePort();
  const uri = buildDatabaseConnectionUrl("mysql", "127.0.0.1", port, "crm", "corvane", TEST_PASSWORD, "");
  return startServer("mysql", uri, (folder, run) => {
    run("/usr/bin/mariadb-install-db", ["--no-defaults", `--datadir=${folder}/data`, "--skip-test-db"]);
    // The server runs this as it starts, through --init-file below, which creates the database and
    // the user that the address names.
    const start = `CREATE DATABASE crm;
CREATE USER 'corvane'@'%' IDENTIFIED BY '${TEST_PASSWORD}';
GRANT ALL ON crm.* TO 'corvane'@'%';`;
    writeFileSync(path.join(folder, "start.sql"), start, { mode: 0o644 });
    // Makes the paths absolute: "--socket=socket" becomes "--socket=", the folder, and "/socket".
    const files = ["--datadir=data", "--socket=socket", "--pid-file=pid", "--init-file=start.sql"].map(
      (option) => option.replace("=", `=${folder}/`),
    );
    return ["/usr/sbin/mariadbd", "--no-defaults", ...files, `--port=${port}`, "--bind-address=127.0.0.1"];
  });
}
