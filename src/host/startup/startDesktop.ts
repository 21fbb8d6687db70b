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

/** Keeps the given order, except that each step comes behind those of the list that it names in `after`. */
export function orderSteps(steps: readonly StartStep[]): StartStep[] {
  const ordered = new Set<StartStep>();
  function add(step: StartStep): void {
    if (ordered.has(step) || !steps.includes(step)) return;
    for (const earlier of step.after ?? []) {
      if (earlier.afterWindow && !step.afterWindow) throw new Error(`START_STEP_ORDER_INVALID:${step.name}`);
      add(earlier);
    }
    ordered.add(step);
  }
  for (const step of steps) add(step);
  return [...ordered];
}
