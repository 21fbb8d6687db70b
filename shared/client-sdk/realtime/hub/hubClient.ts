/*
 * Keeps one realtime connection alive and hands its events to the hub's callbacks and to the
 * subscribers of single scopes. A single loop runs one connection at a time, over a WebSocket or
 * the fallback stream, and turns whatever ends it into a failure, a state and a pause before the
 * next attempt. Both transports feed their frames to the same receiver, which restarts the
 * watchdog, checks and orders the events and moves the cursor on. The cursor, the scope registry
 * and the failure counters outlive a connection, while sequence numbers start again with each one.
 */
import { wait } from "../../async/retry.ts";
import type { RealtimeTicket } from "../../controlPlane/operations/realtime.ts";
import { tryParse } from "../../validation/parse.ts";
import { parseJson } from "../../validation/values.ts";
import {
  DEFAULT_HEARTBEAT_MS,
  parseRealtimeCursorRejectionCode,
  REALTIME_PROTOCOL_VERSION,
  serverFrameSchema,
  type OpenRequest,
  type ServerFrame,
} from "../protocol.ts";
import { realtimeFailureDiagnostic, RealtimeFailureError } from "../realtimeFailure.ts";
import type {
  EventEnvelopeV1,
  RealtimeConnectionState,
  RealtimeFailureDiagnostic,
  RealtimeStage,
} from "../realtimeMessage.ts";
import type { RealtimeScope } from "../scopes.ts";
import { diagnoseEvent, lostEventsMarker, type RealtimeIdentity } from "./eventChecks.ts";
import { cursorScope, ResumeCursor, type RealtimeCursorStore } from "./resumeCursor.ts";
import { ScopeRegistry, type RealtimeScopeSubscription } from "./scopeRegistry.ts";
import {
  runWebSocket,
  type RealtimeFallback,
  type RealtimeWebSocket,
  type RealtimeWebSocketFactory,
} from "./transports.ts";

/**
 * Covers the whole way from asking for the ticket to the first frame, because only a received
 * frame restarts the watchdog. A socket probe gets the same time.
 */
const CONNECT_TIMEOUT_MS = 10_000;
/**
 * A heartbeat of 5000 ms thus allows 12,500 ms of silence.
 */
const MISSED_HEARTBEATS = 2.5;
const SOCKET_FAILURES_BEFORE_FALLBACK = 2;
/**
 * The first four failures in a row show as reconnecting, from the fifth on as degraded.
 */
const ATTEMPTS_BEFORE_DEGRADED = 5;
const SOCKET_PROBE_INTERVAL_MS = 60_000;

/** Ends a connection in order to open the next one at once. */
const RECONNECT = new Error("REALTIME_RECONNECT");

/**
 * Doubles from 250 ms up to a ceiling of 15 s, then takes a random 50 to 100 percent of it, so
 * that many clients don't return together. Attempt 1 waits 125 to 250 ms, attempt 6 waits 4 to 8
 * s, and from attempt 7 on it is 7.5 to 15 s.
 */
const backoffMs = (attempt: number) => Math.min(250 * 2 ** (attempt - 1), 15_000) * (0.5 + Math.random() / 2);

export interface RealtimeTicketContext {
  readonly tenantId: string;
  readonly userId: string;
  readonly protocolVersion: string;
}

export interface RealtimeHubOptions extends RealtimeIdentity {
  readonly url: string;
  readonly allowInsecureWebSocket?: boolean;
  readonly cursorStore: RealtimeCursorStore;
  readonly issueTicket: (context: RealtimeTicketContext, signal: AbortSignal) => Promise<RealtimeTicket>;
  readonly webSocketFactory?: RealtimeWebSocketFactory | undefined;
  /**
   * Without it the hub keeps trying WebSockets, however often they fail.
   */
  readonly fallback?: RealtimeFallback;
  readonly onEvent: (event: EventEnvelopeV1) => void;
  readonly onState: (state: RealtimeConnectionState) => void;
  /**
   * The numbers from `expected` up to but not including `actual` are lost: 5 and 7 mean that 5 and
   * 6 are missing.
   */
  readonly onGap: (event: EventEnvelopeV1, expected: number, actual: number) => void;
  readonly onEventDropped?: (diagnostic: RealtimeFailureDiagnostic) => void;
  readonly onListenerError?: (failure: unknown) => void;
  readonly retryDelayMs?: (attempt: number) => number;
  readonly socketProbeIntervalMs?: number;
}

