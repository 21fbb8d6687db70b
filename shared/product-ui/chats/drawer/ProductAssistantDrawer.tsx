/*
 * Renders a side panel that shows either the list of chats or one open chat. The place comes from
 * the parent: moves go out through onPlaceChange and come back as a new prop. The place's channel
 * picks a room or a worker conversation, which reads its own timeline and calls the header
 * function it was given with the avatar and title found there. The search text and whether the
 * panel covers the page are state kept here.
 */
import type { AssistantRecentData } from "@corvane/client-sdk/conversations/assistant.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import Maximize2 from "lucide-react/icons/maximize-2";
import X from "lucide-react/icons/x";
import { useCallback, useEffect, useRef, useState, useSyncExternalStore, type ReactNode } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { cn } from "../../components/cn.ts";
import { usePanelReturnFocus } from "../../components/overlays/useReturnFocus.ts";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { unreadText } from "../ChatRow.tsx";
import type { ConversationHandle } from "../ConversationView.tsx";
import { DirectoryAvatar, RoomAvatar } from "../rooms/avatars.tsx";
import { RoomConversation } from "../rooms/RoomConversation.tsx";
import { useRoomsScreen } from "../rooms/screen.ts";
import { useRoomTimeline } from "../rooms/useRoomTimeline.ts";
import { useWorkerTimeline, WorkerConversation } from "../workers/WorkerConversation.tsx";
import { workerOf } from "../workers/screen.ts";
import { ChatMenu, type AssistantApi } from "./ChatMenu.tsx";
import { useListPreferences, type ChatPlace } from "./listPreferences.ts";
import { allChats, unreadByTab } from "./recentChats.ts";
import { RecentList } from "./RecentList.tsx";

interface OpenChatProps extends Pick<ChatPlace, "id" | "sequence"> {
  readonly autoFocus: boolean;
  readonly header: (avatar: ReactNode, title: string, participantCount?: number) => ReactNode;
}

function OpenRoom({ id, sequence, autoFocus, header }: OpenChatProps) {
  const timeline = useRoomTimeline(id);
  const conversation = useRef<Pick<ConversationHandle, "reveal">>(null);
  const view = useSyncExternalStore(timeline.subscribe, () => timeline.getSnapshot().view);
  const room = view?.activeRoom;
  const isLoaded = view !== undefined;
  // Waits for the view, since nothing can be revealed before it has loaded. The dependency is the
  // boolean, not the view: otherwise every update of the view would reveal the same message again.
  useEffect(() => {
    if (isLoaded && sequence !== undefined) conversation.current?.reveal(sequence);
  }, [isLoaded, sequence]);
  // Until the view is there the title is empty, and the header falls back on the one from the
  // list. Rooms of other kinds than GROUP open here too, but without a number of participants.
  return (
    <>
      {header(
        room && <RoomAvatar room={room} className="size-7" />,
        room?.title ?? "",
        room?.kind === "GROUP" ? room.participantCount : undefined,
      )}
      <RoomConversation
        ref={conversation}
        roomId={id}
        timeline={timeline}
        view={view}
        autoFocus={autoFocus}
      />
    </>
  );
}

function OpenConversation({ id, autoFocus, header }: OpenChatProps) {
  const timeline = useWorkerTimeline(id);
  const data = useSyncExternalStore(timeline.subscribe, () => timeline.getSnapshot().view);
  const worker = data && workerOf(data);
  return (
    <>
      {header(
        worker && (
          <DirectoryAvatar
            entry={{
              id: worker.id,
              type: worker.workerKind,
              label: worker.name,
              avatarObjectId: worker.avatarObjectId,
            }}
          />
        ),
        data?.activeSession?.title ?? "",
      )}
      <WorkerConversation conversationId={id} timeline={timeline} autoFocus={autoFocus} />
    </>
  );
}

/** Beside the page while that keeps this width, else over it. */
const MIN_PAGE_WIDTH = 560;
/**
 * In pixels, and equal to w-100 on the aside (25rem, at a root size of 16). Change both together.
 */
const WIDTH = 400;
const COMPOSER = "[data-slot=chat-drawer] [data-slot=chat-composer] [role=textbox]";

/**
 * Tells whether the drawer has to lie over the page. The parent's width must hold both: from 960
 * (560 + 400) they stand side by side, at 959 the drawer covers.
 */
function useCovering() {
  const [covers, setCovers] = useState(false);
  // Has to stay the same function between renders, or React would detach and attach the ref each
  // time with a new observer. An observer reports once when it starts, which gives the first
  // measurement. The returned function is the ref's cleanup.
  const attach = useCallback((element: HTMLElement | null) => {
    const parent = element?.parentElement;
    if (!parent) return;
    const observer = new ResizeObserver(() => setCovers(parent.clientWidth < MIN_PAGE_WIDTH + WIDTH));
    observer.observe(parent);
    return () => observer.disconnect();
  }, []);
  return [covers, attach] as const;
}

