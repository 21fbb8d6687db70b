import type { McpServers } from "./servers.ts";

/** So many conversations keep their servers while they are closed; those used last count. */
const MAX_KEPT = 8;

/**
 * The connectors of closed sessions. The client closes a session to open it again with fresh credentials, and
 * with its server a conversation would lose an open page or a session.
 */
export class KeptServers {
  readonly #kept = new Map<string, McpServers>();

  keep(key: string, servers: McpServers): void {
    void this.take(key)?.close();
    this.#kept.set(key, servers);
    const [oldest] = this.#kept.keys();
    if (oldest !== undefined && this.#kept.size > MAX_KEPT) void this.take(oldest)?.close();
  }

  take(key: string): McpServers | undefined {
    const servers = this.#kept.get(key);
    this.#kept.delete(key);
    return servers;
  }

  /** Ends those of one session and its sub-agents, or all. */
  async end(sessionId = ""): Promise<void> {
    const keys = [...this.#kept.keys()].filter((key) => key.startsWith(sessionId));
    await Promise.all(keys.map(async (key) => this.take(key)?.close()));
  }
}
