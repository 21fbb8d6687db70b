/** A graph without the entries that hold no value, which its reader would count as keys. */
export function omitUndefinedGraphFields(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(omitUndefinedGraphFields);
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, entry]) => entry !== undefined)
      .map(([key, entry]) => [key, omitUndefinedGraphFields(entry)]),
  );
}
