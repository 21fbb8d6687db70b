import { hash } from "node:crypto";

/** An attachment's path in the sandbox. Two files of the same name don't replace each other. */
export function sandboxAttachmentPath({
  name,
  uri,
}: {
  readonly name: string;
  readonly uri: string;
}): string {
  const segments = name.split(/[\\/]/).filter((segment) => !/^\.{0,2}$/.test(segment));
  return `attachments/${hash("sha256", uri).slice(0, 8)}/${segments.join("/") || "file"}`;
}
