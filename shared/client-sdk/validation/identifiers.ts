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
  return uuidOf(bytes);
}

/** The UUID of version 4 that the first 16 bytes make. */
export function uuidOf(bytes: Uint8Array): string {
  const own = new Uint8Array(bytes.subarray(0, 16));
  own[6] = ((own[6] ?? 0) & 0x0f) | 0x40;
  own[8] = ((own[8] ?? 0) & 0x3f) | 0x80;
  const digits = Array.from(own, (byte) => byte.toString(16).padStart(2, "0")).join("");
  return digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");
}
