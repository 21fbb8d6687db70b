import type { ReactNode } from "react";
import { Spinner } from "./Spinner.tsx";

interface LoadingStateProps {
  readonly message: string;
  /** What the user can do when it doesn't come, like a button to try again; nothing turns then. */
  readonly action?: ReactNode;
}

/** Fills a page or a pane until its content is there. It appears late enough not to flash. */
export function LoadingState({ message, action }: LoadingStateProps) {
  return (
    <div
      data-slot="loading-state"
      aria-busy={action === undefined}
      className="flex h-full flex-col items-center justify-center gap-4 p-8 text-center text-muted animate-appear [animation-delay:200ms]"
    >
      {action === undefined && <Spinner className="size-5" />}
      <p role="status">{message}</p>
      {action}
    </div>
  );
}
