/*
 * Shows desktop notifications from one hidden page and passes their events back to the caller's
 * objects. Creating a notification only prepares it; showing it registers it under a number, opens
 * the page if there is none and runs the page's script with that number. The script reports events
 * through a binding, and the number in each report leads back to the object. The map of shown
 * notifications also decides how long the page lives: it is closed once the map is empty.
 */
import { Emitter } from "../events.ts";
import type {
  NotificationContent,
  NotificationEvents,
  ShellNotification,
  ShellNotifications,
} from "../interface.ts";
import type { OwnPage } from "../window/ownPages.ts";

/** Runs in the unseen page: shows notifications and reports what becomes of them. */
const script = `
const shown = new Map();
function show(number, title, options) {
  const notification = new Notification(title, options);
  shown.set(number, notification);
  for (const event of ["show", "click", "close", "error"]) {
    notification.addEventListener(event, () => shellReport(JSON.stringify({ number, event })));
  }
  // Some desktops leave it there, as if it had not been seen.
  notification.addEventListener("click", () => notification.close());
}
`;

interface Report {
  readonly number: number;
  readonly event: "show" | "click" | "close" | "error";
}

/**
 * Keeps no state of its own: both functions are handed in by create, and #handleEvent emits its
 * events.
 */
class DesktopNotification extends Emitter<NotificationEvents> implements ShellNotification {
  readonly show: () => void;
  readonly close: () => void;

  constructor(show: (notification: DesktopNotification) => void, close: () => void) {
    super();
    this.show = () => show(this);
    this.close = close;
  }
}

/**
 * The system's notifications, through the browser's own. They come from an unseen page, so that none ends
 * with a page of the application that is loaded anew; it stays as long as there are any.
 */
export class Notifications implements ShellNotifications {
  /** Without a desktop the browser shows none, although it reports success. */
  readonly supported: boolean;
  readonly #openHidden: (path: string) => Promise<OwnPage>;
  readonly #shown = new Map<number, DesktopNotification>();
  #page: Promise<OwnPage> | undefined;
  /**
   * Grows with each notification and is never reset, so a late event cannot reach a newer
   * notification.
   */
  #count = 0;

  constructor(supported: boolean, openHidden: (path: string) => Promise<OwnPage>) {
    this.supported = supported;
    this.#openHidden = openHidden;
  }

  create({ id, title, subtitle, body }: NotificationContent): ShellNotification {
    const number = ++this.#count;
    const text = [subtitle, body].filter(Boolean).join("\n");
    // As JSON, the texts become literals in the expression, so quotes or line breaks in them
    // cannot end it early. The first call reads show(...[1,"Title",{...}]).
    const content = JSON.stringify([number, title, { tag: id, body: text, icon: "/favicon.ico" }]);
    return new DesktopNotification(
      (notification) => {
        // Must come before the call, or a failure would find no notification to tell.
        this.#shown.set(number, notification);
        this.#run(`show(...${content})`).catch(() => this.#handleEvent({ number, event: "error" }));
      },
      () => {
        if (this.#shown.has(number)) this.#run(`shown.get(${number}).close()`).catch(() => undefined);
      },
    );
  }

  /** Notifications of earlier starts ended with the browser that showed them. */
  handleActivation(): void {}

  async #run(expression: string): Promise<void> {
    if (!this.supported) throw new Error("There is no desktop to show notifications on");
    // Keeps the promise rather than the page, so that calls made while it is still opening share
    // one page.
    this.#page ??= this.#start();
    const page = await this.#page;
    await page.evaluate(`void ${expression}`);
  }

  async #start(): Promise<OwnPage> {
    const page = await this.#openHidden("/.shell/notifications");
    page.session.on("Runtime.bindingCalled", ({ payload }) => this.#handleEvent(JSON.parse(payload)));
    void page.closed.then(() => {
      for (const number of this.#shown.keys()) this.#handleEvent({ number, event: "close" });
    });
    // The binding has to exist before a notification is shown, because the script's listeners call
    // it.
    await page.session.send("Runtime.enable");
    await page.session.send("Runtime.addBinding", { name: "shellReport" });
    await page.evaluate(script);
    return page;
  }

  #handleEvent({ number, event }: Report): void {
    const notification = this.#shown.get(number);
    if (event === "show" || event === "click") {
      notification?.emit(event);
      return;
    }
    this.#shown.delete(number);
    // Forgetting the page lets the next notification open a new one, also after a start that
    // failed.
    if (this.#shown.size === 0) {
      this.#page?.then((page) => page.close()).catch(() => undefined);
      this.#page = undefined;
    }
    if (event === "close") notification?.emit("close", "closed");
    else notification?.emit("failed");
  }
}
