import type {
  ExternalChatBinding,
  FoundMessage,
  GroupChatMessage,
  GroupChatRoom,
  ListedRoom,
  ParticipantType,
  RoomAnnouncement,
  RoomCollaboration,
  RoomMessage,
  RoomRole,
} from "./records.ts";

/** What the pages get of the rooms. */

export interface GroupChatParticipant {
  /** The participation's own id, for removal. */
  readonly id: string;
  readonly targetId: string;
  readonly type: ParticipantType;
  readonly role: string;
  readonly label: string;
  readonly joinedAt: string;
}

/** Who could join a room. */
export interface GroupChatCandidate {
  readonly type: ParticipantType;
  readonly id: string;
  readonly label: string;
  readonly description: string;
  /** Of agents only. */
  readonly onlineState?: string | undefined;
}

/** A room read whole, for its dialogs. */
export interface GroupChatRoomDetail {
  readonly room: GroupChatRoom;
  readonly messages: readonly GroupChatMessage[];
  readonly participants: readonly GroupChatParticipant[];
  readonly candidates: readonly GroupChatCandidate[];
  readonly latestSequence: number;
  readonly currentRole?: string | undefined;
  readonly nextBeforeSequence?: number | undefined;
}

export interface ShownParticipant extends GroupChatParticipant {
  readonly role: RoomRole;
  readonly avatarObjectId?: string | undefined;
  readonly readSequence: number;
}

export interface ReceiptActor {
  readonly id: string;
  readonly label: string;
  readonly avatarObjectId?: string | undefined;
}

export interface ShownMessage extends RoomMessage {
  /** Of the caller's own messages: the members who have read it, and the others. */
  readonly receipt?: { readonly read: readonly ReceiptActor[]; readonly unread: readonly ReceiptActor[] };
}

/** People and workers that can be mentioned, invited or written to. */
export interface MessageDirectoryEntry {
  readonly id: string;
  readonly type: ParticipantType;
  readonly label: string;
  readonly avatarObjectId?: string | undefined;
  readonly description?: string | undefined;
  readonly online?: boolean | undefined;
  readonly roleTitle?: string | undefined;
}

/** The result of `groupChats:load`. */
export interface GroupChatWorkspaceView {
  readonly currentActorId: string;
  readonly currentActorAvatarObjectId?: string | undefined;
  readonly currentActorAvatarPreset?: string | undefined;
  readonly currentActorGender?: string | undefined;
  /** Pinned ones first, then by their last message. */
  readonly rooms: readonly ListedRoom[];
  readonly directory: readonly MessageDirectoryEntry[];
  /** From here on: the open room's, and empty without one. */
  readonly activeRoom?: ListedRoom | undefined;
  readonly currentRole?: RoomRole | undefined;
  readonly participants: readonly ShownParticipant[];
  readonly messages: readonly ShownMessage[];
  /** Of the last message shown; 0 without one. */
  readonly latestSequence: number;
  readonly nextBeforeSequence?: number | undefined;
  readonly messageVisibilityVersion: number;
  readonly announcement?: RoomAnnouncement | undefined;
  readonly pinnedMessage?: RoomMessage | undefined;
  readonly collaborations: readonly RoomCollaboration[];
  readonly externalBindings: readonly ExternalChatBinding[];
  readonly skills: readonly { readonly id: string; readonly name: string }[];
  /** With a search text: messages of the open room, or else of all rooms, newest first. */
  readonly foundMessages: readonly FoundMessage[];
  /** By file id. */
  readonly avatarUrls?: Readonly<Record<string, string>> | undefined;
}