export interface ProductAssistantDrawerProps {
  readonly api: AssistantApi;
  readonly recent: AsyncState<AssistantRecentData>;
  /** The open chat; the list without one. */
  readonly place: ChatPlace | undefined;
  /** The reader has just opened the drawer or chosen the chat here: then they want to write. */
  readonly autoFocus: boolean;
  /** Grows whenever a chat is asked for from outside the drawer, also the one that is open. */
  readonly visit: number;
  readonly onPlaceChange: (place: ChatPlace | undefined) => void;
  /** Opens the same on the messages page. */
  readonly onExpand: (place: ChatPlace | undefined) => void;
  readonly onClose: () => void;
}

/** All chats beside any page, to answer without leaving it. */
export function ProductAssistantDrawer(props: ProductAssistantDrawerProps) {
  const { api, recent, place, autoFocus, visit, onPlaceChange, onExpand, onClose } = props;
  const t = useTranslate();
  const { draftPrefix } = useRoomsScreen();
  const [covers, attach] = useCovering();
  usePanelReturnFocus("[data-slot=chat-drawer]");
  // Does nothing at 0. The effect hangs on the number, so asking again for the chat that is
  // already open still moves the focus, although place hasn't changed. Where no composer is
  // rendered, nothing is focused.
  useEffect(() => {
    if (visit > 0) document.querySelector<HTMLElement>(COMPOSER)?.focus();
  }, [visit]);
  // Kept here because the list unmounts while a chat is open: on the way back the search is still
  // there.
  const [query, setQuery] = useState("");
  const preferences = useListPreferences(draftPrefix);
  const all = recent.data && allChats(recent.data, preferences);
  // Undefined while the list loads or if the place isn't in it; the menu is then left out. Hidden
  // chats are found too, as allChats doesn't filter them.
  const chat = place && all?.find(({ channel, id }) => channel === place.channel && id === place.id);
  const unread = Object.values(unreadByTab(recent.data)).reduce((sum, count) => sum + count, 0);
  // What is unread outside the open chat, for the badge on the back button. With 7 in all and 3 in
  // the open chat it is 4; if that chat is muted, its 3 aren't in the sum and 7 stays. The floor
  // of 0 covers totals and chat counts that are out of step.
  const elsewhere = Math.max(0, unread - (chat && !chat.muted ? chat.unreadCount : 0));
  const back = () => onPlaceChange(undefined);
  const buttons = (
    <>
      <IconButton icon={Maximize2} label={t("assistantDrawer.expand")} onClick={() => onExpand(place)} />
      {chat && <ChatMenu chat={chat} api={api} size="default" onHidden={back} />}
      <IconButton icon={X} label={t("common.close")} onClick={onClose} />
    </>
  );
  const header = (avatar: ReactNode, title: string, participantCount?: number) => (
    <header className="flex h-13 shrink-0 items-center gap-1 border-b border-line pr-2 pl-2">
      <button
        type="button"
        aria-label={elsewhere > 0 ? t("assistantDrawer.backUnread", { count: elsewhere }) : t("common.back")}
        className="flex h-8 shrink-0 items-center gap-1 rounded-md px-1.5 text-muted hover:bg-fill hover:text-ink"
        onClick={back}
      >
        <ArrowLeft aria-hidden="true" className="size-4" />
        {elsewhere > 0 && (
          <span className="min-w-5 rounded-full bg-accent px-1.5 text-center text-xs/5 font-medium text-on-accent tabular-nums">
            {unreadText(elsewhere)}
          </span>
        )}
      </button>
      {avatar}
      <h2 className="ml-1 min-w-0 truncate font-semibold">
        <bdi>{title || chat?.title}</bdi>
      </h2>
      {participantCount !== undefined && (
        <span className="ml-1 shrink-0 text-muted tabular-nums">{participantCount}</span>
      )}
      <div className="grow" />
      {buttons}
    </header>
  );
  // The same props for both kinds of chat. With place.id as key below, another chat mounts afresh
  // instead of taking over the last one's state.
  const open = place && { id: place.id, sequence: place.sequence, autoFocus, header };
  return (
    <aside
      ref={attach}
      aria-label={t("assistantDrawer.title")}
      data-slot="chat-drawer"
      className={cn(
        "flex w-100 max-w-full shrink-0 flex-col overflow-clip rounded-lg border border-line bg-surface",
        covers ? "absolute inset-y-0 right-0 z-30 shadow-overlay" : "shadow-raised",
      )}
      onKeyDown={(event) => {
        // Escape goes one step at a time: from the chat to the list, then it clears the search,
        // then it closes the drawer. If a control inside has already handled the key and prevented
        // its default, nothing happens here.
        if (event.key !== "Escape" || event.defaultPrevented) return;
        if (place) back();
        else if (query) setQuery("");
        else onClose();
      }}
    >
      {!open && (
        <>
          <header className="flex h-13 shrink-0 items-center gap-1 pr-2 pl-4">
            <h2 className="grow text-base font-semibold">{t("assistantDrawer.title")}</h2>
            {buttons}
          </header>
          <RecentList
            api={api}
            recent={recent}
            query={query}
            autoFocus={autoFocus}
            onSearch={setQuery}
            onOpen={onPlaceChange}
          />
        </>
      )}
      {open && place.channel === "GROUP" && <OpenRoom key={place.id} {...open} />}
      {open && place.channel === "DIRECT" && <OpenConversation key={place.id} {...open} />}
    </aside>
  );
}
