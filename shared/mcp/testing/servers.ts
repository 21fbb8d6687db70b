/*
 * Gives tests MCP servers to talk to, run by the same Node executable as the tests. Servers over
 * standard streams are only described, as a command with arguments, and whoever uses the
 * description starts the process. For HTTP and SSE, `startEverything` spawns the reference server
 * itself on a local port and returns its address with a disposer, which the caller must run to end
 * the process.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type AddressInfo } from "node:net";
import { fileURLToPath } from "node:url";
import type {
  McpServerMeta,
  McpServerRuntimeConfig,
  StdioMcpServer,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";

const referenceServer = (name: string) =>
  fileURLToPath(import.meta.resolve(`@modelcontextprotocol/server-${name}/dist/index.js`));

const script = (name: string, ...args: string[]): StdioMcpServer => ({
  name,
  command: process.execPath,
  args,
  env: [],
});

export const SECRET = "tangerine-4711";
export const TRANSPORTS = ["stdio", "http", "sse"] as const;

export const everythingOverStdio = () => script("everything", referenceServer("everything"), "stdio");
export const filesystemServer = (folder: string) => script("files", referenceServer("filesystem"), folder);

/** Its processes have `marker` among their arguments. */
export function faultyServer(fault: string, _meta?: McpServerMeta) {
  const marker = randomUUID();
  // The order of the last two arguments is what `faultyServer.ts` reads from its command line: the
  // fault, then the marker.
  const server = script("faulty", fileURLToPath(import.meta.resolve("./faultyServer.ts")), fault, marker);
  return { marker, server: { ...server, env: [{ name: "API_KEY", value: SECRET }], _meta } };
}

/**
 * Listening on port 0 lets the system choose a free port. The probe has to be closed completely
 * before the number is returned, or the server that gets it could not listen there.
 */
async function freePort(): Promise<number> {
  const probe = createServer().listen(0);
  await once(probe, "listening");
  const { port } = probe.address() as AddressInfo;
  await once(probe.close(), "close");
  return port;
}

/** The protocol's reference server. Over standard streams its client starts it. */
export async function startEverything(
  type: (typeof TRANSPORTS)[number],
): Promise<Disposable & { readonly server: McpServerRuntimeConfig }> {
  if (type === "stdio") return { server: everythingOverStdio(), [Symbol.dispose]: () => undefined };
  const port = await freePort();
  const child = spawn(
    process.execPath,
    [referenceServer("everything"), type === "sse" ? "sse" : "streamableHttp"],
    {
      env: { PORT: String(port) },
      stdio: ["ignore", "ignore", "pipe"],
    },
  );
  // Standard error is piped just for this: the server counts as ready once it names its port
  // there. If it exits first, the promise rejects rather than waiting forever; an exit after that
  // changes nothing, since the promise is settled.
  await new Promise((resolve, reject) => {
    child.stderr.on("data", (chunk) => String(chunk).includes(`port ${port}`) && resolve(undefined));
    child.on("exit", () => reject(new Error("The reference server has ended.")));
  });
  const url = `http://127.0.0.1:${port}/${type === "sse" ? "sse" : "mcp"}`;
  return {
    server: { name: "everything", type, url, headers: [] },
    [Symbol.dispose]: () => void child.kill("SIGKILL"),
  };
}
