import type { ReactNode } from "react";
import { TextButton } from "../buttons/TextButton.tsx";
import { decorativeIcon, type Icon } from "../icon.tsx";

interface DoneRowProps {
  readonly icon: Icon;
  readonly children: ReactNode;
  /** Takes it back. */
  readonly action?:
    | { readonly label: string; readonly onPress: () => void; readonly busy: boolean }
    | undefined;
  /** In place of the action, once that has been done. */
  readonly note?: string | undefined;
}

/** Something that was done for the user, who can take it back. */
export const DoneRow = ({ icon, children, action, note }: DoneRowProps) => (
  <div
    data-slot="done-row"
    className="my-1.5 flex min-h-9 items-center gap-2 rounded-md border border-line px-2.5 py-1.5 text-sm"
  >
    {decorativeIcon(icon, "text-accent-ink")}
    <span className="min-w-0 grow">{children}</span>
    {note !== undefined ? (
      <span className="shrink-0 text-muted">{note}</span>
    ) : (
      action && (
        <TextButton className="shrink-0" disabled={action.busy} onClick={action.onPress}>
          {action.label}
        </TextButton>
      )
    )}
  </div>
);
