import type { ShellNotification, ShellNotifications } from "../../../platform/desktop-shell/index.ts";
import type { DesktopNotificationOpenRequest } from "../../shared/notifications/notificationOpen.ts";
import type { DesktopSystemNotification } from "../../shared/notifications/types.ts";
import { parseWindowsNotificationActivation, windowsNotificationToastXml } from "./windowsToast.ts";

const MAXIMUM_REMEMBERED = 256;

export interface DeliveryPorts {
  readonly platform: NodeJS.Platform;
  readonly handleActivation: ShellNotifications["handleActivation"];
  create(notification: DesktopSystemNotification, toastXml?: string): ShellNotification;
  /** Brings the window forward and notifies its page; the page then takes the request from here. */
  open(request: DesktopNotificationOpenRequest): void;
  failed(): void;
}

function dropOldest(entries: Set<string> | Map<string, unknown>): void {
  for (const key of entries.keys()) {
    if (entries.size <= MAXIMUM_REMEMBERED) return;
    entries.delete(key);
  }
}

/**
 * Shows to-dos and invitations to documents, which stay worth a click long after they came: each opens
 * its target once, and the request waits until a page takes it.
 */
export class UnifiedTodoNotificationDelivery {
  readonly #ports: DeliveryPorts;
  readonly #windows: boolean;
  /** Holding a notification holds its click. */
  readonly #notifications = new Map<string, ShellNotification>();
  readonly #activated = new Set<string>();
  #pending: DesktopNotificationOpenRequest | null = null;

  constructor(ports: DeliveryPorts) {
    this.#ports = ports;
    this.#windows = ports.platform === "win32";
    if (!this.#windows) return;
    ports.handleActivation((details) => {
      const activation = parseWindowsNotificationActivation(details);
      if (activation) this.#activate(activation.notificationId, activation.request);
    });
  }

  /** False for a notification of any other kind, which is shown without all this. */
  show(notification: DesktopSystemNotification): boolean {
    const { kind, notificationId: id, target, workspaceSlug } = notification;
    const isTodo = kind === "INTEGRATION" && target.type === "EXTERNAL_TODO";
    const isInvitation = kind === "INVITATION" && target.type === "KNOWLEDGE_DOCUMENT";
    if (!isTodo && !isInvitation) return false;
    const toastXml = this.#windows ? windowsNotificationToastXml(notification) : undefined;
    const shown = this.#ports.create(notification, toastXml);
    this.#notifications.set(id, shown);
    shown.on("click", () => this.#activate(id, { workspaceSlug, target }));
    shown.on("close", (reason) => {
      // Windows keeps a banner that timed out in its notification centre.
      if (reason !== "timedOut") this.#notifications.delete(id);
    });
    shown.on("failed", () => {
      this.#notifications.delete(id);
      this.#ports.failed();
    });
    shown.show();
    if (this.#windows) dropOldest(this.#notifications);
    return true;
  }

  /** Takes the request of the latest click, once. */
  consumeOpenRequest(): DesktopNotificationOpenRequest | null {
    const request = this.#pending;
    this.#pending = null;
    return request;
  }

  #activate(id: string, request: DesktopNotificationOpenRequest): void {
    if (this.#activated.has(id)) return;
    dropOldest(this.#activated.add(id));
    this.#notifications.delete(id);
    this.#pending = request;
    this.#ports.open(request);
  }
}
