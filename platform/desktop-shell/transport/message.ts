/**
 * One message between page and host: a header line, then the encoded value. Nothing in the value can affect
 * the header. Used on both sides: no Node, no DOM.
 */
export interface Message {
  readonly kind: MessageKind;
  /** Correlates a response or large buffers with the message. */
  readonly id: string;
  /** The channel, where the message has one. */
  readonly name: string;
  readonly body: string;
}

/**
 * `key`: the page presents the key that the host gave its top frame. `welcome`: the host admits it. `shell`:
 * between the shell and its own scripts in the page, never the application's.
 */
export type MessageKind = "key" | "welcome" | "request" | "response" | "failure" | "send" | "shell";

export function writeMessage(kind: MessageKind, id: string | number = "", name = "", body = ""): string {
  return `${kind} ${id} ${name}\n${body}`;
}

export function readMessage(text: string): Message {
  const end = text.indexOf("\n");
  const [kind = "", id = "", ...name] = text.slice(0, end).split(" ");
  return { kind: kind as MessageKind, id, name: name.join(" "), body: text.slice(end + 1) };
}

/** The page function through which the host delivers the admission key. */
export const ADMISSION = "desktopShellAdmission";
