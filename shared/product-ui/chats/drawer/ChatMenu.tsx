/*
 * Lets the user pin, mute, hide or delete one chat of the list. Rooms, whose channel is GROUP, go
 * through the rooms API of the screen; other chats use the `api` prop, except for their pins,
 * which `changeListPreference` takes under the draft prefix. Hiding and deleting share `hide`, and
 * deleting first looks up the newest sequence and passes it along. Each action is a mutation that
 * names the lists to be refreshed.
 */
import Bell from "lucide-react/icons/bell";
import BellOff from "lucide-react/icons/bell-off";
import EyeOff from "lucide-react/icons/eye-off";
import Pin from "lucide-react/icons/pin";
import PinOff from "lucide-react/icons/pin-off";
import Trash2 from "lucide-react/icons/trash-2";
import type { assistantRequests } from "../../../../src/shared/assistant/requests.ts";
import type { InWorkspace } from "../../../../src/shared/ipc/contract.ts";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { chatErrors } from "../errors.ts";
import { CHAT_LISTS, CHATS, useRoomsScreen } from "../rooms/screen.ts";
import { changeListPreference, hideChat } from "./listPreferences.ts";
import type { RecentChat } from "./recentChats.ts";

export type AssistantApi = InWorkspace<typeof assistantRequests>;

/**
 * The largest integer that a number holds exactly. As the bound of a load, it leaves out no
 * message for being too new.
 */
const NEWEST_BEFORE = Number.MAX_SAFE_INTEGER;

interface ChatMenuProps {
  readonly chat: RecentChat;
  readonly api: AssistantApi;
  readonly size?: "compact" | "default";
  readonly className?: string;
  /**
   * Called after a deletion too, but not when a request before it has failed.
   */
  readonly onHidden?: () => void;
}

/** What one arranges about a chat in the list. */
export function ChatMenu({ chat, api, size = "compact", className, onHidden }: ChatMenuProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api: rooms, draftPrefix } = useRoomsScreen();
  const confirm = useConfirm();
  const { channel, id, title, sequence, unreadCount, muted, pinned } = chat;
  const isRoom = channel === "GROUP";
  const invalidates = isRoom ? [CHAT_LISTS] : ([CHAT_LISTS, [CHATS, "workers"]] as const);

  const prefer = useMutation(
    async (patch: { readonly muted?: boolean; readonly pinned?: boolean }) => {
      // Unmuting sends `muted: false`, so the check is against undefined, not for truth. Outside
      // rooms a patch may hold only one field: with `muted` set, `pinned` would not be looked at.
      // The menu items below keep to that.
      if (isRoom) await rooms.updatePreference(id, patch);
      else if (patch.muted !== undefined) await api.updatePreference(id, { muted: patch.muted });
      else changeListPreference(draftPrefix, chat, patch);
    },
    { errors: { ...chatErrors, fallback: "assistantDrawer.recent.preferenceUpdateFailed" }, invalidates },
  );
  // The requests come first and `hideChat` last, so a chat stays listed when one of them fails.
  async function hide(deletedThrough?: number) {
    // A plain hide has no `deletedThrough` and reads up to the chat's own sequence: 40 gives
    // max(40, 0) = 40. A deletion through 43 gives 43.
    const through = Math.max(sequence, deletedThrough ?? 0);
    // Nobody looks for unread messages in a chat that isn't listed.
    if (unreadCount > 0 && isRoom) await rooms.markRead(id, through);
    else if (unreadCount > 0) await api.selectConversation(id);
    // Only rooms have their pin behind a request, so other chats need none here.
    if (isRoom && pinned) await rooms.updatePreference(id, { pinned: false });
    hideChat(draftPrefix, chat, sequence, deletedThrough);
    onHidden?.();
  }
  // `hide` is called without an argument, which is what tells hiding from deleting.
  const hiding = useMutation(async () => hide(), {
    errors: { ...chatErrors, fallback: "assistantDrawer.recent.failed" },
    invalidates,
  });
  const deletion = useMutation(
    async () => {
      // The chat in the list may be behind, so the newest messages are loaded before the deletion
      // gets its limit.
      const { messages } = isRoom
        ? await rooms.load(locale, id, NEWEST_BEFORE, undefined, "GROUP", false, true)
        : await api.selectConversation(id, NEWEST_BEFORE);
      // The chat's own sequence is among the values because `Math.max` of no messages would be
      // -Infinity. With sequence 40 and messages up to 42 loaded, the chat is deleted through 42;
      // with none loaded, through 40.
      await hide(Math.max(sequence, ...messages.map((message) => message.sequence)));
    },
    {
      errors: { ...chatErrors, fallback: "assistantDrawer.recent.failed" },
      successMessage: t("assistantDrawer.recent.deleted"),
      invalidates,
    },
  );
  // Only hiding and deleting make the menu busy, not pinning or muting. A deletion starts after
  // the confirmation has resolved to true; otherwise nothing is sent.
  return (
    <ActionMenu name={title} size={size} className={className} busy={hiding.isPending || deletion.isPending}>
      <DropdownMenuItem icon={pinned ? PinOff : Pin} onSelect={() => prefer.mutate({ pinned: !pinned })}>
        {t(`groupChat.preference.${pinned ? "unpin" : "pin"}`)}
      </DropdownMenuItem>
      <DropdownMenuItem icon={muted ? Bell : BellOff} onSelect={() => prefer.mutate({ muted: !muted })}>
        {t(`groupChat.preference.${muted ? "unmute" : "mute"}`)}
      </DropdownMenuItem>
      <DropdownMenuItem icon={EyeOff} onSelect={() => hiding.mutate()}>
        {t("assistantDrawer.recent.hide")}
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem
        icon={Trash2}
        dangerous
        onSelect={() =>
          void confirm({
            title: t("assistantDrawer.recent.deleteTitle", { name: title }),
            description: t("assistantDrawer.recent.deleteDescription"),
            confirmLabel: t("common.delete"),
            dangerous: true,
          }).then((isConfirmed) => isConfirmed && deletion.mutate())
        }
      >
        {t("assistantDrawer.recent.delete")}
      </DropdownMenuItem>
    </ActionMenu>
  );
}
