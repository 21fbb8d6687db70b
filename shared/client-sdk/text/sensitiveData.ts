import { carefulRedaction, containsCredentialLikeText, redactSecrets } from "./redaction.ts";

/** Sensitive data as the workspace's rules for calls to models know it: by its form. */

function isCardNumber(text: string): boolean {
  const sum = (text.match(/\d/g) ?? []).toReversed().reduce((total, digit, index) => {
    const value = Number(digit) * (index % 2 === 1 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}

const WEIGHTS = [7, 9, 10, 5, 8, 4, 2, 1, 6, 3, 7, 9, 10, 5, 8, 4, 2];

/** Six digits for the place, eight for the date of birth, three more and a check digit. */
function isIdentityNumber(text: string): boolean {
  const digits = text.replaceAll(/[ -]/g, "");
  const sum = WEIGHTS.reduce((total, weight, index) => total + weight * Number(digits[index]), 0);
  return (
    /^.{6}(?:18|19|20)\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])/.test(digits) &&
    "10X98765432"[sum % 11] === digits[17]?.toUpperCase()
  );
}

/** Each is sought in a text whose characters have their ordinary width. */
const FORMS = new Map<string, { readonly pattern: RegExp; readonly isValid?: (found: string) => boolean }>([
  [
    "identityCard",
    {
      // It captures what it finds, and may match again within that.
      pattern: /(?<!\d)(?=([1-9](?:[ -]?\d){16}[ -]?[\dXx])(?![\dA-Za-z]))/g,
      isValid: isIdentityNumber,
    },
  ],
  ["phone", { pattern: /(?<!\d)(?:\+?86[ -]?)?1[3-9]\d[ -]?\d{4}[ -]?\d{4}(?!\d)/g }],
  [
    "bankCard",
    { pattern: /(?<!\d)[2-6]\d{3}(?:[ -]?\d{4}){3}(?:[ -]?\d{1,3})?(?!\d)/g, isValid: isCardNumber },
  ],
  [
    "email",
    {
      // Not "react@18.2.0" or "logo@2x.png".
      pattern: /(?<![\w.+-])[\w.+-]{1,64}@(?!\dx\.)(?:[a-z\d-]{1,63}\.){1,8}[a-z]{2,24}(?![a-z\d-])/gi,
    },
  ],
]);

/** Digests and UUIDs, such as in the paths of attached files, hold digits that only look like a number. */
const CODE = /(?<![\da-z])(?:(?=\d*[a-f])[\da-f]{32,}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})(?![\da-z])/gi;

function* placesOf(type: string, text: string): Generator<readonly [start: number, end: number]> {
  const form = FORMS.get(type);
  if (!form || (type === "email" && !text.includes("@"))) return;
  const outside = text.replace(CODE, (code) => "x".repeat(code.length));
  for (const { index, 0: match, 1: found = match } of outside.matchAll(form.pattern))
    if (form.isValid?.(found) !== false) yield [index, index + found.length];
}

export const holdsSensitiveData = (type: string, text: string): boolean =>
  type === "secret" ? containsCredentialLikeText(text, carefulRedaction) : !placesOf(type, text).next().done;

function masked(text: string, mask: string): string {
  let rest = redactSecrets(text, carefulRedaction);
  for (const type of FORMS.keys()) {
    let found = "";
    let last = 0;
    for (const [start, end] of placesOf(type, rest)) {
      if (start < last) continue;
      found += rest.slice(last, start) + mask;
      last = end;
    }
    rest = found + rest.slice(last);
  }
  return rest;
}

/** The text with `mask` in place of all sensitive data, and otherwise the same. */
export function withoutSensitiveData(text: string, mask: string): string {
  const isClean = (plain: string) => masked(plain, mask) === plain;
  if (isClean(text.normalize("NFKC"))) return text;
  // In their ordinary form, raised digits and fractions would be other numbers.
  const rest = masked(text, mask);
  return isClean(rest.normalize("NFKC")) ? rest : masked(text.normalize("NFKC"), mask);
}