interface Connection {
  readonly transport: "websocket" | "sse";
  readonly controller: AbortController;
  readonly signal: AbortSignal;
  /**
   * How far the connection has come. A failure is filed under this stage, which decides whether it
   * counts against the socket.
   */
  stage: RealtimeStage;
  /**
   * The number the next event should carry, counted from 1 on each connection.
   */
  nextSequence: number;
  heartbeatMs: number;
  watchdog?: ReturnType<typeof setTimeout>;
  /** Set once the scopes have been sent; adds a later one. */
  addScope?: (scope: RealtimeScope) => void;
}

/**
 * One workspace's events, each once and in order, or else a gap. It resumes from its cursor after every
 * failure, and streams over HTTP for as long as WebSockets don't get through.
 */
export class RealtimeWebSocketHubClient {
  readonly #options: RealtimeHubOptions;
  readonly #cursor: ResumeCursor;
  readonly #scopes = new ScopeRegistry((call) => this.#notify(call));
  readonly #stopped = new AbortController();
  #state: RealtimeConnectionState = { kind: "idle", transport: "none", attempt: 0 };
  #started = false;
  #connection: Connection | undefined;
  /** Ends the pause before the next attempt. */
  #endPause: (() => void) | undefined;
  #attempt = 0;
  #socketFailures = 0;
  /**
   * Set when the server refuses the cursor, and held until the next connection is ready, when the
   * loss is reported.
   */
  #eventsLost = false;
  /**
   * Empty while all is well. Through a row of failures the first diagnostic is kept beside the
   * latest, so the original cause stays visible.
   */
  #failures: Pick<RealtimeConnectionState, "reason" | "diagnostic" | "initialDiagnostic"> = {};

  constructor(options: RealtimeHubOptions) {
    const { url, allowInsecureWebSocket, cursorStore, tenantId, workspaceId, userId } = options;
    if (!url.startsWith("wss://") && !allowInsecureWebSocket) throw new Error("REALTIME_URL_INSECURE");
    this.#options = options;
    this.#cursor = new ResumeCursor(cursorStore, cursorScope({ tenantId, workspaceId, actorId: userId }));
  }

  get state(): RealtimeConnectionState {
    return this.#state;
  }

  subscribe(
    scope: RealtimeScope,
    onEvent: (event: EventEnvelopeV1) => void,
    onAcknowledged: () => void,
    onRejected: (failure: unknown) => void,
  ): RealtimeScopeSubscription {
    // Registers before sending. If no connection has opened yet, addScope is missing and the scope
    // travels in the next open request instead.
    const subscription = this.#scopes.add(scope, { onEvent, onAcknowledged, onRejected });
    this.#connection?.addScope?.(scope);
    return subscription;
  }

