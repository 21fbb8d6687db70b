import type { ListedRoom, ParticipantType, RoomKind } from "@corvane/client-sdk/groupChats/records.ts";
import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { createContext, use } from "react";
import type { groupChatClipboardRequests } from "../../../../src/shared/groupChats/clipboardRequests.ts";
import type { groupChatsRequests } from "../../../../src/shared/groupChats/requests.ts";
import type { groupChatWorkRequests } from "../../../../src/shared/groupChats/workRequests.ts";
import type { InWorkspace } from "../../../../src/shared/ipc/contract.ts";
import type { WorkbenchResourcePreview } from "../../../../src/shared/workbench/files.ts";
import type { SendBehavior } from "../../composer/MessageEditor.tsx";
import type { AsyncState, Query } from "../../data/useQuery.ts";
import type { ResourcePreview } from "../../preview/types.ts";
import type { Outbox } from "../composer/outbox.ts";

/** The prefix of every query of these screens. */
export const CHATS = "chats";

/** The prefix of the lists of chats. */
export const CHAT_LISTS = [CHATS, "recent"] as const;

export type RoomsApi = InWorkspace<typeof groupChatsRequests> &
  InWorkspace<typeof groupChatClipboardRequests> &
  Omit<
    InWorkspace<typeof groupChatWorkRequests>,
    "loadOrchestrationEntryInput" | "shareTask" | "taskShareRecipients"
  >;

export interface TaskChoice {
  readonly id: string;
  readonly identifier: string;
  readonly title: string;
  readonly status: string;
}

/** What rooms need of the application, on the messages page and in the drawer. */
export interface RoomsScreen {
  readonly api: RoomsApi;
  readonly viewer: {
    readonly id: string;
    readonly name: string;
    readonly avatarObjectId?: string | undefined;
  };
  readonly workspace: { readonly id: string; readonly slug: string; readonly role: string };
  readonly outbox: Outbox;
  /** Names the account and the workspace. */
  readonly draftPrefix: string;
  readonly sendBehavior: SendBehavior;
  /** The viewer's rooms, in the order of the list. */
  readonly rooms: AsyncState<readonly ListedRoom[]>;
  /** People and workers of the workspace. */
  readonly directory: Query<GroupChatWorkspaceView>;
  readonly avatarHref: (fileId: string) => string;
  readonly openRoom: (roomId: string | undefined, kind?: RoomKind) => void;
  readonly searchTasks: (query: string) => Promise<readonly TaskChoice[]>;
  /** Follows one room until the returned function is called. A gap means that events were lost. */
  readonly followRoom: (
    roomId: string,
    listener: { readonly onEvent: (event: EventEnvelopeV1) => void; readonly onGap: () => void },
  ) => () => void;
  /** Names the conversation whenever an agent writes in one on this computer, until the returned function is called. */
  readonly followWork: (listener: (sessionId: string) => void) => () => void;
  /** What the host has read of a run's file, as previews show it. */
  readonly toPreview: (preview: WorkbenchResourcePreview) => Promise<ResourcePreview>;
  /** Words a failure of an agent's work. */
  readonly workError: (error: unknown) => string;
}

const RoomsScreenContext = createContext<RoomsScreen | undefined>(undefined);

export const RoomsScreenProvider = RoomsScreenContext.Provider;

export function useRoomsScreen(): RoomsScreen {
  const screen = use(RoomsScreenContext);
  if (!screen) throw new Error("ROOMS_SCREEN_MISSING");
  return screen;
}

/** Where one conversation's unsent text lies. */
export const draftKeyOf = (
  { draftPrefix }: Pick<RoomsScreen, "draftPrefix">,
  conversationId: string,
): string => `${draftPrefix}:${conversationId}`;

export const participantKey = ({
  type,
  id,
}: {
  readonly type: ParticipantType;
  readonly id: string;
}): string => `${type}:${id}`;
