import Ellipsis from "lucide-react/icons/ellipsis";
import type { ReactNode } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { ButtonProps } from "../buttons/Button.tsx";
import { cn } from "../cn.ts";
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from "./DropdownMenu.tsx";
import { Tooltip } from "./Tooltip.tsx";

interface ActionMenuProps extends Pick<ButtonProps, "size" | "busy" | "disabled" | "className"> {
  readonly label?: string;
  /** `DropdownMenuItem`s, the dangerous one last. */
  readonly children: ReactNode;
}

/** The "…" menu of a row, card or page. */
export function ActionMenu({ label, size = "compact", className, children, ...rest }: ActionMenuProps) {
  const t = useTranslate();
  const name = label ?? t("common.moreActions");
  return (
    <DropdownMenu>
      <Tooltip content={name}>
        <DropdownMenuTrigger
          icon={Ellipsis}
          size={size}
          aria-label={name}
          className={cn("text-muted hover:text-ink", className)}
          {...rest}
        />
      </Tooltip>
      <DropdownMenuContent align="end">{children}</DropdownMenuContent>
    </DropdownMenu>
  );
}
