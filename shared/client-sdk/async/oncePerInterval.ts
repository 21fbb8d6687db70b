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

const BURST_REQUESTS = 10;
const LONGEST_BURST_MS = 2000;

/** As `oncePerInterval`, but while requests pour in, as after an import, they are joined for up to two seconds. */
export function oncePerBurst(run: () => void, intervalMs: number) {
  let requests = 0;
  let waitedMs = 0;
  function end(): void {
    const isBurst = requests > BURST_REQUESTS;
    requests = 0;
    waitedMs += intervalMs;
    if (isBurst && waitedMs < LONGEST_BURST_MS) return interval.request();
    waitedMs = 0;
    run();
  }
  const interval = oncePerInterval(end, intervalMs);
  return {
    request: (): void => {
      requests += 1;
      interval.request();
    },
    cancel: interval.cancel,
  };
}
