import { createHash } from "node:crypto";
import { isSettledExecution, type MessageExecutionState } from "@corvane/client-sdk/groupChats/executions.ts";
import type { GroupChatSendReceipt, RoomAttachment } from "@corvane/client-sdk/groupChats/records.ts";
import { ownerScope, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { ParticipantTarget } from "@corvane/client-sdk/workbench/mentions.ts";
import { roomKey } from "@corvane/client-sdk/workbench/sessions.ts";
import type { KeptAttachment } from "../ports.ts";

/** A message that asks workers for something, until its turn has begun. */
export interface MessageJob {
  readonly owner: WorkbenchOwnerScope;
  readonly roomId: string;
  readonly execution: {
    readonly sourceMessageId: string;
    readonly executionKey: string | null;
    readonly actorId: string;
    readonly revision: number;
    readonly unasked?: boolean | undefined;
  };
  readonly message: {
    readonly content: string;
    readonly sequence: number;
    /** The id of the message that it quotes. */
    readonly replyTo?: string | undefined;
    readonly triggers: GroupChatSendReceipt["agentTriggers"];
  };
  readonly attachments: readonly KeptAttachment[];
}

/** What the agents are told, and in whose name their answers are posted. */
export interface MessageInstruction {
  readonly prompt: string;
  /** What the message's sender has typed of it. */
  readonly userText: string;
  /** In milliseconds since the epoch. */
  readonly writtenAt: number | undefined;
  /** Those whom it asks, and nobody else. */
  readonly routedTargets: readonly ParticipantTarget[];
  readonly targetIds: readonly string[];
  /** The worker in the room, by the actor that answers; "*" stands for all others. */
  readonly replyActors: Readonly<Record<string, string>>;
  /** Nobody but its sender reads the chat. */
  readonly isOwnChat: boolean;
  /** They go along: of the message that it quotes all, of those before it the small ones and new versions. */
  readonly files: readonly RoomAttachment[];
  /** They are only named. An agent that is asked about one opens it. */
  readonly laterFiles: readonly RoomAttachment[];
  /** The ids of messages that were taken back, whose files agents can open no longer. */
  readonly takenBack: readonly string[];
}

/** Links a message to the turn of the room's conversation that answers it. */
export interface MessageExecutionBinding {
  readonly owner: WorkbenchOwnerScope;
  readonly roomId: string;
  readonly sourceMessageId: string;
  readonly executionKey: string;
  readonly unasked: boolean;
  /** The message whose agent it has answered. */
  answers?: string;
  readonly sessionId: string;
  readonly directory: string;
  readonly bookmark: string;
  /** The turn's entries come after this one. */
  readonly fromSequence: number;
  targetIds: readonly string[];
  /** Missing in older ones. */
  routedTargets?: readonly ParticipantTarget[];
  replyActors: Readonly<Record<string, string>>;
  /** Those of the targets that are digital employees. Missing in older ones. */
  readonly employeeIds?: readonly string[];
  /** Missing in older ones, whose turns find what everybody may read. */
  isOwnChat?: boolean;
  /** Missing in older ones. */
  writtenAt?: number | undefined;
  /** Missing in older ones. */
  laterFiles?: readonly RoomAttachment[];
  /** How often it was run again after the application had ended. */
  reruns?: number;
  /** Of the last update that the control plane is known to have. */
  revision: number;
  state: MessageExecutionState;
  /** Set once the turn has ended though its end has not been delivered: later turns aren't part of it. */
  ended?: { readonly state: MessageExecutionState; readonly throughSequence: number } | undefined;
  /** The turn could not begin. */
  failure?: string | undefined;
  lastSequence?: number | undefined;
  deliveryError?: string | undefined;
  snapshotHash?: string | undefined;
  /** Uploaded files by their content and name. */
  readonly delivered: Record<string, string>;
}

/** Who works on the message, whatever its sender still writes about it. */
export const teamOf = ({
  routedTargets,
  targetIds,
}: Pick<MessageExecutionBinding, "routedTargets" | "targetIds">): readonly ParticipantTarget[] =>
  routedTargets ?? targetIds.map((id) => ({ id, type: "AGENT" }));

const sha256 = (...parts: readonly string[]) =>
  parts.reduce((hash, part) => hash.update(part), createHash("sha256")).digest("hex");

/** Names the room's folder and conversation. */
export const roomDigest = (owner: WorkbenchOwnerScope, roomId: string): string =>
  sha256(roomKey(owner, roomId));

export interface MessagePlace {
  readonly owner: WorkbenchOwnerScope;
  readonly roomId: string;
  readonly sourceMessageId: string;
}

export const bindingDigest = ({ owner, roomId, sourceMessageId }: MessagePlace): string =>
  sha256(JSON.stringify([ownerScope(owner), roomId, sourceMessageId]));

export const placeOf = ({ owner, roomId, execution }: MessageJob): MessagePlace => ({
  owner,
  roomId,
  sourceMessageId: execution.sourceMessageId,
});

export const snapshotDigest = (state: string, snapshot: string): string => sha256(state, snapshot);

export const isActiveBinding = ({ state }: Pick<MessageExecutionBinding, "state">): boolean =>
  !isSettledExecution(state);