  /** Does nothing on a client that has been started before. */
  start(): void {
    if (this.#started) return;
    this.#started = true;
    void this.#run();
  }

  /** After the computer has slept: the connection may be dead without anybody saying so. */
  reconnect(): void {
    // There is either a connection or a pause, so at most one of these two lines takes effect.
    this.#connection?.controller.abort(RECONNECT);
    this.#endPause?.();
  }

  /** For good. No listener is called afterwards. */
  async stop(): Promise<void> {
    // Aborting comes first, as it silences #notify and ends the loop. Clearing then rejects the
    // `ready` promises still pending, and flushing writes a cursor that was waiting for its timer.
    this.#stopped.abort();
    this.#scopes.clear();
    await this.#cursor.flush();
  }

  async #run(): Promise<void> {
    const { signal } = this.#stopped;
    const { fallback, retryDelayMs = backoffMs } = this.#options;
    // The first open request must already carry the stored cursor, so nothing connects before
    // this.
    await this.#cursor.load();
    while (!signal.aborted) {
      const stream = this.#socketFailures >= SOCKET_FAILURES_BEFORE_FALLBACK ? fallback : undefined;
      const controller = new AbortController();
      const connection: Connection = {
        transport: stream ? "sse" : "websocket",
        controller,
        signal: controller.signal,
        stage: stream ? "sse_connect" : "ticket",
        nextSequence: 1,
        heartbeatMs: DEFAULT_HEARTBEAT_MS,
      };
      // Each connection has its own controller, so it can end without stopping the hub. The
      // listener is removed afterwards, or one would pile up per attempt.
      const abort = () => controller.abort();
      signal.addEventListener("abort", abort);
      this.#connection = connection;
      this.#watch(connection, CONNECT_TIMEOUT_MS);
      const running = stream ? this.#runStream(connection, stream) : this.#runSocket(connection);
      // Neither transport ends without throwing. The abort reason goes before the error thrown, as
      // it names the real cause, such as a timeout or RECONNECT.
      const failure: unknown = await running.catch((error: unknown) => connection.signal.reason ?? error);
      signal.removeEventListener("abort", abort);
      clearTimeout(connection.watchdog);
      // Ends what still hangs on the signal, above all the socket probe beside a stream that has
      // failed.
      controller.abort();
      this.#connection = undefined;
      // A wanted reconnect is no failure: it neither raises the counters nor waits. After a stop,
      // `continue` leads to the loop's condition, which ends it.
      if (signal.aborted || failure === RECONNECT) continue;
      this.#recordFailure(connection, failure);
      const pause = new AbortController();
      this.#endPause = () => pause.abort();
      // Stopping and reconnect() both cut the pause short. The rejection is swallowed so that it
      // can't break the loop.
      await wait(retryDelayMs(this.#attempt), AbortSignal.any([signal, pause.signal])).catch(() => undefined);
      this.#endPause = undefined;
    }
  }

  #recordFailure({ stage, transport }: Connection, failure: unknown): void {
    const diagnostic = realtimeFailureDiagnostic(failure, "REALTIME_CONNECTION_FAILED", stage, transport);
    // The refused cursor must go, or each further attempt would be refused as well. The next
    // request starts without one, and what happened in between counts as lost.
    if (parseRealtimeCursorRejectionCode(diagnostic.code)) {
      this.#cursor.set(undefined);
      this.#eventsLost = true;
    } else if (stage === "socket_connect" || stage === "authentication") {
      // The ticket came over HTTP, so the server is there and it is the socket that doesn't get through.
      this.#socketFailures += 1;
    }
    this.#attempt += 1;
    const initialDiagnostic = this.#failures.initialDiagnostic ?? diagnostic;
    this.#failures = { reason: diagnostic.code, diagnostic, initialDiagnostic };
    const kind = this.#attempt < ATTEMPTS_BEFORE_DEGRADED ? "reconnecting" : "degraded";
    this.#setState({ kind, transport, ...this.#failures });
  }

  async #runSocket(connection: Connection): Promise<never> {
    const { issueTicket, tenantId, userId } = this.#options;
    const protocolVersion = REALTIME_PROTOCOL_VERSION;
    // Retries keep their state, so that pages don't flicker.
    const enter = (stage: RealtimeStage, kind: RealtimeConnectionState["kind"]) => {
      connection.stage = stage;
      if (!this.#failures.diagnostic) this.#setState({ kind, transport: "websocket" });
    };
    enter("ticket", "ticketing");
    // Each attempt asks for a ticket of its own. A failure here keeps the stage "ticket" and so
    // doesn't push the hub towards the fallback.
    const { ticket } = await issueTicket({ tenantId, userId, protocolVersion }, connection.signal);
    // issueTicket may ignore the signal, and then a socket would be opened for a connection that
    // has already ended.
    connection.signal.throwIfAborted();
    enter("socket_connect", "connecting");
    const socket = this.#createSocket();
    // The cursor and scopes are read only now, so a scope added while connecting is included.
    // addScope is set in the same step, so a later scope is sent separately and none falls in
    // between.
    const onOpen = () => {
      const identity = { tenantId, targetUserId: userId, protocolVersion };
      const request: OpenRequest = { ticket, ...identity, ...this.#resumeRequest() };
      socket.send(JSON.stringify(request));
      connection.addScope = (scope) => {
        // State 1 means open. On a closing socket the scope isn't sent, but it stays registered
        // and goes out with the next open request.
        if (socket.readyState === 1) socket.send(JSON.stringify({ type: "subscribe", scope }));
      };
      enter("authentication", "authenticating");
    };
    const onFrame = (frame: string) => this.#receive(connection, frame);
    return runWebSocket(socket, { onOpen, onFrame }, connection.signal);
  }

  async #runStream(connection: Connection, stream: RealtimeFallback): Promise<never> {
    const { controller, signal } = connection;
    // A stream names its scopes only when it opens.
    connection.addScope = () => controller.abort(RECONNECT);
    void this.#probeSocket(connection).catch(() => undefined);
    for await (const frame of stream({ ...this.#resumeRequest(), signal })) {
      signal.throwIfAborted();
      this.#receive(connection, frame);
    }
    // Even an orderly end of the stream is a failure, so the loop pauses before it opens another.
    throw new Error("REALTIME_STREAM_ENDED");
  }

  /** Leaves the stream as soon as a WebSocket opens again. */
  async #probeSocket({ controller, signal }: Connection): Promise<never> {
    const onOpen = () => {
      // One below the limit, so the loop picks the WebSocket next. If that fails while connecting
      // or authenticating, the count is back at 2 and the stream returns after a single try.
      this.#socketFailures = SOCKET_FAILURES_BEFORE_FALLBACK - 1;
      controller.abort(RECONNECT);
    };
    for (;;) {
      await wait(this.#options.socketProbeIntervalMs ?? SOCKET_PROBE_INTERVAL_MS, signal);
      const deadline = AbortSignal.any([signal, AbortSignal.timeout(CONNECT_TIMEOUT_MS)]);
      // The async wrapper turns an exception thrown while creating the socket into a rejection,
      // which the next line swallows like any failed probe.
      const probe = async () => runWebSocket(this.#createSocket(), { onOpen, onFrame() {} }, deadline);
      await probe().catch(() => undefined);
    }
  }

  #createSocket(): RealtimeWebSocket {
    const { url, webSocketFactory } = this.#options;
    return webSocketFactory?.(url) ?? (new WebSocket(url) as RealtimeWebSocket);
  }

  #resumeRequest() {
    const workspace: RealtimeScope = { type: "workspace", id: this.#options.workspaceId };
    // The workspace itself is always followed, even without subscribers.
    return { cursor: this.#cursor.value, scopes: [workspace, ...this.#scopes.scopes] };
  }

  #watch(connection: Connection, timeoutMs: number): void {
    clearTimeout(connection.watchdog);
    // On a live connection silence is a missed heartbeat. Before that, the timeout is filed under
    // the stage reached, so one while the socket connects counts towards the fallback.
    connection.watchdog = setTimeout(() => {
      const { controller, transport } = connection;
      const stage = connection.stage === "stream_read" ? "heartbeat" : connection.stage;
      controller.abort(new RealtimeFailureError({ code: "REALTIME_TIMEOUT", stage, transport }));
    }, timeoutMs);
  }

  #receive(connection: Connection, text: string): void {
    const { controller, transport } = connection;
    const frame = tryParse(serverFrameSchema, parseJson(text));
    if (!frame) {
      const diagnostic = { code: "REALTIME_FRAME_INVALID", stage: "frame_decode", transport } as const;
      return controller.abort(new RealtimeFailureError(diagnostic));
    }
    // Must precede #watch, so that the ready frame already sets the server's own rhythm. Any valid
    // frame then counts as a sign of life.
    if (frame.type === "ready") connection.heartbeatMs = frame.heartbeatMs ?? DEFAULT_HEARTBEAT_MS;
    this.#watch(connection, MISSED_HEARTBEATS * connection.heartbeatMs);
    if (frame.type === "events") this.#receiveEvents(connection, frame.events, frame.cursor);
    else if (frame.type === "ready") this.#becomeLive(connection, frame);
    else if (frame.type === "subscribed") this.#scopes.acknowledge(frame.scope);
    else if (frame.type === "rejected") this.#scopes.reject(frame.scope, new Error(frame.code));
    else controller.abort(new Error(frame.code));
  }

  /**
   * Only a WebSocket clears the failures. On a stream they stay, so the state still tells why the
   * fallback is in use, and a broken stream is followed by another stream.
   */
  #becomeLive(connection: Connection, { connectionId, cursor }: ServerFrame & { type: "ready" }): void {
    const { transport } = connection;
    connection.stage = "stream_read";
    this.#attempt = 0;
    this.#cursor.set(cursor);
    if (transport === "websocket") {
      this.#socketFailures = 0;
      this.#failures = {};
    }
    this.#setState({
      kind: transport === "sse" ? "fallback" : "online",
      transport,
      connectionId,
      ...this.#failures,
    });
    // Waits for the ready frame because the marker needs its cursor. The numbers 0 and 1 lie
    // before any event of this connection.
    if (this.#eventsLost) this.#reportGap(lostEventsMarker(this.#options, cursor), 0, 1);
    this.#eventsLost = false;
  }

