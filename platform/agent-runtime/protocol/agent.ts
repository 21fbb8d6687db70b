/*
 * Answers the requests and notifications of one connection by opening, finding and closing
 * sessions. Both session/new and session/load end in #open, which checks the parameters, opens the
 * log and enters the session in the map where the other methods look it up. Connector servers,
 * running commands and lasting refusals are held here rather than in a session, so the next
 * session with the same id can take them over. The capabilities from the latest initialize go to
 * the session opened after it, so that order matters.
 */
import { randomUUID } from "node:crypto";
import { stat } from "node:fs/promises";
import path from "node:path";
import { WORK_IN_TIME_ZONE_METHOD } from "@corvane/client-sdk/agentRuntime/timeZone.ts";
import { isOneOf, isRecord, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { followTimeZone, workInTimeZone } from "@corvane/node/timeZone.ts";
import { PROXY_VARIABLES } from "@corvane/web/proxyRules.ts";
import { listCommands } from "../loop/commands.ts";
import { readMcpServers } from "../mcp/configs.ts";
import { KeptServers } from "../mcp/keptServers.ts";
import { Conversation } from "../sessions/conversation.ts";
import { evidenceIn } from "../sessions/evidence.ts";
import { SessionLog } from "../sessions/log.ts";
import { gatherFolders } from "../sessions/attachedFolders.ts";
import { APPROVAL_POLICIES, extensionOf, readPrompt } from "../sessions/prompt.ts";
import { Session, type Consent } from "../sessions/session.ts";
import { readSettings } from "../sessions/settings.ts";
import { RunningCommands } from "../tools/commands/runningCommand.ts";
import type { RunTurn } from "../sessions/turn.ts";
import { initializeResult } from "./capabilities.ts";
import { commandsUpdate } from "./updates.ts";
import { METHOD_UNKNOWN, PARAMS_INVALID, RequestFailure, type Connection, type Peer } from "./connection.ts";

/** Sent by the client, with or without a session. */
const END_CONNECTORS_METHOD = "corvane/connectors/end";
const MEMORY_FORGOTTEN_METHOD = "corvane/memory/forgotten";
const PROXY_CHANGED_METHOD = "corvane/proxy/changed";
const TIME_ZONE_CHANGED_METHOD = "corvane/time-zone/changed";
/**
 * The client sends this id back in session/set_config_option, where #configure compares it.
 */
const APPROVAL_OPTION = "_corvane_approval";
/**
 * Checked before an id from the client is used to resume a log. It leaves out dots and slashes, so
 * "a/b" is refused, while a UUID with its 36 characters fits.
 */
const SESSION_ID = /^[A-Za-z0-9_-]{1,128}$/;

function configOptions({ approval }: Session): object {
  return {
    configOptions: [
      {
        id: APPROVAL_OPTION,
        name: "Approval",
        type: "select",
        currentValue: approval,
        options: APPROVAL_POLICIES.map((value) => ({ value, name: value })),
      },
    ],
  };
}

/** Everything in a prompt's response except its stop reason is sent as the product's extension. */
function responseOf({ stopReason, ...rest }: { stopReason: string }): object {
  // The stop reason stays at the top level, and _meta is left out altogether when there is nothing
  // to put in it.
  const extension = present(rest);
  return Object.keys(extension).length ? { stopReason, _meta: { corvane: extension } } : { stopReason };
}

async function readFolder({ cwd }: ValueRecord): Promise<string> {
  if (typeof cwd === "string" && path.isAbsolute(cwd)) {
    // A stat that fails, as for a missing folder, ends in the same error as a relative path or a
    // plain file.
    const found = await stat(cwd).catch(() => undefined);
    if (found?.isDirectory()) return cwd;
  }
  throw new RequestFailure(PARAMS_INVALID, "AGENTIC_FOLDER_UNAVAILABLE");
}

/** Whatever connects or starts from now on goes by it. */
function setProxy(variables: ValueRecord): void {
  // Goes through the known names, not the ones sent: other variables are ignored, and a known one
  // that is absent is unset. A change therefore has to carry the full set.
  for (const name of PROXY_VARIABLES) {
    const value = variables[name];
    // An unset variable has to be deleted, because assigning undefined to process.env stores the
    // text "undefined".
    if (typeof value === "string") process.env[name] = value;
    else delete process.env[name];
  }
}

/** Serves the methods of the protocol for all sessions of one connection. */
export class Agent implements Peer {
  /**
   * Called only when a session opens, so the agent can be created before its connection exists.
   */
  readonly #connection: () => Connection;
  readonly #runTurn: RunTurn;
  /**
   * Holds a session from the end of #open until #end begins.
   */
  readonly #sessions = new Map<string, Session>();
  readonly #keptServers = new KeptServers();
  readonly #commands = new RunningCommands();
  /** Of closed sessions in which the user has refused something for good. */
  readonly #consents = new Map<string, Consent>();
  /** Every channel of a shared connection initializes, one at a time, right before it opens its session. */
  #clientCapabilities: ValueRecord = {};

  constructor(connection: () => Connection, runTurn: RunTurn) {
    this.#connection = connection;
    this.#runTurn = runTurn;
  }

  request(method: string, params: ValueRecord): Promise<unknown> {
    switch (method) {
      case "initialize":
        // Replaces the earlier capabilities as a whole; a client that sends none gets an empty
        // record.
        this.#clientCapabilities = isRecord(params.clientCapabilities)
          ? extensionOf(params.clientCapabilities)
          : {};
        return Promise.resolve(initializeResult);
      case "session/new":
        // The capabilities are passed before anything is awaited, so a later initialize from
        // another channel can't change them for this session.
        return this.#open(params, randomUUID(), this.#clientCapabilities, (home, cwd, id) =>
          SessionLog.create(home, cwd, id),
        );
      case "session/load":
        return this.#load(params);
      case "session/prompt":
        return this.#prompt(params);
      case "corvane/session/steer":
        return this.#steer(params);
      case "session/set_config_option":
        return this.#configure(params);
      case "session/close":
        return this.#close(params);
      case "corvane/session/evidence":
        return Promise.resolve({ evidence: evidenceIn(this.#find(params).conversation) });
      case "corvane/commands/kept":
        return this.#keptCommands(params);
      case "corvane/commands/list":
        return Promise.resolve({ commands: listCommands() });
      default:
        return Promise.reject(new RequestFailure(METHOD_UNKNOWN, `Unknown method: ${method}`));
    }
  }

  /**
   * A notification has no reply, so an unknown method or a cancel for an unknown session simply
   * has no effect.
   */
  notify(method: string, { sessionId, factIds, variables, timeZone }: ValueRecord): void {
    if (method === "session/cancel") this.#sessions.get(String(sessionId))?.cancel();
    if (method === END_CONNECTORS_METHOD) this.#endConnectors(sessionId);
    if (method === MEMORY_FORGOTTEN_METHOD)
      for (const session of this.#sessions.values()) session.record("memory.forgotten", { factIds });
    if (method === PROXY_CHANGED_METHOD && isRecord(variables)) setProxy(variables);
    if (method === TIME_ZONE_CHANGED_METHOD) followTimeZone(String(timeZone));
    if (method === WORK_IN_TIME_ZONE_METHOD) workInTimeZone(String(timeZone));
  }

  /** The commands that go on for a conversation, open or not, after one of them was stopped if that is wanted. */
  async #keptCommands({ sessionId, stop }: ValueRecord): Promise<unknown> {
    // A function rather than a list, because it is evaluated again after a command was stopped.
    const kept = () =>
      this.#commands.of(String(sessionId)).filter(({ isKept, hasEnded }) => isKept && !hasEnded);
    // When stop matches none of the kept commands, the call only lists them.
    const stopped = kept().find(({ resourceId }) => resourceId === stop);
    if (stopped) await this.#commands.end(stopped);
    return { ids: kept().map(({ resourceId }) => resourceId) };
  }

  /** The workspace was left, or the conversation deleted: what its connectors hold is no longer needed. */
  #endConnectors(sessionId: unknown): void {
    // Without an id, the notification concerns all conversations.
    const id = typeof sessionId === "string" ? sessionId : undefined;
    void this.#keptServers.end(id);
    // Commands of open sessions go on. With A open and B closed, no id ends B's commands only, and
    // the id of A ends none.
    void this.#commands.endOf((owner) => (id ?? owner) === owner && !this.#sessions.has(owner));
    // An open session stays usable and is only told to end its servers.
    for (const session of this.#sessions.values())
      if (id === undefined || session.id === id) void session.endServers();
  }

  async closeAll(): Promise<void> {
    // Everything is ended side by side. Unlike #end, this keeps no consents for a later session.
    await Promise.all([
      this.#keptServers.end(),
      this.#commands.endOf(() => true),
      ...this.#sessions.values().map((session) => session.close(false)),
    ]);
  }

  #find({ sessionId }: ValueRecord): Session {
    const session = this.#sessions.get(String(sessionId));
    if (!session) throw new RequestFailure(PARAMS_INVALID, "AGENTIC_SESSION_UNKNOWN");
    return session;
  }

  async #load(params: ValueRecord): Promise<unknown> {
    const id = String(params.sessionId);
    if (!SESSION_ID.test(id)) throw new RequestFailure(PARAMS_INVALID, "AGENTIC_SESSION_INVALID");
    // Taken before the first await, since another channel may initialize while the old session is
    // closing.
    const clientCapabilities = this.#clientCapabilities;
    // The old session has to be closed before its log is resumed. This also stores its refusals,
    // which #open then looks up by id.
    await this.#end(this.#sessions.get(id));
    // Replays the logged events into the conversation that #open has made, so the session starts
    // with its history.
    return this.#open(params, id, clientCapabilities, (home, cwd, _id, conversation) =>
      SessionLog.resume(home, cwd, id, (event) => conversation.apply(event)),
    );
  }

  async #open(
    params: ValueRecord,
    id: string,
    clientCapabilities: ValueRecord,
    openLog: (home: string, cwd: string, id: string, conversation: Conversation) => Promise<SessionLog>,
  ): Promise<unknown> {
    // Folder, servers and settings are read before the log is opened, so parameters that are
    // refused there create no log.
    const cwd = await readFolder(params);
    const servers = readMcpServers(params.mcpServers);
    const settings = readSettings(extensionOf(params), servers);
    // Compared by identity: the server that the settings have claimed for the cloud is not passed
    // on as an ordinary one.
    const mcpServers = servers.filter((server) => server !== settings.cloud?.server);
    const conversation = new Conversation();
    const log = await openLog(settings.home, cwd, id, conversation);
    const connection = this.#connection();
    const session = new Session({
      id,
      cwd,
      settings,
      mcpServers,
      keptServers: this.#keptServers,
      commands: this.#commands,
      consent: this.#consents.get(id),
      clientCapabilities,
      connection,
      log,
      conversation,
      runTurn: this.#runTurn,
    });
    // Entered only after the log has opened, so a failed open leaves no session to be found.
    this.#sessions.set(id, session);
    // A session without servers has no use for the ones kept for it, and the reply doesn't wait
    // for them to close.
    if (!mcpServers.length) void session.takeKeptServers()?.close();
    // The client knows the session once this request has returned.
    setImmediate(() => session.update(commandsUpdate(listCommands())));
    return { sessionId: id, ...configOptions(session) };
  }

  async #prompt(params: ValueRecord): Promise<unknown> {
    return responseOf(await this.#find(params).prompt(readPrompt(params)));
  }

  async #steer(params: ValueRecord): Promise<unknown> {
    const turnId = String(params.expectedTurnId);
    const session = this.#find(params);
    // The turn may end while the folders are gathered, so steer is given the id of the turn that
    // the client meant.
    return responseOf(session.steer(await gatherFolders(readPrompt(params), session), turnId));
  }

  async #configure(params: ValueRecord): Promise<unknown> {
    const session = this.#find(params);
    const { configId, value } = params;
    // Both the option and its value are checked first, so a refused request leaves the approval as
    // it was.
    if (configId !== APPROVAL_OPTION || !isOneOf(value, APPROVAL_POLICIES)) {
      throw new RequestFailure(PARAMS_INVALID, "AGENTIC_OPTION_INVALID");
    }
    session.approval = value;
    return configOptions(session);
  }

  async #close(params: ValueRecord): Promise<unknown> {
    // Closing an unknown session fails in #find, whereas #load passes a missing one to #end, which
    // does nothing.
    await this.#end(this.#find(params));
    return {};
  }

  async #end(session: Session | undefined): Promise<void> {
    if (!session) return;
    // Removed before the wait, so a request that arrives during the closing no longer finds the
    // session.
    this.#sessions.delete(session.id);
    // Stored only when something was refused for good; otherwise the next session with this id
    // gets no earlier consent from here.
    if (session.consent.lastingRefusals.size) this.#consents.set(session.id, session.consent);
    await session.close();
  }
}
