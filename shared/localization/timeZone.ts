const CHECK_MS = 1000;

let known = { timeZone: "", at: -Infinity };

/** The system's time zone, which changes when people travel. Reading it costs as much as a formatter. */
export function systemTimeZone(): string {
  const now = Date.now();
  if (Math.abs(now - known.at) >= CHECK_MS)
    known = { timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone, at: now };
  return known.timeZone;
}