  #receiveEvents(connection: Connection, values: readonly unknown[], cursor: string): void {
    const { onEvent, onEventDropped, workspaceId } = this.#options;
    const { transport } = connection;
    for (const value of values) {
      const expected = connection.nextSequence;
      const violation = diagnoseEvent(value, this.#options);
      if (violation) {
        const code = "REALTIME_EVENT_INVALID";
        this.#notify(() => onEventDropped?.({ code, stage: "event_validation", transport, ...violation }));
        // A dropped event uses up one number, whatever number it claims, so the next good one
        // isn't taken for a second gap.
        connection.nextSequence += 1;
        this.#reportGap(lostEventsMarker(this.#options, cursor), expected, expected + 1);
        continue;
      }
      const event = value as EventEnvelopeV1;
      // An event without a number is taken to be the next one.
      const { sequence = expected } = event;
      // Already delivered on this connection, so it is skipped without a report.
      if (sequence < expected) continue;
      // The gap is reported before the event that revealed it, which is still delivered.
      if (sequence > expected) this.#reportGap(event, expected, sequence);
      connection.nextSequence = sequence + 1;
      this.#notify(() => onEvent(event));
      this.#scopes.deliver(workspaceId, event);
    }
    // The cursor moves only after the whole batch. If a listener has stopped the hub midway, the
    // remaining events reached nobody, so the old cursor stays.
    if (!this.#stopped.signal.aborted) this.#cursor.set(cursor);
  }

  #reportGap(event: EventEnvelopeV1, expected: number, actual: number): void {
    this.#notify(() => this.#options.onGap(event, expected, actual));
    this.#scopes.repeatAcknowledgements();
  }

  #setState(state: Omit<RealtimeConnectionState, "attempt" | "cursor">): void {
    const cursor = this.#cursor.value;
    const next = { ...state, attempt: this.#attempt, ...(cursor !== undefined && { cursor }) };
    // Stored before the callback runs, so a listener that reads `state` sees the new one.
    this.#state = next;
    this.#notify(() => this.#options.onState(next));
  }

  #notify(call: () => void): void {
    if (this.#stopped.signal.aborted) return;
    // A listener that throws must not end the connection or keep the event from the others.
    try {
      call();
    } catch (failure) {
      this.#options.onListenerError?.(failure);
    }
  }
}
