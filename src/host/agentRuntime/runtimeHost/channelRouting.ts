import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  ACP_CANCEL_REQUEST_METHOD,
  isAcpSessionId,
  isRpcId,
  REQUEST_FAILED,
  type RpcId,
} from "../../acp/protocol.ts";
import type { VirtualAcpProcess } from "./virtualAcpProcess.ts";

export interface RuntimeInput {
  /** Counts this host's runtimes, so that late responses for an earlier one are ignored. */
  readonly generation: number;
  send(line: string): void;
}

interface ClientRequest {
  readonly channel: VirtualAcpProcess;
  readonly id: RpcId;
  readonly method: string;
  readonly requestedSessionId: string | undefined;
}

interface ServerRequest {
  readonly channel: VirtualAcpProcess;
  readonly serverId: RpcId;
}

function parse(line: string, notJson: string, noMessage: string): ValueRecord {
  let message: unknown;
  try {
    message = JSON.parse(line);
  } catch {
    throw new Error(notJson);
  }
  if (!isRecord(message) || message.jsonrpc !== "2.0") throw new Error(noMessage);
  return message;
}

function requestId(value: unknown): RpcId {
  if (!isRpcId(value)) throw new Error("WORKBENCH_RUNTIME_REQUEST_ID_INVALID");
  return value;
}

const withId = (message: ValueRecord, id: RpcId): string => JSON.stringify({ ...message, id });

const paramsOf = ({ params }: ValueRecord): ValueRecord => (isRecord(params) ? params : {});

function sessionIdIn({ sessionId }: ValueRecord): string | undefined {
  return isAcpSessionId(sessionId) ? sessionId : undefined;
}

/**
 * Which message of the runtime's one connection belongs to which conversation. Every channel numbers its
 * requests for itself, so ids are exchanged on the way; all other lines pass as they are.
 */
export class ChannelRouting {
  readonly channels = new Map<number, VirtualAcpProcess>();
  readonly #runtime: () => RuntimeInput;
  readonly #sessionChannels = new Map<string, VirtualAcpProcess>();
  /** The runtime may still speak of these, and nobody listens any more. */
  readonly #closedSessions = new Set<string>();
  readonly #clientRequests = new Map<RpcId, ClientRequest>();
  /** The runtime's requests by the ids that their channels know. */
  readonly #serverRequests = new Map<RpcId, ServerRequest>();
  readonly #localIds = new Map<RpcId, string>();
  readonly #pendingSessionOpen = new Set<VirtualAcpProcess>();
  #nextClientRequestId = 1;
  #nextServerRequestId = 1;

  /** Takes the way to the runtime, which throws when there is none. */
  constructor(runtime: () => RuntimeInput) {
    this.#runtime = runtime;
  }

  /** Passes a channel's line on to the runtime. */
  forwardChannelLine(channel: VirtualAcpProcess, line: string): void {
    if (line.trim() === "") return;
    const message = parse(
      line,
      "WORKBENCH_RUNTIME_CHANNEL_JSON_INVALID",
      "WORKBENCH_RUNTIME_CHANNEL_MESSAGE_INVALID",
    );
    const runtime = this.#runtime();
    if (!("id" in message)) runtime.send(line);
    else if (typeof message.method === "string")
      this.#forwardRequest(runtime, channel, message, message.method);
    else this.#forwardResponse(runtime, channel, message);
  }

