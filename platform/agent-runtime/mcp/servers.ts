import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import {
  needsStartApproval,
  type McpServerRuntimeConfig,
} from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { CONNECTOR_START_ACTION } from "@corvane/client-sdk/executions/records.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { toolFailureMessages } from "@corvane/localization/messages/toolFailure.ts";
import { McpFailure, problemOf } from "@corvane/mcp/channel.ts";
import { failureReport } from "../tools/failureReport.ts";
import { toolCall, toolUpdate } from "../protocol/updates.ts";
import type { Session } from "../sessions/session.ts";
import type { Turn } from "../sessions/turn.ts";
import { createTranslator } from "../texts/messages.ts";
import { RefusedTurn, type Step } from "../tools/permits.ts";
import type { Tool, ToolFailure } from "../tools/tool.ts";
import { channelTo, rootsFor } from "./connect.ts";
import { McpConnection } from "./connection.ts";
import { connectorFailure, connectorTools, toolPrefixes } from "./connectorTools.ts";
import { authorizeStart, isStartApproved } from "./startApproval.ts";

/** A slower server doesn't hold up the turn; its tools join a later step. */
const MAX_WAIT_MS = 20_000;
/** How often a server that breaks off is started again in one turn. */
const MAX_STARTS_PER_TURN = 3;

/** Servers that kept a turn waiting in vain. No turn waits for them again until they have answered. */
const silent = new Set<string>();

interface Slot {
  server: McpServerRuntimeConfig;
  prefix: string;
  readonly identity: string;
  isClosed: boolean;
  connection?: McpConnection;
  tools: readonly Tool[];
  loading?: Promise<void> | undefined;
  /** The latest turn that wanted its tools. */
  turn?: Turn;
  /** In that turn. */
  starts: number;
  /** Why that turn's transcript names the connector as missing. */
  missing?: ToolFailure["code"] | undefined;
}

