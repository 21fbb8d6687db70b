/*
 * Toggles the messages drawer from the rail. The unread count is taken from the shell's badge,
 * where `UnreadMessages` puts it, so it isn't worked out twice.
 */
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { RailButton } from "@corvane/product-ui/shell/RailButton.tsx";
import MessagesSquare from "lucide-react/icons/messages-square";
import { useShellState } from "../../shell/context.ts";
import { useChatDrawer } from "./drawerState.ts";

export function ChatDrawerButton() {
  const t = useTranslate();
  // Opening by this button also sets `isChosen`, which the panel turns into keyboard focus;
  // closing clears it.
  const [{ isOpen }, change] = useChatDrawer();
  const count = useShellState().badges.groupChat ?? 0;
  return (
    <RailButton
      icon={MessagesSquare}
      label={t("assistantDrawer.title")}
      count={count}
      aria-expanded={isOpen}
      onClick={() => change({ isOpen: !isOpen, isChosen: !isOpen })}
    />
  );
}
