import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { DigitalCompanionAvatar } from "./DigitalCompanionAvatar.tsx";
import { usePetGestures, type PetActions } from "./usePetGestures.ts";

interface CompanionFigureProps extends PetActions {
  readonly avatar: DigitalPartnerAvatar;
  readonly name: string;
}

/**
 * The companion as it stands on the desktop, in a window that shows nothing else. It is small and keeps to the window's
 * upper right, as what people write in and click on most often lies at the bottom of their pages.
 */
export function CompanionFigure({ avatar, name, ...actions }: CompanionFigureProps) {
  const t = useTranslate();
  return (
    <button
      type="button"
      aria-label={t("desktop.digitalCompanion.openChatWith", { name })}
      className="group flex h-dvh w-dvw touch-none items-start justify-end overflow-hidden outline-none select-none"
      {...usePetGestures(actions)}
    >
      <span className="flex flex-col items-center">
        <DigitalCompanionAvatar
          avatar={avatar}
          className="size-18 transition-transform group-active:scale-95 motion-reduce:transition-none"
        />
        <span className="-mt-1.5 max-w-24 truncate rounded-full border border-line bg-surface px-2 text-xs font-medium group-focus-visible:border-accent-ink">
          {name}
        </span>
      </span>
    </button>
  );
}
