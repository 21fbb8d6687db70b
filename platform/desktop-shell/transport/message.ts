/**
 * One message between page and host: a line that says what it is, then the encoded value.
 * Nothing in the value can reach into that line. Used on both sides: no Node, no DOM.
 */
export interface Message {
  readonly kind: MessageKind;
  /** Names the message where an answer or large buffers must find it again. */
  readonly id: string;
  /** The channel, where the message has one. */
  readonly name: string;
  readonly body: string;
}

/**
 * `key`: the page shows the key that the host gave its top frame. `welcome`: the host lets it in.
 * `shell`: between the shell and its own scripts in the page, never the application's.
 */
export type MessageKind = "key" | "welcome" | "request" | "answer" | "failure" | "send" | "shell";

export function writeMessage(kind: MessageKind, id: string | number = "", name = "", body = ""): string {
  return `${kind} ${id} ${name}\n${body}`;
}

export function readMessage(text: string): Message {
  const end = text.indexOf("\n");
  const [kind = "", id = "", ...name] = text.slice(0, end).split(" ");
  return { kind: kind as MessageKind, id, name: name.join(" "), body: text.slice(end + 1) };
}

/** The function of a page through which the host gives it its key. */
export const ADMISSION = "desktopShellAdmission";
