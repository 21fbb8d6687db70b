/*
 * Renders a button for the window's rail and the popover it opens, which tells about the update
 * and offers the next step beside a way to the details. The button is there whatever the stage, so
 * it is the caller who decides when to render it. Only the open state is kept here; the rest is
 * read from the model at each render, so an open popover follows the update as it goes on.
 */
import CircleArrowDown from "lucide-react/icons/circle-arrow-down";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../components/overlays/Popover.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { RailButton } from "../shell/RailButton.tsx";
import { nextUpdateAction, type ProductUpdateModel, type UpdateAction } from "./model.ts";
import { UpdateProgress } from "./UpdateProgress.tsx";

interface ProductDesktopUpdatePopoverProps {
  readonly busy: boolean;
  readonly model: ProductUpdateModel;
  readonly onAction: (action: UpdateAction) => void;
  /**
   * Called once the popover has been told to close.
   */
  readonly onOpenDetails: () => void;
}

/** The window's entry for an update that waits, with what is new and the next step. */
export function ProductDesktopUpdatePopover({
  busy,
  model,
  onAction,
  onOpenDetails,
}: ProductDesktopUpdatePopoverProps) {
  const t = useTranslate();
  // Held here because the details button has to close the popover, too. The button for the next
  // step leaves it open, so that the progress shows in the same place.
  const [open, setOpen] = useState(false);
  // While a step runs there is no next action: its button goes and `UpdateProgress` appears
  // instead.
  const next = nextUpdateAction(model);
  const notes = model.latestReleaseNotes;
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger>
        <RailButton
          icon={CircleArrowDown}
          label={model.title}
          className="text-accent-ink hover:text-accent-ink"
        />
      </PopoverTrigger>
      <PopoverContent aria-label={model.title} side="right" align="end" sideOffset={12} className="w-84 p-4">
        <p className="font-semibold">{model.title}</p>
        <p className="mt-0.5 text-muted">{model.description}</p>
        <UpdateProgress model={model} />
        {notes && (
          <div className="mt-3 rounded-md bg-fill px-3 py-2.5">
            <p className="font-medium">{notes.title}</p>
            <p className="mt-0.5 line-clamp-4 whitespace-pre-wrap">{notes.summary}</p>
          </div>
        )}
        <div className="mt-4 flex flex-wrap justify-end gap-2">
          <Button
            tone="ghost"
            onClick={() => {
              // The open state is controlled, so without this line it would stay true after the
              // click.
              setOpen(false);
              onOpenDetails();
            }}
          >
            {t("desktop.settings.updateAction.details")}
          </Button>
          {next && (
            <Button tone="primary" busy={busy} onClick={() => onAction(next)}>
              {t(`desktop.settings.updateAction.${next}`)}
            </Button>
          )}
        </div>
      </PopoverContent>
    </Popover>
  );
}
