/*
 * Turns message chunks of the agent protocol into message, thought and activity updates. A chunk
 * is first checked for being a progress summary, then its ids, actor and phase are read, and last
 * its content, as a link or as text. Activities travel inside agent message chunks but have a
 * reader of their own, which insists on the exact form of that carrier.
 */
import { isOneOf, isRecord, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type {
  ActivityUpdate,
  AgentMessageUpdate,
  CloudFile,
  ThoughtUpdate,
  UserMessageUpdate,
} from "../../../main/agentRuntime/sessionUpdate.ts";
import {
  workbenchActivityEndReasons,
  workbenchActivityStatuses,
  workbenchMessagePhases,
  type WorkbenchMessagePhase,
} from "@corvane/client-sdk/workbench/history.ts";
import { readOptionalProtocolIdentifier, readProtocolIdentifier, refuse, requireRecord } from "../readers.ts";
import { parseCorvaneActor } from "./actors.ts";
import { corvaneExtensions } from "./extensions.ts";
import { parseAcpResourceLink } from "./resourceLinks.ts";

const INVALID = "WORKBENCH_ACP_CONTENT_INVALID";

const chunkKinds = {
  user_message_chunk: "user-message",
  agent_message_chunk: "agent-message",
  agent_thought_chunk: "thought",
} as const;
type ChunkKind = keyof typeof chunkKinds;

/**
 * Looking at own keys alone keeps inherited names such as "toString" from passing as a kind.
 */
export const isChunkKind = (kind: unknown): kind is ChunkKind =>
  typeof kind === "string" && Object.hasOwn(chunkKinds, kind);

/** Files that were delivered from the cloud, by the address of their copy. */
export type DeliveredCloudFiles = ReadonlyMap<string, CloudFile>;

function messagePhase(phase: unknown): WorkbenchMessagePhase | undefined {
  return phase === undefined || isOneOf(phase, workbenchMessagePhases) ? phase : refuse(INVALID);
}

const isCorvaneProgressSummary = (meta: unknown): boolean =>
  corvaneExtensions(meta)["messageKind"] === "progress_summary";

export function parseMessageChunk(
  kind: ChunkKind,
  update: ValueRecord,
  deliveredFiles: DeliveredCloudFiles,
): UserMessageUpdate | AgentMessageUpdate | ThoughtUpdate | undefined {
  const { _meta: meta } = update;
  const isAnswer = kind === "agent_message_chunk";
  // What it summarises has already been emitted.
  if (isAnswer && isCorvaneProgressSummary(meta)) return undefined;
  // Content is read only after the summary check, so a summary is dropped even if its content is
  // malformed.
  const content = requireRecord(update["content"], INVALID);
  const messageId = readOptionalProtocolIdentifier(update["messageId"], 256, INVALID);
  // An actor on a user's message is ignored without being read, so even a malformed one there
  // causes no error.
  const actor = kind === "user_message_chunk" ? undefined : parseCorvaneActor(meta);
  const phase = isAnswer ? messagePhase(corvaneExtensions(meta)["messagePhase"]) : undefined;
  // Only answers may carry links. In a thought or a user's message a link falls through to the
  // text check and is refused.
  if (isAnswer && content["type"] === "resource_link") {
    const link = parseAcpResourceLink(content);
    // The lookup needs the very URI under which the file was delivered; without a match the
    // attachment has no `cloudFile`.
    const attachment = present({ ...link, cloudFile: deliveredFiles.get(link.uri) });
    return present({
      kind: chunkKinds[kind],
      messageId,
      actor,
      messagePhase: phase,
      text: "",
      attachments: [attachment],
    });
  }
  const { type, text } = content;
  // Empty text is valid here; only a missing or non-string text is refused.
  if (type !== "text" || typeof text !== "string") return refuse(INVALID);
  return present({ kind: chunkKinds[kind], messageId, actor, messagePhase: phase, text });
}

/** The other phases belong to what the client itself does before a turn. */
const agentPhases = ["planning", "thinking", "answering"] as const;

/** An activity is sent as an empty message whose id identifies it. */
export function parseActivity(value: unknown, update: ValueRecord): ActivityUpdate {
  const activity = requireRecord(value, INVALID);
  const id = readProtocolIdentifier(activity["id"], 256, INVALID);
  const { phase, status, endReason } = activity;
  if (!isOneOf(phase, agentPhases) || !isOneOf(status, workbenchActivityStatuses)) return refuse(INVALID);
  if (endReason !== undefined && !isOneOf(endReason, workbenchActivityEndReasons)) return refuse(INVALID);
  const { content } = update;
  const isSilent = isRecord(content) && content["type"] === "text" && content["text"] === "";
  // The carrier must be an agent message with empty text, so that no words are lost by reading it
  // as an activity.
  if (update["sessionUpdate"] !== "agent_message_chunk" || !isSilent) return refuse(INVALID);
  const messageId = readProtocolIdentifier(update["messageId"], 256, INVALID);
  // For the id "x" the message id must be "corvane-activity:x". The prefix takes 17 of the 256
  // characters allowed, which leaves 239 for the activity's id.
  if (messageId !== `corvane-activity:${id}`) return refuse(INVALID);
  return present({
    kind: "activity",
    activity: present({ id, phase, status, endReason }),
    actor: parseCorvaneActor(update["_meta"]),
  });
}
