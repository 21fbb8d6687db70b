import type { DigitalPartnerAvatar } from "@corvane/client-sdk/agents/digitalPartner.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { DigitalCompanionAvatar } from "./DigitalCompanionAvatar.tsx";
import { usePetGestures, type PetActions } from "./usePetGestures.ts";

interface CompanionFigureProps extends PetActions {
  readonly avatar: DigitalPartnerAvatar;
  readonly name: string;
}

/** The companion as it stands on the desktop, in a window that shows nothing else. */
export function CompanionFigure({ avatar, name, ...actions }: CompanionFigureProps) {
  const t = useTranslate();
  return (
    <button
      type="button"
      aria-label={t("desktop.digitalCompanion.openChatWith", { name })}
      className="group flex h-dvh w-dvw touch-none flex-col items-center justify-end overflow-hidden outline-none select-none"
      {...usePetGestures(actions)}
    >
      <DigitalCompanionAvatar
        avatar={avatar}
        // An ordinary window has less room, below its title bar.
        className="size-36 min-h-0 shrink transition-transform group-active:scale-95 motion-reduce:transition-none"
      />
      <span className="-mt-1 mb-1 max-w-35 shrink-0 truncate rounded-full border border-line bg-surface px-2.5 py-0.5 text-sm font-medium group-focus-visible:border-accent-ink">
        {name}
      </span>
    </button>
  );
}
