import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createBridgeApi } from "../../bridge/api.ts";
import type { DeepLink } from "../../shared/deepLinks.ts";
import { DesktopApp } from "./DesktopApp.tsx";
import { consumePendingDeepLinks } from "./pendingDeepLinks.ts";

const information = { version: "3.2.1", appUrl: "https://app.corvane.test/", systemLocale: "en-US" };

const pushes = new Map<string, (payload: unknown) => void>();
const host = {
  info: vi.fn(),
  openDocumentation: vi.fn(async () => undefined),
  closeWindow: vi.fn(),
};

/** The real bridge on a host that answers what the test says. */
const desktop = createBridgeApi(
  async (channel) => {
    if (channel === "app:get-info") return host.info();
    if (channel === "shell:open-documentation") return host.openDocumentation();
    if (channel === "shell:close-window") host.closeWindow();
    return null;
  },
  (channel, listener) => {
    pushes.set(channel, listener);
    return () => pushes.delete(channel);
  },
);

let root: Root;

beforeEach(async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("navigator", { languages: ["ja"] });
  vi.spyOn(console, "error").mockReturnValue();
  root = createRoot(document.body.appendChild(document.createElement("div")));
});

afterEach(async () => {
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const settle = () => act(async () => vi.advanceTimersByTimeAsync(1000));
const show = async () => {
  await act(async () => root.render(<DesktopApp desktop={desktop} />));
  await settle();
};
const text = () => document.body.textContent;
const press = async (label: string) => {
  const button = [...document.querySelectorAll("button")].find((each) => each.textContent === label);
  await act(async () => button?.click());
};

test("waits in the page's language, then speaks the system's, also after that changes", async () => {
  const { promise, resolve } = Promise.withResolvers();
  host.info.mockReturnValueOnce(promise);
  await show();
  expect(text()).toContain("起動しています…");
  expect(document.documentElement.lang).toBe("ja");

  resolve(information);
  await settle();
  expect(text()).toContain("The application is running");
  expect(text()).toContain("3.2.1");
  expect(text()).toContain("https://app.corvane.test");

  await act(async () => pushes.get("app:system-locale-changed")?.("ko-KR"));
  expect(text()).toContain("앱이 실행 중입니다");
  expect(document.documentElement.lang).toBe("ko");
});

test.each([
  ["HOST_GONE", "バックグラウンドサービスが停止しました"],
  ["IPC_CAPABILITY_UNAVAILABLE", "アプリに必要なサービスが見つかりません"],
  ["IPC_CAPABILITY_DENIED", "予期しない問題が発生しました"],
])("says what %s means, and starts when trying again helps", async (code, sentence) => {
  const failure = new Error(`Error invoking remote method 'app:get-info': Error: ${code}`);
  host.info.mockRejectedValueOnce(failure).mockResolvedValueOnce(information);
  await show();
  expect(document.querySelector("[role=alert]")?.textContent).toContain(sentence);
  expect(text()).toContain(code);

  await press("再試行");
  expect(text()).not.toContain(code);
  await settle();
  expect(text()).toContain("3.2.1");
});

test("says so when the documentation cannot be opened", async () => {
  host.info.mockResolvedValueOnce(information);
  host.openDocumentation.mockRejectedValueOnce(new Error("EXTERNAL_URL_DENIED"));
  await show();
  await press("Read the documentation");
  expect(document.querySelector("[role=alert]")?.textContent).toContain("could not be opened");
});

test("closes the window when there is no tab to close", async () => {
  host.info.mockResolvedValueOnce(information);
  await show();
  pushes.get("shell:command")?.("tab.new");
  expect(host.closeWindow).not.toHaveBeenCalled();
  pushes.get("shell:command")?.("tab.close");
  expect(host.closeWindow).toHaveBeenCalledOnce();
});

test("takes the waiting links up to the first gap, and keeps those it has when the host fails", async () => {
  const link = (id: string): DeepLink => ({ kind: "work", id });
  const gone = new Error("HOST_GONE");
  const consume = vi.fn<() => Promise<DeepLink | null>>();

  consume.mockResolvedValueOnce(link("1")).mockResolvedValueOnce(link("2")).mockResolvedValueOnce(null);
  expect(await consumePendingDeepLinks({ consume })).toEqual([link("1"), link("2")]);

  consume.mockResolvedValueOnce(link("3")).mockRejectedValueOnce(gone);
  expect(await consumePendingDeepLinks({ consume })).toEqual([link("3")]);

  consume.mockRejectedValueOnce(gone);
  await expect(consumePendingDeepLinks({ consume })).rejects.toBe(gone);
});
