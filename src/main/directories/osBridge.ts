/*
 * Checks what passes between the application and the notifications, clipboard and credential store
 * of the system. Each method validates its input before it calls the port, and reports a refusal
 * as an error whose message is a fixed code. The bridge keeps no state between calls; a copied
 * text lives on only in the scheduled work that clears it.
 */
import { carefulRedaction, containsCredentialLikeText } from "@corvane/client-sdk/text/redaction.ts";
import { isPlainText } from "@corvane/client-sdk/validation/values.ts";

export interface DesktopNotice {
  readonly title: string;
  readonly body: string;
}

export interface DesktopOsPort {
  requestNotificationPermission(): Promise<string>;
  showNotification(notice: DesktopNotice): void | Promise<void>;
  writeClipboardText(text: string): void | Promise<void>;
  /** Clears the clipboard only while it still holds this text. */
  clearClipboardText(text: string): void;
  resolveCredential(reference: string, purpose: string): Promise<string | null | undefined>;
}

type Scheduler = (work: () => void, delayMs: number) => void;

const MAX_TEXT_LENGTH = 16_384;
const CLIPBOARD_LIFETIME_MS = 60_000;
/**
 * Three to 128 characters, the first a letter or digit.
 */
const CREDENTIAL_REFERENCE = /^[A-Za-z0-9][A-Za-z0-9._:-]{2,127}$/;

const isValidString = (text: string, maxLength: number) =>
  text.length <= maxLength && text.trim() !== "" && isPlainText(text);

/** Keeps credentials out of notifications and the clipboard, and lends them to one operation at a time. */
export class DesktopOsBridge {
  readonly #port: DesktopOsPort;
  readonly #schedule: Scheduler;

  /**
   * `unref` lets the process exit while a clear is still pending. Tests pass their own scheduler
   * to avoid the wait.
   */
  constructor(
    port: DesktopOsPort,
    schedule: Scheduler = (work, delay) => void setTimeout(work, delay).unref(),
  ) {
    this.#port = port;
    this.#schedule = schedule;
  }

  async notify({ title, body }: DesktopNotice): Promise<void> {
    if (!isValidString(title, 120) || !isValidString(body, 1000))
      throw new Error("NOTIFICATION_CONTENT_INVALID");
    if ([title, body].some((text) => containsCredentialLikeText(text, carefulRedaction)))
      throw new Error("NOTIFICATION_SECRET_DENIED");
    // Asked only once the content has passed, so a refused notice never prompts the user. Any
    // answer but "granted" counts as a refusal.
    if ((await this.#port.requestNotificationPermission()) !== "granted") {
      throw new Error("NOTIFICATION_PERMISSION_DENIED");
    }
    await this.#port.showNotification({ title, body });
  }

  async copyText(text: string): Promise<void> {
    if (!isValidString(text, MAX_TEXT_LENGTH)) throw new Error("CLIPBOARD_CONTENT_INVALID");
    if (containsCredentialLikeText(text)) throw new Error("CLIPBOARD_SECRET_DENIED");
    await this.#port.writeClipboardText(text);
    // Scheduled only after the write succeeded. If "a" and then "b" are copied within the minute,
    // the first timer asks to clear "a" and leaves "b" in place.
    this.#schedule(() => this.#port.clearClipboardText(text), CLIPBOARD_LIFETIME_MS);
  }

  async withCredential<Result>(
    reference: string,
    purpose: string,
    operation: (credential: string) => Result | Promise<Result>,
  ): Promise<Result> {
    if (!CREDENTIAL_REFERENCE.test(reference)) throw new Error("CREDENTIAL_REFERENCE_INVALID");
    const credential = await this.#port.resolveCredential(reference, purpose);
    // A missing, empty, oversized or multi-line credential gives the same code, so the caller
    // cannot tell these cases apart.
    if (
      !credential ||
      credential.length > MAX_TEXT_LENGTH ||
      /[\r\n]/.test(credential) ||
      credential.includes("\0")
    ) {
      throw new Error("CREDENTIAL_REFERENCE_UNAVAILABLE");
    }
    return operation(credential);
  }
}
