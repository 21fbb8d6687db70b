import type { KeyInput } from "../../interface.ts";

/** Keys with a name instead of a character. */
const namedKeys = [
  "Enter Tab Escape Backspace Delete Insert ContextMenu PrintScreen Pause",
  "ArrowUp ArrowDown ArrowLeft ArrowRight Home End PageUp PageDown",
  "BrowserBack BrowserForward BrowserRefresh BrowserHome BrowserSearch",
  "F1 F2 F3 F4 F5 F6 F7 F8 F9 F10 F11 F12",
].flatMap((line) => line.split(" "));

const characters = Array.from({ length: 0x7f - 0x20 }, (_, index) => String.fromCharCode(0x20 + index));

/** One name for each combination of a key with its modifiers; a letter's case is left to Shift and Caps Lock. */
export function combinationName({ type, key, control, meta, alt, shift }: KeyInput): string {
  const flags = [control, meta, alt, shift].map((pressed) => (pressed ? "+" : "-")).join("");
  return `${type} ${flags} ${key.length === 1 ? key.toLowerCase() : key}`;
}

/**
 * The combinations that match the predicate. The page needs them in advance: a key event cannot wait for the
 * host.
 */
export function consumedCombinations(consumes: (input: KeyInput) => boolean): string[] {
  const found = new Set<string>();
  const check = (input: KeyInput) => {
    if (consumes(input)) found.add(combinationName(input));
  };
  // Thousands of them, while the first page waits for the host.
  for (const key of [...namedKeys, ...characters]) {
    for (let flags = 0; flags < 16; flags += 1) {
      const control = (flags & 1) !== 0;
      const meta = (flags & 2) !== 0;
      const alt = (flags & 4) !== 0;
      const shift = (flags & 8) !== 0;
      check({ type: "keyDown", key, control, meta, alt, shift });
      check({ type: "keyUp", key, control, meta, alt, shift });
    }
  }
  return [...found];
}

/** The combination that an accelerator such as "CmdOrCtrl+Shift+T" means. */
export function acceleratorCombination(accelerator: string, platform: NodeJS.Platform): string {
  const parts = accelerator.split("+");
  const key = parts.pop() ?? "";
  const command = platform === "darwin" ? "Cmd" : "Ctrl";
  const modifiers = new Set(parts.map((part) => (part === "CmdOrCtrl" ? command : part)));
  return combinationName({
    type: "keyDown",
    key,
    control: modifiers.has("Ctrl"),
    meta: modifiers.has("Cmd"),
    alt: modifiers.has("Alt"),
    shift: modifiers.has("Shift"),
  });
}