  #forwardRequest(
    runtime: RuntimeInput,
    channel: VirtualAcpProcess,
    message: ValueRecord,
    method: string,
  ): void {
    const id = requestId(message.id);
    const requestedSessionId = sessionIdIn(paramsOf(message));
    const runtimeId = `desktop-${runtime.generation}-${this.#nextClientRequestId++}`;
    this.#clientRequests.set(runtimeId, { channel, id, method, requestedSessionId });
    if (method === "session/new") this.#pendingSessionOpen.add(channel);
    if (method === "session/load") this.#bind(requestedSessionId, channel);
    runtime.send(withId(message, runtimeId));
  }

  #forwardResponse(runtime: RuntimeInput, channel: VirtualAcpProcess, message: ValueRecord): void {
    const id = requestId(message.id);
    const request = this.#serverRequests.get(id);
    if (request?.channel !== channel) throw new Error("WORKBENCH_RUNTIME_SERVER_REQUEST_NOT_FOUND");
    this.#forget(id, request);
    runtime.send(withId(message, request.serverId));
  }

  #forget(localId: RpcId, { serverId }: ServerRequest): void {
    this.#serverRequests.delete(localId);
    if (this.#localIds.get(serverId) === localId) this.#localIds.delete(serverId);
  }

  #bind(sessionId: string | undefined, channel: VirtualAcpProcess): void {
    if (sessionId === undefined) return;
    this.#closedSessions.delete(sessionId);
    this.#sessionChannels.set(sessionId, channel);
  }

  /** Brings a line of the runtime to its channel. What it throws is the runtime's failure. */
  routeRuntimeMessage(line: string): void {
    const message = parse(
      line,
      "WORKBENCH_RUNTIME_HOST_JSON_INVALID",
      "WORKBENCH_RUNTIME_HOST_MESSAGE_INVALID",
    );
    const { method } = message;
    if ("id" in message && typeof method !== "string") return this.#deliverResponse(message);
    const params = paramsOf(message);
    const sessionId = sessionIdIn(params);
    if (sessionId !== undefined && this.#closedSessions.has(sessionId)) return this.#refuse(message);
    if (method === ACP_CANCEL_REQUEST_METHOD && isRpcId(params.requestId)) {
      return this.#deliverCancel(message, params, params.requestId);
    }
    const channel = this.#channelOf(sessionId);
    if ("id" in message) this.#deliverRequest(channel, message);
    else channel.receive(line);
  }

  #deliverResponse(message: ValueRecord): void {
    const id = requestId(message.id);
    const request = this.#clientRequests.get(id);
    if (!request) return;
    const { channel, method, requestedSessionId } = request;
    this.#clientRequests.delete(id);
    this.#pendingSessionOpen.delete(channel);
    const created =
      method === "session/new" && isRecord(message.result) ? sessionIdIn(message.result) : undefined;
    if (!this.channels.has(channel.channelId)) {
      // Nobody waited for this session; what it goes on to say is nobody's.
      if (created !== undefined) this.#closedSessions.add(created);
      return;
    }
    this.#bind(method === "session/load" ? requestedSessionId : created, channel);
    channel.receive(withId(message, request.id));
  }

  #channelOf(sessionId: string | undefined): VirtualAcpProcess {
    const bound = sessionId === undefined ? undefined : this.#sessionChannels.get(sessionId);
    if (bound) return bound;
    const [opening, ...others] = this.#pendingSessionOpen;
    if (sessionId !== undefined && opening && !others.length) {
      // A new session may send updates before the response with its id.
      this.#bind(sessionId, opening);
      return opening;
    }
    const [only] = this.channels.values();
    // What names no session must not leak into another one.
    if (!only || this.channels.size > 1) throw new Error("WORKBENCH_RUNTIME_MESSAGE_ROUTE_AMBIGUOUS");
    return only;
  }

  #deliverRequest(channel: VirtualAcpProcess, message: ValueRecord): void {
    const serverId = requestId(message.id);
    const localId = `runtime-${channel.channelId}-${this.#nextServerRequestId++}`;
    this.#serverRequests.set(localId, { channel, serverId });
    this.#localIds.set(serverId, localId);
    channel.receive(withId(message, localId));
  }

  /** A request that is no longer pending already got its response, so a late cancellation is ignored. */
  #deliverCancel(message: ValueRecord, params: ValueRecord, serverId: RpcId): void {
    const localId = this.#localIds.get(serverId);
    const request = localId === undefined ? undefined : this.#serverRequests.get(localId);
    request?.channel.receive(JSON.stringify({ ...message, params: { ...params, requestId: localId } }));
  }

  /** A turn that outlives its session must not wait for responses that never come. */
  #refuse({ id, method }: ValueRecord): void {
    if (id === undefined || typeof method !== "string") return;
    const error = { code: REQUEST_FAILED, message: "WORKBENCH_RUNTIME_CHANNEL_CLOSED" };
    const line = JSON.stringify({ jsonrpc: "2.0", id: requestId(id), error });
    try {
      this.#runtime().send(line);
    } catch {
      // A runtime that is ending waits for no response.
    }
  }

  /** Returns whether the channel was open. Its pending requests stay tracked until their responses arrive. */
  close(channel: VirtualAcpProcess): boolean {
    if (!this.channels.delete(channel.channelId)) return false;
    this.#pendingSessionOpen.delete(channel);
    for (const [sessionId, bound] of this.#sessionChannels) {
      if (bound !== channel) continue;
      this.#sessionChannels.delete(sessionId);
      this.#closedSessions.add(sessionId);
    }
    for (const [localId, request] of this.#serverRequests) {
      if (request.channel === channel) this.#forget(localId, request);
    }
    return true;
  }

  /** Forgets everything of a runtime that has ended, and gives the channels that end with it. */
  clear(): VirtualAcpProcess[] {
    const channels = [...this.channels.values()];
    this.channels.clear();
    this.#sessionChannels.clear();
    this.#closedSessions.clear();
    this.#clientRequests.clear();
    this.#serverRequests.clear();
    this.#localIds.clear();
    this.#pendingSessionOpen.clear();
    return channels;
  }
}
