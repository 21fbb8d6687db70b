import type { ReactNode } from "react";
import { ProgressLine } from "../components/feedback/ProgressLine.tsx";
import { StartLayout } from "./StartLayout.tsx";

interface WaitingPageProps {
  /** In the window's first picture. */
  readonly isDrawnBeforeScripts?: boolean;
  readonly message?: string;
  /** Ways out of a wait that can be long. */
  readonly children?: ReactNode;
}

/**
 * The message comes late: on a quick start one wait follows another, and nobody could read what each is for.
 */
export function WaitingPage({ isDrawnBeforeScripts, message, children }: WaitingPageProps) {
  return (
    <StartLayout isDrawnBeforeScripts={isDrawnBeforeScripts}>
      <ProgressLine className="mt-5 w-32" />
      <p role="status" className="mt-4 text-muted animate-appear [animation-delay:500ms]">
        {message}
      </p>
      {children && <div className="mt-5 flex gap-3 animate-appear [animation-delay:2s]">{children}</div>}
    </StartLayout>
  );
}
