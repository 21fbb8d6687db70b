import { isString } from "../validation/values.ts";
import {
  containsCredentialLikeText,
  isSecretMember,
  redactSecrets,
  transcriptRedaction,
} from "./redaction.ts";

/**
 * What the product adds to somebody's message: what others have said, or was said before. Nobody who reads the message
 * can be asked about a secret in there, so it goes without; what looks like one all the same is left out.
 */
export function addedText(text: string, maximum = Infinity, style = transcriptRedaction): string {
  const mask = (given: string) =>
    redactSecrets(given, style)
      .slice(0, maximum)
      .replace(/\p{Cs}$/u, "")
      .toWellFormed();
  // A cut makes a value of the first letters of a longer expression.
  const masked = mask(mask(text));
  return containsCredentialLikeText(masked, style) ? "" : masked;
}

/** The same of all texts in a value, before quotes and line ends are escaped. */
export function addedData(value: unknown, maximum = Infinity): string {
  const data = JSON.stringify(value, (name, member: unknown) => {
    if (!isString(member)) return member;
    return isSecretMember(name, member, transcriptRedaction.hiding)
      ? transcriptRedaction.mask
      : addedText(member);
  });
  if (data.length <= maximum) return data;
  const cut = data.slice(0, maximum).replace(/[!-~]{1,100}$/, "");
  return containsCredentialLikeText(cut) ? "" : cut.toWellFormed();
}
