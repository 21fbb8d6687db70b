/*
 * Draws the notification button of the rail, with its unread count, and opens the notification
 * panel beside it in a popover. The open state is held here, so that the panel can close the
 * popover from within.
 */
import { Popover, PopoverContent, PopoverTrigger } from "@corvane/product-ui/components/overlays/Popover.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { RailButton } from "@corvane/product-ui/shell/RailButton.tsx";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import Bell from "lucide-react/icons/bell";
import { useState } from "react";
import { useShellState } from "../shell/context.ts";

/**
 * The dynamic import keeps the panel's code out of the button's own module.
 */
const Panel = lazyScreen(
  async () => (await import("./NotificationCenterPage.tsx")).NotificationCenterPanel,
  null,
);

export function NotificationButton() {
  const t = useTranslate();
  // Notices sets this badge, so the button needs no query of its own.
  const count = useShellState().badges.notifications;
  const [open, setOpen] = useState(false);
  const title = t("nav.notifications");
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger>
        <RailButton icon={Bell} label={title} count={count} />
      </PopoverTrigger>
      <PopoverContent
        aria-label={title}
        side="right"
        align="end"
        sideOffset={12}
        className="flex h-140 w-120 flex-col p-0"
      >
        <Panel onClose={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  );
}
