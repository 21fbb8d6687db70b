import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import {
  needsStartApproval,
  type McpServerRuntimeConfig,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { CONNECTOR_START_ACTION } from "@corvane/client-sdk/executions/records.ts";
import { failureReport } from "../loop/callTool.ts";
import { toolCall, toolUpdate } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import { createTranslator } from "../texts/messages.ts";
import { RefusedTurn, type Step } from "../tools/permits.ts";
import type { Tool } from "../tools/tool.ts";
import { channelTo } from "./connect.ts";
import { McpConnection } from "./connection.ts";
import { connectorFailure, connectorTools, toolPrefixes } from "./connectorTools.ts";
import { isStartApproved, requireStartApproval } from "./startApproval.ts";

/** A slower server doesn't hold up the turn; its tools join a later step. */
const MAX_WAIT_MS = 20_000;

interface Slot {
  readonly server: McpServerRuntimeConfig;
  readonly prefix: string;
  connection?: McpConnection;
  tools: readonly Tool[];
  loading?: Promise<void> | undefined;
  /** A server that has failed is tried again in the next turn. */
  triedIn?: Turn;
}

const connectStep = (turn: Turn, { name }: McpServerRuntimeConfig): Step => ({
  id: randomUUID(),
  name: CONNECTOR_START_ACTION,
  title: createTranslator(turn.locale)("connectorConnect", { name }),
  kind: "other",
  input: undefined,
});

/** The MCP servers of one session. A server that fails costs only its own tools. */
export class McpServers {
  readonly #slots: readonly Slot[];
  #isClosed = false;

  constructor(servers: readonly McpServerRuntimeConfig[]) {
    const prefixes = toolPrefixes(servers.map(({ name }) => name));
    this.#slots = servers.map((server, index) => ({ server, prefix: prefixes[index] ?? "", tools: [] }));
  }

  /** Connects where that is due, and returns the tools that can be called now. */
  async tools(turn: Turn): Promise<Tool[]> {
    const started: Promise<void>[] = [];
    for (const slot of this.#slots) {
      if (slot.loading) continue;
      const { connection } = slot;
      if (connection && !connection.isClosed) {
        if (connection.isStale) started.push(this.#load(slot, turn, () => connection.refresh()));
      } else if (slot.triedIn !== turn) {
        slot.triedIn = turn;
        if (await this.#mayStart(slot.server, turn))
          started.push(this.#load(slot, turn, () => this.#connect(slot, turn.session.cwd)));
      }
    }
    if (started.length) await waitFor(started, turn.signal);
    return this.#slots.flatMap(({ connection, tools }) => (connection?.isClosed ? [] : tools));
  }

  /** The open connection to the last server of this name, once `tools` has connected it. */
  connection(name: string): McpConnection | undefined {
    const connection = this.#slots.findLast(({ server }) => server.name === name)?.connection;
    return connection?.isClosed ? undefined : connection;
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    await Promise.all(this.#slots.map(async ({ connection }) => connection?.close()));
  }

  async #mayStart(server: McpServerRuntimeConfig, turn: Turn): Promise<boolean> {
    if (!needsStartApproval(server) || isStartApproved(turn, server)) return true;
    const step = connectStep(turn, server);
    turn.update(toolCall(step.id, { ...step, status: "in_progress" }));
    try {
      await requireStartApproval(turn, server, step, createTranslator(turn.locale));
      turn.update(toolUpdate(step.id, { status: "completed" }));
      return true;
    } catch (failure) {
      turn.update(toolUpdate(step.id, failureReport(turn, connectorFailure(failure))));
      turn.signal.throwIfAborted();
      if (failure instanceof RefusedTurn) throw failure;
      return false;
    }
  }

  async #connect(slot: Slot, cwd: string): Promise<void> {
    const channel = await channelTo(slot.server, cwd);
    if (this.#isClosed) return;
    slot.tools = [];
    slot.connection = new McpConnection(slot.server, channel);
    await slot.connection.open();
  }

  #load(slot: Slot, turn: Turn, load: () => Promise<void>): Promise<void> {
    slot.loading = load()
      .then(() => {
        slot.tools = slot.connection ? connectorTools(slot.connection, slot.prefix) : [];
      })
      .catch(async (failure: unknown) => {
        const step = connectStep(turn, slot.server);
        turn.update(toolCall(step.id, { ...step, ...failureReport(turn, connectorFailure(failure)) }));
        await slot.connection?.close();
      })
      .finally(() => {
        slot.loading = undefined;
      });
    return slot.loading;
  }
}

async function waitFor(loads: readonly Promise<void>[], signal: AbortSignal): Promise<void> {
  const done = new AbortController();
  const limit = delay(MAX_WAIT_MS, undefined, { signal: AbortSignal.any([signal, done.signal]) });
  await Promise.race([Promise.all(loads), limit.catch(() => undefined)]);
  done.abort();
  signal.throwIfAborted();
}
