/** 32-bit FNV-1a: short and the same everywhere, but no proof against whoever wants two texts to match. */
export function fingerprint(text: string): string {
  let hash = 2166136261;
  for (const character of text) hash = Math.imul(hash ^ character.charCodeAt(0), 16777619);
  return (hash >>> 0).toString(16);
}
