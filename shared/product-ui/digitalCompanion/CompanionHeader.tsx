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
      className={cn("absolute bottom-1", isLarge ? "right-10 size-28" : "right-6 size-13")}
    />
    <div ref={toolbar} className="absolute top-1.5 right-1.5 flex" />
    <div className={cn("absolute bottom-3 left-4", isLarge ? "max-w-56" : "right-24")}>
      <h1 className="truncate text-base font-semibold">{name}</h1>
      <p className={cn("text-sm text-ink/80", isLarge ? "line-clamp-3" : "truncate")} title={says}>
        {says}
      </p>
    </div>
  </header>
);
