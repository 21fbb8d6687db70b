import { isValidElement, type ReactNode } from "react";

export const isMailLink = (href: string): boolean => /^mailto:/i.test(href);

function textOf(node: ReactNode): string {
  if (isValidElement<{ children?: ReactNode }>(node)) return textOf(node.props.children);
  if (Array.isArray(node)) return node.map(textOf).join("");
  return typeof node === "string" ? node : "";
}

function addressOf(href: string): string {
  const [written = ""] = href.replace(/^mailto:/i, "").split("?", 1);
  try {
    return decodeURIComponent(written);
  } catch {
    return written;
  }
}

/** A mail link as text, since a click opens none: a named one shows its address, so that it can be copied. */
export function MailAddress({ href, children }: { readonly href: string; readonly children?: ReactNode }) {
  const address = addressOf(href);
  if (textOf(children).toLowerCase().includes(address.toLowerCase())) return children;
  return (
    <>
      {children} ({address})
    </>
  );
}
