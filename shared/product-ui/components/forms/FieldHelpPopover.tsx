/*
 * A small ghost button that opens a popover with help for one field. The field's label goes into a
 * translated phrase, which names both the button and the popover for screen readers, as the icon
 * itself is hidden from them.
 */
import CircleHelp from "lucide-react/icons/circle-question-mark";
import type { ReactNode } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Button } from "../buttons/Button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../overlays/Popover.tsx";

interface FieldHelpPopoverProps {
  /** The field's. */
  readonly label: string;
  /**
   * Mounted inside the popover's content, which sets its width and text size.
   */
  readonly content: ReactNode;
}

export function FieldHelpPopover({ label, content }: FieldHelpPopoverProps) {
  const name = useTranslate()("common.fieldHelp", { field: label });
  return (
    <Popover>
      <PopoverTrigger>
        <Button iconOnly tone="ghost" size="compact" aria-label={name} className="text-muted">
          <CircleHelp aria-hidden="true" size={14} />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="bottom"
        align="start"
        aria-label={name}
        className="w-72 max-w-[calc(100vw-2rem)] text-sm"
      >
        {content}
      </PopoverContent>
    </Popover>
  );
}
