/**
 * Node reads the system's time zone only at its start. Setting the variable makes it look again, and on Windows stay
 * with this one; what stood there comes back at once, so that no program started later keeps a zone that the user has
 * left.
 */
export function followTimeZone(timeZone: string): void {
  const { TZ: before } = process.env;
  process.env.TZ = timeZone;
  if (before === undefined) delete process.env.TZ;
  else process.env.TZ = before;
}
