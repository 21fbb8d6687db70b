import Ellipsis from "lucide-react/icons/ellipsis";
import * as Menu from "radix-ui/dropdown-menu";
import { use, useId, useState, type KeyboardEvent, type PointerEvent, type ReactNode } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { ButtonProps } from "../buttons/Button.tsx";
import { IconButton } from "../buttons/IconButton.tsx";
import { RowNameContext } from "../lists/rowName.ts";
import { Anchor } from "./Anchor.tsx";
import { DropdownMenu, DropdownMenuContent } from "./DropdownMenu.tsx";

interface ActionMenuProps extends Pick<ButtonProps, "size" | "busy" | "disabled" | "className"> {
  readonly label?: string;
  /** What it acts on, for a row or card among others. In a `DataTable` the row's name is known. */
  readonly name?: string;
  /** `DropdownMenuItem`s, the dangerous one last. */
  readonly children: ReactNode;
}

/** The "…" menu of a row, card or page. Lists have many, so until its first use it is no more than its button. */
export function ActionMenu({ label, name, size = "compact", children, ...rest }: ActionMenuProps) {
  const t = useTranslate();
  const id = useId();
  const text = label ?? t("common.moreActions");
  const rowName = use(RowNameContext);
  const isNamedByRow = rowName !== undefined && label === undefined && name === undefined;
  const [trigger, setTrigger] = useState<Element>();
  const [isOpen, setOpen] = useState(false);
  const toggle = (event: PointerEvent | KeyboardEvent) => {
    setTrigger(event.currentTarget);
    setOpen(!isOpen);
    // The menu takes the focus.
    if (!isOpen) event.preventDefault();
  };
  return (
    <>
      <IconButton
        id={id}
        data-slot="dropdown-menu-trigger"
        data-state={isOpen ? "open" : "closed"}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        icon={Ellipsis}
        size={size}
        label={text}
        {...(name !== undefined && { "aria-label": `${text} ${name}` })}
        aria-labelledby={isNamedByRow ? `${id} ${rowName}` : undefined}
        // The menu only puts the focus on its first item for keys that it has heard itself.
        onFocus={(event) => setTrigger(event.currentTarget)}
        onPointerDown={(event) => event.button === 0 && !event.ctrlKey && toggle(event)}
        onKeyDown={(event) => ["Enter", " ", "ArrowDown"].includes(event.key) && toggle(event)}
        {...rest}
      />
      {trigger && (
        <DropdownMenu open={isOpen} onOpenChange={setOpen}>
          <Menu.Trigger asChild>
            <Anchor trigger={trigger} />
          </Menu.Trigger>
          <DropdownMenuContent align="end" aria-labelledby={id}>
            {children}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </>
  );
}
