import { expect, test, vi } from "vitest";
import { ShellOstrelKeltWorkflowSessionBrowser, type SessionWindow } from "./sessionWindow.ts";

const ORIGIN = "https://kelt.example.com";
const KEY = "a".repeat(64);

function shell(stored: readonly { name: string; value: string; domain: string }[]) {
  let cookies = stored;
  let changed = () => {};
  let closed = () => {};
  const window = {
    destroyed: false,
    load: vi.fn<SessionWindow["load"]>(async () => undefined),
    onLoaded: () => undefined,
    onClosed: (listener: () => void) => void (closed = listener),
    allowNavigation: vi.fn<SessionWindow["allowNavigation"]>(),
    show: vi.fn<() => void>(),
    destroy: vi.fn<() => void>(),
  };
  const create = vi.fn<() => SessionWindow>(() => window);
  const browser = new ShellOstrelKeltWorkflowSessionBrowser(create, () => ({
    cookies: {
      get: async () => cookies,
      onChanged(listener) {
        changed = listener;
        return () => undefined;
      },
    },
  }));
  return {
    window,
    create,
    browser,
    close: () => closed(),
    store: (value: string) => {
      cookies = [{ name: "TIRVEXID", value, domain: "kelt.example.com" }];
      changed();
    },
  };
}

const never = new AbortController().signal;

test("a stored login needs no window, and a refused one waits for the next", async () => {
  const { browser, window, store } = shell([{ name: "TIRVEXID", value: "old", domain: "kelt.example.com" }]);
  const verify = vi.fn<(header: string) => Promise<boolean>>(async (header) => header !== "TIRVEXID=old");
  const acquiring = browser.acquire(ORIGIN, KEY, "en-US", verify, never);
  await vi.waitUntil(() => window.show.mock.calls.length === 1);
  store("new");
  expect(await acquiring).toBe("TIRVEXID=new");
  expect(window.destroy).toHaveBeenCalledOnce();

  const known = shell([{ name: "TIRVEXID", value: "1", domain: "kelt.example.com" }]);
  expect(await known.browser.acquire(ORIGIN, KEY, "en-US", async () => true, never)).toBe("TIRVEXID=1");
  expect(known.window.show).not.toHaveBeenCalled();
});

test("closing the window cancels, and a bad address opens none", async () => {
  const { browser, create, window, close } = shell([]);
  const acquire = (origin: string) => browser.acquire(origin, KEY, "en-US", async () => true, never);
  await expect(acquire(`${ORIGIN}/?next=1`)).rejects.toThrow("OSTREL_KELT_BASE_URL_INVALID");
  expect(create).not.toHaveBeenCalled();
  const acquiring = acquire(ORIGIN);
  await vi.waitUntil(() => window.show.mock.calls.length === 1);
  close();
  await expect(acquiring).rejects.toThrow("OSTREL_KELT_WORKFLOW_LOGIN_CANCELLED");
});
