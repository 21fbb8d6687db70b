/** What a UUID is made from; either function serves. */
export interface RandomSource {
  readonly randomUUID?: () => string;
  readonly getRandomValues?: (bytes: Uint8Array<ArrayBuffer>) => unknown;
}

const platformSource: RandomSource = {
  // Pages that are not served securely have only the second.
  randomUUID: () => crypto.randomUUID(),
  getRandomValues: (bytes) => crypto.getRandomValues(bytes),
};

/** A random UUID of version 4. */
export function createClientUuid(source: RandomSource = platformSource): string {
  try {
    if (source.randomUUID) return source.randomUUID();
  } catch {
    // The bytes below serve as well.
  }
  if (!source.getRandomValues) throw new Error("CLIENT_SECURE_RANDOM_UNAVAILABLE");
  const bytes = new Uint8Array(16);
  source.getRandomValues(bytes);
  bytes[6] = ((bytes[6] ?? 0) & 0x0f) | 0x40;
  bytes[8] = ((bytes[8] ?? 0) & 0x3f) | 0x80;
  const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
