let running = 0;

/** Whether files that were chosen aren't there yet. What is sent now would go without them. */
export const isCopyingFiles = (): boolean => running > 0;

export function whileCopying<Result>(copying: Promise<Result>): Promise<Result> {
  running += 1;
  return copying.finally(() => (running -= 1));
}
