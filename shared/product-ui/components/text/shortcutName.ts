/** In the order in which a Mac writes them. */
const MAC_SIGNS = [
  ["Alt", "⌥"],
  ["Shift", "⇧"],
  ["Ctrl", "⌘"],
] as const;

/** "Ctrl+Shift+Z" as the user's keyboard has it: "⇧⌘Z" on a Mac. */
export function shortcutName(keys: string, isMac = navigator.userAgent.includes("Mac")): string {
  if (!isMac) return keys;
  const names = keys.split("+");
  const signs = MAC_SIGNS.flatMap(([name, sign]) => (names.includes(name) ? sign : []));
  return [...signs, names.at(-1)].join("");
}
