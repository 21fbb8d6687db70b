/*
 * Fills the open drawer with the recent chats and the chosen one. It wraps the drawer in the
 * providers for rooms and for workers and replaces their ways of opening a chat, so that a chat
 * opens in place by changing the shared drawer state. Expanding goes the other way: the drawer
 * closes and the chat moves to a new tab.
 */
import { ProductAssistantDrawer } from "@corvane/product-ui/chats/drawer/ProductAssistantDrawer.tsx";
import { useEffect } from "react";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { dismissMessageToasts } from "../../inbox/notices/chatNotice.ts";
import { useNavigation } from "../../shell/context.ts";
import { WorkerProviders, workerChatHref } from "../../directChat/WorkerProviders.tsx";
import { ChatProviders } from "../ChatProviders.tsx";
import { groupChatHref } from "../routes.ts";
import { useRecentChats } from "../useRecentChats.ts";
import { useChatDrawer } from "./drawerState.ts";

export function ChatDrawerPanel() {
  const { assistant } = useWorkspaceBridge();
  const { openNewTab } = useNavigation();
  const recent = useRecentChats();
  const [{ place, isChosen = false, visit = 0 }, change] = useChatDrawer();
  // Runs once, when the drawer opens, since the messages can now be read here.
  useEffect(dismissMessageToasts, []);
  return (
    <ChatProviders
      openRoom={(id) =>
        change({ place: id === undefined ? undefined : { channel: "GROUP", id }, isChosen: true })
      }
    >
      <WorkerProviders
        openConversation={(id) =>
          change({ place: id === undefined ? undefined : { channel: "DIRECT", id }, isChosen: true })
        }
      >
        <ProductAssistantDrawer
          api={assistant}
          recent={recent}
          place={place}
          autoFocus={isChosen}
          visit={visit}
          onPlaceChange={(next) => change({ place: next, isChosen: true })}
          onExpand={(shown) => {
            // The link needs the room's kind, which is looked up among the recent rooms. If no
            // chat is shown or the room isn't listed, the kind stays undefined.
            const room = recent.data?.groupRooms.find(({ id }) => id === shown?.id);
            change({ isOpen: false });
            // Worker conversations and rooms have addresses of their own, so the channel picks the
            // link. With no chat shown, the second branch links to the messages page without a
            // room.
            void openNewTab(
              shown?.channel === "DIRECT"
                ? workerChatHref(shown.id)
                : groupChatHref({ roomId: shown?.id, kind: room?.kind }),
            );
          }}
          onClose={() => change({ isOpen: false })}
        />
      </WorkerProviders>
    </ChatProviders>
  );
}
