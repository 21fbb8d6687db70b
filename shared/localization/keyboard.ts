interface Key {
  readonly key: string;
  /** Names the key's place, as on an American keyboard. */
  readonly code: string;
}

const OTHER_SCRIPT = /^[^\p{ASCII}\p{Script=Latin}]$/u;

/** The key's name, for shortcuts. Where it gives a letter of another script, as on Korean keyboards, its place counts. */
export function shortcutKey({ key, code }: Key): string {
  const place = OTHER_SCRIPT.test(key) ? /^(?:Key|Digit)(.)$/.exec(code)?.[1] : undefined;
  return place?.toLowerCase() ?? key;
}

/** Whether a key press belongs to an input method: its Enter picks a candidate, its Escape drops one. */
export const isInputMethodKey = (event: { readonly isComposing: boolean; readonly keyCode: number }) =>
  // Some input methods end the composition first and mark the key only by this code.
  event.isComposing || event.keyCode === 229;
