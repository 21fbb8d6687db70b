/*
 * Decides when the messages drawer is open and on which chat. Requests to open one arrive through
 * a subscription: those that name a member first create a direct room, the others go straight to
 * `show`, which writes the place into the shared drawer state. The panel reads its place from that
 * state and exists only while the drawer is open, so the subscription has to live here.
 */
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { subscribeProductWorkMessageOpen } from "@corvane/product-ui/workMessages/openRequest.ts";
import { chatErrors } from "@corvane/product-ui/chats/errors.ts";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useEffect } from "react";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { useRecentChats } from "../useRecentChats.ts";
import { useChatDrawer } from "./drawerState.ts";

const Panel = lazyScreen(async () => (await import("./ChatDrawerPanel.tsx")).ChatDrawerPanel, null);

/** The messages drawer. Notices and people's names open a chat in it. */
export function ChatDrawer() {
  const { groupChats } = useWorkspaceBridge();
  const [{ isOpen, visit = 0 }, change] = useChatDrawer();
  const recent = useRecentChats();
  const show = (id: string, channel: "DIRECT" | "GROUP" = "GROUP") => {
    // The answers of a worker come under the id of their conversation. After a change of workspace, none is known yet.
    const isConversation = channel === "DIRECT" || recent.data?.conversations.some((each) => each.id === id);
    const place = { channel: isConversation ? "DIRECT" : "GROUP", id } as const;
    // Raising `visit` makes a repeated request count: asking again for the chat that is already
    // shown keeps the place but moves `visit` from 1 to 2.
    change({ isOpen: true, place, isChosen: true, visit: visit + 1 });
  };
  const write = useMutation(
    ({ id, label }: { readonly id: string; readonly label: string }) =>
      groupChats.createRoom({
        title: label,
        description: "",
        visibility: "PRIVATE",
        kind: "DIRECT",
        participants: [{ id, type: "MEMBER" }],
      }),
    {
      errors: { ...chatErrors, fallback: "groupChat.action.directOpenFailed" },
      // The new room is of kind "DIRECT" but is shown under the default channel "GROUP". In the
      // drawer, the channel "DIRECT" means a conversation with a worker.
      onSuccess: ({ id }) => show(id),
    },
  );
  // Stays the same function across renders, so the effect below doesn't subscribe anew each time
  // the recent chats or `visit` change.
  const open = useStableCallback<Parameters<Parameters<typeof subscribeProductWorkMessageOpen>[0]>, void>(
    (request) =>
      "memberId" in request
        ? write.mutate({ id: request.memberId, label: request.memberName })
        : show(request.roomId, request.channel),
  );
  useEffect(() => subscribeProductWorkMessageOpen(open), [open]);
  return isOpen && <Panel />;
}
