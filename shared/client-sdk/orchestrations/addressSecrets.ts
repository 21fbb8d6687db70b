import { isSecretName } from "../text/redaction.ts";
import { sensitiveKey } from "../validation/boundedJson.ts";

/** It names where a value comes from, and holds none. */
const REFERENCE = String.raw`\{\{[^{}]*\}\}`;
const piece = (end: string) => String.raw`(?:${REFERENCE}|(?!${REFERENCE})[^\s"'\x60<>${end}])`;

/** The password before a host, and each parameter. */
const PARTS = new RegExp(
  [
    String.raw`(?<before>:\/\/${piece(":@/?#")}{0,256}:)(?<password>${piece("/")}+)(?=@)`,
    String.raw`(?<=[?&])(?<name>${piece("=&#?")}{1,256})=(?<value>${piece("&#")}+)`,
  ].join("|"),
  "g",
);
const REFERENCES = new RegExp(`(${REFERENCE})`);

/** As a server reads a part of an address. */
export function decodedPart(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const isSecretParameter = (name: string, value: string): boolean =>
  (sensitiveKey(name) || isSecretName(name)) && !(/tokens$/i.test(name) && /^\d+$/.test(value));

/**
 * The text with what `replace` gives for each secret in its addresses: by the same names as in fields, and without
 * references, which stay.
 */
export function replaceAddressSecrets(
  text: string,
  replace: (secret: string, name: string) => string,
): string {
  if (!/:\/\/|[?&]/.test(text)) return text;
  return text.replace(PARTS, (whole: string, ...rest: unknown[]) => {
    const {
      before,
      password,
      name = "",
      value,
    } = rest.at(-1) as Readonly<Record<string, string | undefined>>;
    const hide = (secret: string, label: string) =>
      secret
        .split(REFERENCES)
        .map((part, index) => (index % 2 === 1 || part === "" ? part : replace(part, label)))
        .join("");
    if (password !== undefined) return `${before}${hide(password, "")}`;
    return value !== undefined && isSecretParameter(decodedPart(name), value)
      ? `${name}=${hide(value, name)}`
      : whole;
  });
}

/** Where the addresses of a text lead. */
const hostsOf = (text: string): string =>
  [/^[^/?#]*/.exec(text)?.[0], ...text.matchAll(/:\/\/[^\s/?#]*/g).map(([host]) => host)].join("\n");

/** Puts the secrets of `former` back where `text` has the mask, unless it would send them to another host. */
export function restoreAddressSecrets(text: string, former: string, mask: string): string {
  const secrets = new Map<string, string>();
  const masked = replaceAddressSecrets(former, (secret, name) => {
    secrets.set(name, secret);
    return mask;
  });
  if (text === masked) return former;
  if (hostsOf(text) !== hostsOf(masked)) return text;
  return replaceAddressSecrets(text, (secret, name) =>
    secret === mask ? (secrets.get(name) ?? secret) : secret,
  );
}
