import { ProgressLine } from "../components/ProgressLine.tsx";
import { StartLayout } from "./StartLayout.tsx";

/**
 * Without a message it is the window's first picture, painted before any script has run. The message comes
 * late: on a quick start one wait follows another, and nobody could read what each is for.
 */
export function WaitingPage({ message }: { readonly message?: string }) {
  return (
    <StartLayout>
      <ProgressLine className="mt-5 w-32" />
      <p role="status" className="mt-4 text-muted animate-appear [animation-delay:500ms]">
        {message}
      </p>
    </StartLayout>
  );
}
