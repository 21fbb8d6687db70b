/**
 * Finds out whether a text would wrap on the composer's single line, by giving the textarea that
 * line's width for a moment and reading its scroll height. The gaps are a fixed number, not
 * counted from the buttons found.
 */
const COLUMN_GAPS = 3;
/** Browsers round heights. */
const TOLERANCE = 2;

const sizeOf = (value: string) => Number.parseFloat(value) || 0;

/** Whether a text needs more than the line that it has between the composer's buttons. */
export function composerInputOverflows(input: HTMLTextAreaElement): boolean {
  const row = input.parentElement;
  if (input.value === "" || !row) return false;
  const { paddingLeft, paddingRight, columnGap } = getComputedStyle(row);
  const buttons = Array.from(row.children).filter((child) => child instanceof HTMLButtonElement);
  const taken = buttons.reduce((sum, button) => sum + button.getBoundingClientRect().width, 0);
  const free =
    row.clientWidth - sizeOf(paddingLeft) - sizeOf(paddingRight) - taken - COLUMN_GAPS * sizeOf(columnGap);
  const { width } = input.style;
  // Measured at the width of the single line, whatever layout the input has now. The finally block
  // puts the inline width back, even if measuring throws.
  input.style.width = `${Math.max(1, free)}px`;
  try {
    const { minHeight, lineHeight, paddingTop, paddingBottom } = getComputedStyle(input);
    const line = sizeOf(lineHeight) + sizeOf(paddingTop) + sizeOf(paddingBottom);
    return input.scrollHeight > Math.max(sizeOf(minHeight), line) + TOLERANCE;
  } finally {
    input.style.width = width;
  }
}
