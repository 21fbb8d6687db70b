/** Runs `run` once for all the requests of an interval, at its end. */
export function oncePerInterval(run: () => void, intervalMs: number) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  function fire(): void {
    timer = undefined;
    run();
  }
  return {
    request: (): void => void (timer ??= setTimeout(fire, intervalMs)),
    cancel: (): void => clearTimeout(timer),
  };
}
