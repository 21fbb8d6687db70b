import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { Ref } from "react";
import { cn } from "../components/cn.ts";
import { DigitalCompanionAvatar } from "./DigitalCompanionAvatar.tsx";
import { Landscape } from "./Landscape.tsx";

interface CompanionHeaderProps {
  readonly avatar: DigitalPartnerAvatar;
  readonly name: string;
  /** What it is doing, or what the conversation is about. */
  readonly says: string;
  /** There is room for a large picture, as nothing has been said yet. */
  readonly isLarge: boolean;
  /** Where the conversation puts its buttons. */
  readonly toolbar: Ref<HTMLDivElement>;
}

/** The companion in its landscape, above its conversation. */
export const CompanionHeader = ({ avatar, name, says, isLarge, toolbar }: CompanionHeaderProps) => (
  <header className={cn("relative shrink-0 overflow-hidden", isLarge ? "h-42" : "h-24")}>
    <Landscape className="absolute inset-0 size-full" />
    <DigitalCompanionAvatar
      avatar={avatar}
      className={cn("absolute bottom-1", isLarge ? "right-7 size-28" : "right-6 size-13")}
    />
    <div className="relative flex h-11 items-center gap-2 pr-1.5 pl-4">
      <h1 className="min-w-0 grow truncate text-base font-semibold">{name}</h1>
      <div ref={toolbar} className="flex shrink-0" />
    </div>
    <p
      title={says}
      className={cn(
        "relative pl-4",
        isLarge ? "line-clamp-4 max-w-64 pt-2" : "truncate pr-24 text-sm text-muted",
      )}
    >
      {says}
    </p>
  </header>
);
