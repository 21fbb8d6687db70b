const CHECK_MS = 1000;

/** A page's first formatter takes as long as its first answer from the host; this takes no time. */
function readTimeZone(): string {
  const { Temporal: clock } = globalThis as { Temporal?: { readonly Now: { timeZoneId(): string } } };
  const name = clock?.Now.timeZoneId();
  // Older browsers don't have it, and some zones it names by their offset, which few take for a zone.
  return name && /^[A-Z]/.test(name) ? name : Intl.DateTimeFormat().resolvedOptions().timeZone;
}

let known = { timeZone: "", at: -Infinity };

/** The system's time zone, which changes when people travel. */
export function systemTimeZone(): string {
  const now = Date.now();
  if (Math.abs(now - known.at) >= CHECK_MS) known = { timeZone: readTimeZone(), at: now };
  return known.timeZone;
}
