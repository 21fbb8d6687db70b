/** In the order in which a Mac writes them. */
const MAC_SIGNS = [
  ["Alt", "⌥"],
  ["Shift", "⇧"],
  ["Ctrl", "⌘"],
] as const;

const isOnMac = () => navigator.userAgent.includes("Mac");

/** "Ctrl+Shift+Z" as the user's keyboard has it: "⇧⌘Z" on a Mac. */
export function shortcutName(keys: string, isMac = isOnMac()): string {
  if (!isMac) return keys;
  const names = keys.split("+");
  const signs = MAC_SIGNS.flatMap(([name, sign]) => (names.includes(name) ? sign : []));
  return [...signs, names.at(-1)].join("");
}

/** The same for `aria-keyshortcuts`. */
export const ariaShortcut = (keys: string, isMac = isOnMac()): string =>
  keys.replace("Ctrl", isMac ? "Meta" : "Control");
