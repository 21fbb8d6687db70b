const KEY = /^[\p{L}\p{N}][\p{L}\p{N}._:-]{1,119}$/u;

/** The form in which the topics of facts are compared; empty for an invalid one. */
export function normalizeMemoryKey(text: string): string {
  const key = text.trim().replace(/\s+/g, "_").toLowerCase();
  return KEY.test(key) ? key : "";
}
