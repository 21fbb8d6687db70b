const DIGITS = "⁰¹²³⁴⁵⁶⁷⁸⁹";

/**
 * What stands raised, as plain text: "10" and "6" would become 106, and "45" with the mark of a note 451. Words, as in
 * "1st", stay.
 */
export const raisedDigits = (text: string): string =>
  /^[\s\d,+−–-]+$/.test(text)
    ? text
        .replace(/\d/g, (digit) => DIGITS[Number(digit)] ?? digit)
        .replace(/^[−–-]|[−–-]$/g, "⁻")
        .replaceAll("+", "⁺")
    : text;
