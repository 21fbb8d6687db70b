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

/** Takes another place's zone for all that this process does, and for the programs that it starts. */
export function workInTimeZone(timeZone: string): void {
  // There, programs read the variable in their own ways, and mostly as UTC.
  if (process.platform === "win32") followTimeZone(timeZone);
  else process.env.TZ = timeZone;
}
