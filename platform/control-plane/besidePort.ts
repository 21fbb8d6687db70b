import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";

/**
 * Starts a server beside the control plane on the port of its last start where that is free, since what others
 * have stored names its address.
 */
export async function startOnLastPort<Server extends { readonly origin: string }>(
  folder: string,
  start: (port: number) => Promise<Server>,
): Promise<Server> {
  const file = path.join(folder, "port");
  const lastPort = Number(await readFile(file, "utf8").catch(() => "")) || 0;
  const server = await start(lastPort).catch((failure: NodeJS.ErrnoException) => {
    if (failure.code !== "EADDRINUSE") throw failure;
    return start(0);
  });
  await mkdir(folder, { recursive: true });
  await writeFile(file, new URL(server.origin).port);
  return server;
}
