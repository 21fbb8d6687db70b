// Stands in for the host program's worker. `WORKER_MODE` makes it misbehave.
import { once } from "node:events";
import { renameSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import path from "node:path";

const { env, pid } = process;
const mode = env.WORKER_MODE ?? "READY";
const inConfig = (/** @type {string} */ name) => path.join(env.CORVANE_CONFIG_DIR ?? "", name);

if (mode === "crash") process.exit(3);
if (mode === "stubborn") process.on("SIGTERM", () => undefined);
// Fails, and so ends this process, once the test's own has gone.
setInterval(() => process.kill(Number(env.CORVANE_DESKTOP_OWNER_PID), 0), 500);

const socket = connect((env.CORVANE_RUNTIME_HANDOFF_ENDPOINT ?? "").replace("unix:", ""));
const request = {
  schemaVersion: 2,
  nonce: env.CORVANE_RUNTIME_HANDOFF_NONCE,
  pid: mode === "impostor" ? pid + 1 : pid,
  ...JSON.parse(env.CORVANE_RUNTIME_HANDOFF_BINDING ?? ""),
};
socket.write(`${JSON.stringify(request)}\n`);
const [reply] = await once(socket, "data");
writeFileSync(inConfig("received.json"), JSON.stringify({ env, reply: JSON.parse(String(reply)) }));

const health = { schemaVersion: 1, pid, state: mode === "stubborn" ? "READY" : mode };
writeFileSync(inConfig("health.tmp"), JSON.stringify(health), { mode: 0o600 });
renameSync(inConfig("health.tmp"), inConfig("desktop-runtime.execution-health.json"));
