/*
 * Previews the companion over a landscape, with its name, mission and figure, and puts the desktop
 * switch beneath. It keeps no state: what it shows comes from `companion`, and the switch only
 * reports the wanted position. The badge beside the switch follows the same `enabled` value, so
 * the two agree.
 */
import Lock from "lucide-react/icons/lock";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DigitalCompanionAvatar } from "../DigitalCompanionAvatar.tsx";
import { Landscape } from "../Landscape.tsx";
import type { CompanionConfiguration } from "./useCompanionDraft.ts";

interface CompanionCardProps {
  /**
   * CompanionForm passes its draft here, so the card follows the typing before anything is saved.
   */
  readonly companion: CompanionConfiguration;
  readonly busy: boolean;
  /**
   * The switch is controlled: it moves when a new `companion.enabled` comes back, not by itself.
   */
  readonly onEnabledChange: (enabled: boolean) => void;
}

/** How the companion will be, and whether it stands on the desktop. */
export function CompanionCard({ companion, busy, onEnabledChange }: CompanionCardProps) {
  const t = useTranslate();
  // Name and mission are trimmed before their fallbacks apply, so a name of three blanks shows the
  // default name, not an empty heading.
  const { avatar, name, mission, enabled } = companion;
  // The landscape is absolutely positioned. Text and figure are `relative` and come later, so they
  // paint over it; without that they would lie beneath.
  return (
    <section
      aria-label={t("desktop.digitalCompanion.showOnDesktop")}
      className="shrink-0 overflow-hidden rounded-lg border border-line"
    >
      <div className="relative flex items-end gap-5 pt-4 pr-10 pl-5">
        <Landscape className="absolute inset-0 size-full" />
        <div className="relative min-w-0 grow self-start pb-4">
          <Badge icon={Lock}>{t("desktop.digitalCompanion.privateScope")}</Badge>
          <h2 className="mt-1.5 truncate text-lg font-semibold">
            {name.trim() || t("desktop.digitalCompanion.defaultName")}
          </h2>
          <p className="line-clamp-2 max-w-96">
            {mission.trim() || t("desktop.digitalCompanion.defaultMission")}
          </p>
        </div>
        <DigitalCompanionAvatar avatar={avatar} className="relative mb-1 size-32" />
      </div>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2 border-t border-line bg-surface px-5 py-3">
        <div className="min-w-0 grow basis-48">
          <p className="font-medium">{t("desktop.digitalCompanion.showOnDesktop")}</p>
          <p className="text-sm text-muted">{t("desktop.digitalCompanion.showOnDesktopHint")}</p>
        </div>
        <Badge dot tone={enabled ? "success" : "neutral"}>
          {t(`desktop.digitalCompanion.${enabled ? "previewOnline" : "previewOffline"}`)}
        </Badge>
        <Switch
          aria-label={t("desktop.digitalCompanion.showOnDesktop")}
          checked={enabled}
          disabled={busy}
          onCheckedChange={onEnabledChange}
        />
      </div>
    </section>
  );
}