/** The program or address with its credentials. The switches for its tools may change meanwhile. */
function identityOf({ _meta, ...target }: McpServerRuntimeConfig): string {
  const {
    "corvane/allowedTools": _allowed,
    "corvane/disabledTools": _disabled,
    "corvane/autoApprove": _approved,
    ...rest
  } = _meta ?? {};
  return JSON.stringify([target, rest]);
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
  readonly #slots: Slot[];

  /** Goes on with those of the conversation's earlier servers that are still the same, and ends the others. */
  constructor(servers: readonly McpServerRuntimeConfig[], earlier?: McpServers) {
    const prefixes = toolPrefixes(servers);
    this.#slots = servers.map((server, index) => {
      const [prefix = "", identity] = [prefixes[index], identityOf(server)];
      const kept = earlier?.take(identity);
      if (!kept) return { server, prefix, identity, isClosed: false, tools: [], starts: 0 };
      Object.assign(kept, { server, prefix });
      showTools(kept);
      return kept;
    });
    void earlier?.close();
  }

  take(identity: string): Slot | undefined {
    const index = this.#slots.findIndex((slot) => slot.identity === identity);
    return index < 0 ? undefined : this.#slots.splice(index, 1)[0];
  }

  /** Connects where that is due, and returns the tools that can be called now. */
  async tools(turn: Turn): Promise<Tool[]> {
    const awaited: Slot[] = [];
    for (const slot of this.#slots) {
      const isNewTurn = slot.turn !== turn;
      if (isNewTurn) Object.assign(slot, { turn, starts: 0, missing: undefined });
      const { connection } = slot;
      if (!slot.loading) {
        if (connection && !connection.isClosed) {
          if (!connection.isStale) continue;
          this.#load(slot, () => connection.refresh());
        } else {
          // One that has never answered is tried once a turn.
          if (slot.starts >= (connection?.hasOpened ? MAX_STARTS_PER_TURN : 1)) continue;
          slot.starts += 1;
          if (!(await this.#mayStart(slot, turn))) continue;
          this.#load(slot, () => this.#connect(slot, turn.session));
        }
      } else if (!isNewTurn) continue;
      if (silent.has(slot.identity)) reportMissing(slot, new McpFailure("TIMEOUT"));
      else awaited.push(slot);
    }
    await waitFor(awaited, turn.signal);
    for (const slot of awaited) {
      if (!slot.loading) continue;
      silent.add(slot.identity);
      reportMissing(slot, new McpFailure("TIMEOUT"));
    }
    return this.#slots.flatMap(({ connection, tools }) => (connection?.isClosed ? [] : tools));
  }

  /** The connectors whose tools the latest turn lacks, each with the reason, for its model. */
  missing(): string[] {
    return this.#slots.flatMap(({ server, missing, connection, loading }) =>
      missing === undefined || (connection && !connection.isClosed && !loading)
        ? []
        : `${server.name}: ${formatMessage(toolFailureMessages[`toolFailure.${missing}`], "en-US")}`,
    );
  }

  /** The open connection to the last server of this name, once `tools` has connected it. */
  connection(name: string): McpConnection | undefined {
    const connection = this.#slots.findLast(({ server }) => server.name === name)?.connection;
    return connection?.isClosed ? undefined : connection;
  }

  async close(): Promise<void> {
    await Promise.all(
      this.#slots.map(async (slot) => {
        slot.isClosed = true;
        await slot.connection?.close();
      }),
    );
  }

  async #mayStart(slot: Slot, turn: Turn): Promise<boolean> {
    const { server } = slot;
    const asks = needsStartApproval(server) && !isStartApproved(turn, server);
    const step = connectStep(turn, server);
    if (asks) turn.update(toolCall(step.id, { ...step, status: "in_progress" }));
    try {
      await authorizeStart(turn, server, step, createTranslator(turn.locale), asks);
      if (asks) turn.update(toolUpdate(step.id, { status: "completed" }));
      return true;
    } catch (failure) {
      const reason = connectorFailure(failure);
      slot.missing = reason.code;
      const report = failureReport(turn, reason);
      turn.update(asks ? toolUpdate(step.id, report) : toolCall(step.id, { ...step, ...report }));
      turn.signal.throwIfAborted();
      if (failure instanceof RefusedTurn) throw failure;
      return false;
    }
  }

  async #connect(slot: Slot, session: Session): Promise<void> {
    const { server } = slot;
    const [channel, roots] = await Promise.all([channelTo(server, session), rootsFor(server, session.cwd)]);
    if (slot.isClosed) return;
    slot.tools = [];
    slot.connection = new McpConnection(server, channel, roots);
    await slot.connection.open();
  }

  #load(slot: Slot, load: () => Promise<void>): void {
    slot.loading = load()
      .then(() => {
        silent.delete(slot.identity);
        showTools(slot);
      })
      .catch(async (failure: unknown) => {
        if (problemOf(failure) === "TIMEOUT") silent.add(slot.identity);
        reportMissing(slot, failure);
        await slot.connection?.close();
      })
      .finally(() => {
        slot.loading = undefined;
      });
  }
}

function showTools(slot: Slot): void {
  const { connection, server, prefix } = slot;
  if (!connection) return;
  connection.server = server;
  slot.tools = connectorTools(connection, prefix);
}

/** Names the connector in the transcript as missing, with the reason, once a turn. */
function reportMissing(slot: Slot, failure: unknown): void {
  const { turn, server, missing, isClosed } = slot;
  if (!turn || missing || isClosed) return;
  const reason = connectorFailure(failure);
  slot.missing = reason.code;
  const step = connectStep(turn, server);
  turn.update(toolCall(step.id, { ...step, ...failureReport(turn, reason) }));
}

async function waitFor(slots: readonly Slot[], signal: AbortSignal): Promise<void> {
  if (!slots.length) return;
  const done = new AbortController();
  const limit = delay(MAX_WAIT_MS, undefined, { signal: AbortSignal.any([signal, done.signal]) });
  await Promise.race([Promise.all(slots.map(async ({ loading }) => loading)), limit.catch(() => undefined)]);
  done.abort();
  signal.throwIfAborted();
}
