import type { ReactNode } from "react";
import { cn } from "../cn.ts";

interface ActionsProps {
  readonly className?: string;
  readonly children: ReactNode;
}

/** The buttons at the end of a dialog or form; the one that goes on stands last. */
export const Actions = ({ className, children }: ActionsProps) => (
  <div className={cn("mt-6 flex flex-wrap justify-end gap-2", className)}>{children}</div>
);
