import { useRef, type KeyboardEvent, type ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { ListHeader } from "../components/layout/Page.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

export const MESSAGE_TABS = ["GROUP", "DIRECT", "WORKERS"] as const;
export type MessagesTab = (typeof MESSAGE_TABS)[number];

interface MessagesFrameProps {
  readonly tab: MessagesTab;
  readonly onTabChange: (tab: MessagesTab) => void;
  /** Unread messages by tab. */
  readonly counts: Partial<Record<MessagesTab, number>>;
  /** Beside the title. */
  readonly action: ReactNode;
  readonly list: ReactNode;
  /** A conversation is open: where there is room for only one of the two, it is shown. */
  readonly isOpen: boolean;
  readonly children: ReactNode;
}

const ROWS = "[data-chat-id]";

/** The chats beside the open one. Alt and ↑ or ↓ go from chat to chat, with Shift to the next unread one. */
export function MessagesFrame(props: MessagesFrameProps) {
  const { tab, onTabChange, counts, action, list, isOpen, children } = props;
  const t = useTranslate();
  const root = useRef<HTMLDivElement>(null);

  function onKeyDown(event: KeyboardEvent) {
    if (!event.altKey || event.ctrlKey || event.metaKey || !/^Arrow(?:Up|Down)$/.test(event.key)) return;
    const rows = [...(root.current?.querySelectorAll<HTMLElement>(ROWS) ?? [])];
    const current = rows.findIndex((row) => row.ariaCurrent === "true");
    const isDown = event.key === "ArrowDown";
    const ahead = isDown ? rows.slice(current + 1) : rows.slice(0, Math.max(0, current)).toReversed();
    const next = event.shiftKey ? ahead.find((row) => row.querySelector("[data-unread]")) : ahead[0];
    event.preventDefault();
    next?.scrollIntoView({ block: "nearest" });
    next?.click();
  }

  return (
    <div ref={root} data-slot="page" className="@container/chats flex h-full min-h-0" onKeyDown={onKeyDown}>
      <div
        className={cn(
          "flex w-full shrink-0 flex-col border-line @min-[640px]/chats:w-70 @min-[640px]/chats:border-r",
          isOpen && "@max-[640px]/chats:hidden",
        )}
      >
        <ListHeader title={t("nav.groupChat")} action={action} />
        <Tabs
          aria-label={t("nav.groupChat")}
          listClassName="px-2"
          value={tab}
          onValueChange={onTabChange}
          tabs={MESSAGE_TABS.map((value) => ({
            value,
            label: t(`groupChat.tab.${value}`),
            count: counts[value] || undefined,
          }))}
        >
          {list}
        </Tabs>
      </div>
      <div className={cn("flex min-w-0 grow flex-col", !isOpen && "@max-[640px]/chats:hidden")}>
        {children}
      </div>
    </div>
  );
}
