import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { ReactNode, Ref } from "react";
import { cn } from "../components/cn.ts";
import { DigitalCompanionAvatar } from "./DigitalCompanionAvatar.tsx";
import { Landscape } from "./Landscape.tsx";

interface CompanionPanelProps {
  readonly avatar: DigitalPartnerAvatar;
  readonly name: ReactNode;
  /** What it is doing, what comes next, or what the conversation is about. */
  readonly says: string;
  /** There is room for a large picture, as nothing has been said yet. */
  readonly isLarge: boolean;
  readonly landscape?: number | undefined;
  /** Where the conversation puts its buttons, or the buttons themselves. */
  readonly toolbar?: Ref<HTMLDivElement>;
  readonly buttons?: ReactNode;
  readonly className?: string;
  /** The conversation, which fills the rest. */
  readonly children: ReactNode;
}

/** The companion in its landscape, above its conversation: a window of its own, or a column of the home page. */
export const CompanionPanel = ({
  avatar,
  name,
  says,
  isLarge,
  landscape,
  toolbar,
  buttons,
  className,
  children,
}: CompanionPanelProps) => (
  <div className={cn("flex min-h-0 flex-col bg-surface", className)}>
    <header
      className={cn(
        "relative shrink-0 overflow-hidden",
        // In a low picture the sun would stand behind a window's many buttons.
        isLarge ? "h-42" : "h-24 [&:has(button~button~button)_[data-light]]:invisible",
      )}
    >
      <Landscape variant={landscape} className="absolute inset-0" />
      <DigitalCompanionAvatar
        avatar={avatar}
        className={cn("absolute bottom-1", isLarge ? "right-7 size-28" : "right-6 size-13")}
      />
      <div className="relative flex h-11 items-center gap-2 pr-1.5 pl-4">
        <h2 className="min-w-0 grow truncate text-base font-semibold">{name}</h2>
        <div ref={toolbar} className="flex shrink-0">
          {buttons}
        </div>
      </div>
      <p
        title={says}
        className={cn(
          "relative pl-4",
          isLarge ? "line-clamp-4 max-w-[55%] pt-2" : "truncate pr-24 text-sm text-muted",
        )}
      >
        {says}
      </p>
    </header>
    <div className="relative flex min-h-0 grow flex-col">{children}</div>
  </div>
);
