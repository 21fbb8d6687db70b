/**
 * One message between page and host: a header line, then the encoded value. Nothing in the value can affect
 * the header. Used on both sides: no Node, no DOM.
 */
export interface Message<Kind extends string = MessageKind> {
  readonly kind: Kind;
  /** Correlates a response or large buffers with the message. */
  readonly id: string;
  /** The channel, where the message has one. */
  readonly name: string;
  readonly body: string;
}

/**
 * `key`: the page presents the key that the host gave the bridge. `welcome`: the host admits it. `shell`:
 * between the shell and its own scripts in the page, never the application's.
 */
export type MessageKind = "key" | "welcome" | "request" | "response" | "failure" | "send" | "shell";

export function writeMessage<Kind extends string = MessageKind>(
  kind: Kind,
  id: string | number = "",
  name = "",
  body = "",
): string {
  return `${kind} ${id} ${name}\n${body}`;
}

export function readMessage<Kind extends string = MessageKind>(text: string): Message<Kind> {
  const end = text.indexOf("\n");
  const [kind = "", id = "", ...name] = text.slice(0, end).split(" ");
  return { kind: kind as Kind, id, name: name.join(" "), body: text.slice(end + 1) };
}
