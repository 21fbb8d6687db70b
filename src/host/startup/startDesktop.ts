import type { DesktopHost, StartStep } from "./host.ts";
import { steps } from "./steps.ts";

/** Builds the application; ends early, and cleanly, when a quit comes before it is complete. */
export async function startDesktop(host: DesktopHost, list: readonly StartStep[] = steps): Promise<void> {
  for (const step of list) {
    if (host.quitRequested) return;
    try {
      await step.run(host);
    } catch (failure) {
      if (step.contain) step.contain(failure);
      else if (!host.quitRequested) throw failure;
    }
  }
}
