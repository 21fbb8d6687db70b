/** A name with a line break would pass for two. */
export const visibleName = (name: string): string =>
  /[\p{Cc}\u2028\u2029]/u.test(name) ? JSON.stringify(name) : name;
