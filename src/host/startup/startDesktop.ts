import type { DesktopHost, StartStep } from "../lifecycle/host.ts";

/** Builds the application; ends early, and cleanly, when a quit comes before it is complete. */
export async function startDesktop(host: DesktopHost, steps: readonly StartStep[]): Promise<void> {
  for (const step of steps) {
    if (host.quitRequested) return;
    try {
      await step.run(host);
    } catch (failure) {
      if (step.contain) step.contain(failure);
      else if (!host.quitRequested) throw failure;
    }
  }
}
