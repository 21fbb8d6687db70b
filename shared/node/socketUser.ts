import { readFile } from "node:fs/promises";
import type { Socket } from "node:net";

/**
 * Linux lists every connection with the id of its user. The address is the local loopback, also when IPv6 carries it.
 * An end that its program has closed has no inode, and stands there as the administrator's.
 */
const rowOf = (localPort: number, remotePort: number) => {
  const end = (port: number) => `[\\dA-F]*0100007F:${port.toString(16).toUpperCase().padStart(4, "0")}`;
  return new RegExp(`: ${end(localPort)} ${end(remotePort)} (?:\\S+ +){4}(\\d+) +\\d+ +[1-9]`);
};

export function userOfConnection(table: string, localPort: number, remotePort: number): number | undefined {
  const id = rowOf(localPort, remotePort).exec(table)?.[1];
  return id === undefined ? undefined : Number(id);
}

/**
 * Whether the program at the other end of a loopback connection runs as this one's user, or as the administrator, who
 * may do anything. Other systems than Linux don't tell, so there everybody does.
 */
export async function isFromOwnUser({ remotePort = 0, localPort = 0 }: Socket): Promise<boolean> {
  if (process.platform !== "linux") return true;
  const tables = await Promise.all(
    ["tcp", "tcp6"].map((name) => readFile(`/proc/net/${name}`, "utf8").catch(() => "")),
  );
  const user = userOfConnection(tables.join(""), remotePort, localPort);
  return user === 0 || (user !== undefined && user === process.getuid?.());
}
