/*
 * A menu of the editions written so far, grouped by day, whose button names the one on show.
 * Editions come from the archive and the current choice from the home page's brief view; picking
 * one closes the menu, goes to the today section and changes that view.
 */
import ChevronDown from "lucide-react/icons/chevron-down";
import Newspaper from "lucide-react/icons/newspaper";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { decorativeIcon } from "../../components/icon.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useTodayHome } from "../context.ts";
import type { TodayBriefSlot } from "../types.ts";
import { useBriefArchive, useShownBrief } from "./useBrief.ts";

/** The editions by day; each can be read again. */
export function EditionsMenu({ source: { archive } }: { readonly source: TodayBriefSlot }) {
  const t = useTranslate();
  const format = useFormat();
  const { briefView, openBrief, openSection } = useTodayHome();
  const [isOpen, setOpen] = useState(false);
  const { editions = [] } = useBriefArchive(archive);
  const { edition: shown } = useShownBrief(archive, briefView);
  // Nothing to choose from before the first edition. The return stands after all hooks, which have
  // to run in the same order on each render.
  if (editions.length === 0) return undefined;
  // Groups keep the order in which their days first appear, so the days follow the order of the
  // archive's list.
  const days = Map.groupBy(editions, ({ localDate }) => localDate);
  // Relies on the list being newest first.
  const [latest] = editions;
  // With no edition on show the button names the latest one; "welcome" is only a last resort for
  // the types, since the list isn't empty here.
  const label = t(`todayBrief.${(shown ?? latest)?.kind ?? "welcome"}`);
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <Button tone="ghost" className="font-normal" aria-label={`${label} · ${t("todayBrief.editions")}`}>
          {decorativeIcon(Newspaper)}
          {label}
          {decorativeIcon(ChevronDown, "text-muted")}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={t("todayBrief.editions")} className="w-80 overflow-y-auto">
        <ol data-slot="brief-archive" className="grid grid-cols-1 gap-3">
          {Array.from(days, ([day, ofDay]) => (
            <li key={day}>
              <h3 className="px-2 text-sm text-muted">
                {format.date(`${day}T12:00:00Z`, {
                  month: "long",
                  day: "numeric",
                  weekday: "long",
                  timeZone: "UTC",
                })}
              </h3>
              <ul>
                {ofDay.map(({ id, kind, narrative }) => (
                  <li key={id}>
                    <button
                      type="button"
                      aria-current={id === shown?.id}
                      className={cn(
                        "flex min-h-8 w-full items-baseline gap-2 rounded-sm px-2 py-1 text-left hover:bg-fill",
                        id === shown?.id && "bg-accent-soft",
                      )}
                      onClick={() => {
                        setOpen(false);
                        openSection("today");
                        // The latest edition is asked for by no id, just as the heading's link
                        // back to it does, so the view isn't pinned to that id. Leaving out cardId
                        // also closes any open evidence.
                        openBrief({ editionId: id === latest?.id ? undefined : id });
                      }}
                    >
                      <span className="shrink-0 font-medium">{t(`todayBrief.${kind}`)}</span>
                      <span className="min-w-0 truncate text-sm text-muted">{narrative.cards[0]?.title}</span>
                    </button>
                  </li>
                ))}
              </ul>
            </li>
          ))}
        </ol>
      </PopoverContent>
    </Popover>
  );
}
