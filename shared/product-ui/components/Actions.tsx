import type { ReactNode } from "react";

interface ActionsProps {
  readonly className?: string;
  readonly children: ReactNode;
}

/** The buttons at the end of a dialog or form; the one that goes on stands last. */
export const Actions = ({ className = "", children }: ActionsProps) => (
  <div className={`mt-6 flex flex-wrap justify-end gap-2.5 ${className}`}>{children}</div>
);
