/*
 * Performs the opening exchange with an agent: it agrees on the protocol, records what the agent
 * supports on the shared session, then begins a new conversation or loads an earlier one.
 * `openSession` runs `initializeAgent` itself, because the capabilities it returns decide whether
 * loading is possible. The two command queries are separate requests, which check their replies in
 * their own ways. An answer that breaks the protocol is refused with a coded error.
 */
import {
  isRecord,
  isTextList,
  present,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { AvailableCommand } from "@corvane/client-sdk/workbench/agent.ts";
import { clientCapabilities } from "./clientCapabilities.ts";
import {
  ACP_PROTOCOL_VERSION,
  CORVANE_KEPT_COMMANDS_METHOD,
  CORVANE_LIST_COMMANDS_METHOD,
} from "../protocol.ts";
import { readSessionId, refuse, requireRecord } from "../readers.ts";
import type { AcpSession } from "../state.ts";
import { parseRuntimeCapabilities } from "../updates/capabilities.ts";
import { parseAvailableCommands } from "../updates/commands.ts";
import { corvaneExtensions } from "../updates/extensions.ts";
import { startupRequest } from "./wire.ts";

const STEERING_VERSION = 2;

/** Learns what the agent can do, and gives what it said of itself. */
export async function initializeAgent(session: AcpSession): Promise<ValueRecord> {
  // A session without an execution host is treated as one with no tools, so the handshake still
  // works and announces only what needs no host.
  const { agentExecutionHost = {}, options } = session;
  const response = await startupRequest(session, "initialize", {
    protocolVersion: ACP_PROTOCOL_VERSION,
    clientCapabilities: {
      sessionCapabilities: { configOptions: {} },
      _meta: { corvane: clientCapabilities(agentExecutionHost, options.platform) },
    },
    clientInfo: { name: "Corvane Desktop", version: options.applicationVersion },
  });
  const { protocolVersion, agentCapabilities } = requireRecord(response, "WORKBENCH_ACP_INITIALIZE_INVALID");
  // The version must be exactly the client's own; there is no falling back to an older one.
  if (protocolVersion !== ACP_PROTOCOL_VERSION) refuse("WORKBENCH_ACP_PROTOCOL_MISMATCH");
  const capabilities = requireRecord(agentCapabilities, "WORKBENCH_ACP_PROTOCOL_MISMATCH");
  session.capabilities = parseRuntimeCapabilities(capabilities);
  const { steering, displayPrompt, assistantConversation } = corvaneExtensions(capabilities["_meta"]);
  // Steering counts only at exactly this version: an agent that reports 1 or 3 is handled as
  // having no dedicated steering.
  session.dedicatedSteering = isRecord(steering) && steering["version"] === STEERING_VERSION;
  session.separateDisplayPrompt = displayPrompt === true;
  session.supportsAssistantConversation = assistantConversation === true;
  const { sessionCapabilities } = capabilities;
  // Closing in peace later sends `session/close`, so an agent must declare it up front. An empty
  // record is enough, but `true` is not.
  if (!isRecord(sessionCapabilities) || !isRecord(sessionCapabilities["close"])) {
    refuse("WORKBENCH_ACP_CLOSE_UNSUPPORTED");
  }
  return capabilities;
}

export interface SessionOpening {
  readonly cwd: string;
  /** Goes on with this session instead of beginning one. */
  readonly loadSessionId: string | undefined;
  readonly mcpServers: readonly object[];
  /** The session's own settings, for a runtime that others share. */
  readonly runtimeEnvironment: Readonly<Record<string, string>> | undefined;
}

export async function openSession(session: AcpSession, opening: SessionOpening): Promise<void> {
  const { cwd, loadSessionId, mcpServers, runtimeEnvironment } = opening;
  const { loadSession } = await initializeAgent(session);
  // `_meta` stays undefined when there is no environment of the session's own to pass on.
  const settings = { cwd, mcpServers, _meta: runtimeEnvironment && { corvane: { runtimeEnvironment } } };
  if (loadSessionId === undefined) {
    const response = await startupRequest(session, "session/new", settings);
    const { sessionId } = requireRecord(response, "WORKBENCH_ACP_SESSION_INVALID");
    const id = readSessionId(sessionId);
    // Updates may come before this response, and the notification handler has then stored their id
    // in `announcedSession`. If updates came for "a" and the response says "b", the opening is
    // refused; with no early update any readable id is accepted.
    if (session.announcedSession !== "" && session.announcedSession !== id) {
      refuse("WORKBENCH_ACP_SESSION_MISMATCH");
    }
    session.sessionId = id;
    return;
  }
  // Checked before the id is stored or anything is sent, so an agent that can't load never gets
  // the request.
  if (loadSession !== true) refuse("WORKBENCH_ACP_LOAD_UNSUPPORTED");
  // Known before it is loaded, so that no update of another session is taken for it.
  session.sessionId = readSessionId(loadSessionId);
  const response = await startupRequest(session, "session/load", {
    sessionId: session.sessionId,
    ...settings,
  });
  // Only the shape matters here, because the id is already known from the caller.
  requireRecord(response, "WORKBENCH_ACP_SESSION_INVALID");
}

export async function listCommands(session: AcpSession, cwd: string): Promise<readonly AvailableCommand[]> {
  const response = await startupRequest(session, CORVANE_LIST_COMMANDS_METHOD, { cwd });
  // The reply must hold exactly one key. With `commands` alone the list is parsed; with a second
  // key beside it, the parser gets undefined, as it does for a reply that isn't a record.
  const isList = isRecord(response) && Object.keys(response).length === 1;
  return parseAvailableCommands(isList ? response["commands"] : undefined);
}

/** What a conversation's agent keeps running, after one of these was stopped if that is wanted. */
export async function keptCommands(
  session: AcpSession,
  sessionId: string,
  stop?: string,
): Promise<readonly string[]> {
  // Without `stop` this only asks; `present` then leaves the key out of the request.
  const response = await startupRequest(session, CORVANE_KEPT_COMMANDS_METHOD, present({ sessionId, stop }));
  const ids = valueAt(response, "ids");
  return isTextList(ids) ? ids : refuse("WORKBENCH_ACP_RESPONSE_INVALID");
}
