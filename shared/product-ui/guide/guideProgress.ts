/** The guide starts in the workbench and goes on in the collaboration space. */
export const FIRST_COLLABORATION_STEP = 9;
/** With it the member has answered the guide. Those that follow explain the home. */
export const LAST_GUIDE_STEP = 15;
export const FIRST_HOME_STEP = 16;
export const LAST_HOME_STEP = 17;

const storageKey = (scope: string) => `corvane:first-run-guide:${scope}`;

export const firstRunGuideScope = (actorId: string, workspaceId: string): string =>
  `desktop:${actorId}:${workspaceId}`;

export function readLocalWorkbenchFirstRunGuideStep(scope: string): number | undefined {
  const step = Number(localStorage.getItem(storageKey(scope)));
  return Number.isInteger(step) && step >= 1 && step <= LAST_HOME_STEP ? step : undefined;
}

/** The step of the home that waits for the member, who may have left the window in the middle of it. */
export function todayHomeFirstRunGuideStep(scope: string): number | undefined {
  const step = readLocalWorkbenchFirstRunGuideStep(scope) ?? 0;
  return step >= FIRST_HOME_STEP ? step : undefined;
}

/** Without a step, forgets the progress. */
export function persistLocalWorkbenchFirstRunGuideStep(scope: string, step: number | undefined): void {
  if (step === undefined) localStorage.removeItem(storageKey(scope));
  else localStorage.setItem(storageKey(scope), String(step));
}
