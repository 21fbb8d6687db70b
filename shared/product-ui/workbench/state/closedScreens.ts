/** By the scope of their memory: the screens that are closed, and still send what waits there. */
const closed = new Map<string, () => void>();

/** `end` is called once another screen of the scope opens, or its workspace is left. */
export function addClosedScreen(scope: string, end: () => void): void {
  endClosedScreen(scope);
  closed.set(scope, end);
}

export function endClosedScreen(scope: string): void {
  const end = closed.get(scope);
  closed.delete(scope);
  end?.();
}

/** Returns whether messages still wait there. */
export function endClosedScreens(): boolean {
  const scopes = [...closed.keys()];
  scopes.forEach(endClosedScreen);
  return scopes.length > 0;
}
