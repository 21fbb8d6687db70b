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
    {/* A note that leaves too little room stands below. */}
    <span className="flex min-w-0 grow flex-wrap items-center gap-x-2">
      <span className="min-w-0 grow basis-36">{children}</span>
      {note !== undefined ? (
        <span className="text-muted">{note}</span>
      ) : (
        action && (
          <TextButton disabled={action.busy} onClick={action.onPress}>
            {action.label}
          </TextButton>
        )
      )}
    </span>
  </div>
);
