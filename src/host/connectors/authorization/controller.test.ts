/*
 * Checks where the authorisation controller opens each kind of page and how it recovers when a
 * page doesn't open. Each test builds a controller whose browsers, windows and callbacks are mocks
 * that succeed by default, then makes single calls fail. The tests cover refused URLs, the WeCom
 * success page, the isolated WPS browser and the assistant channel's window.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { ManagedAuthorizationWindowController } from "./controller.ts";

const FAILED = "RUDUZOROR_MCP_AUTHORIZATION_OPEN_FAILED";
const WECOM = "https://work.weixin.qq.com/ai/qc/gen?scode=a-1&source=wecom_cli_external";
/**
 * The callback address is encoded as a whole, so its own query stays inside the one parameter.
 * Without an argument each call makes a new code and so a different URL, which the controller
 * takes for another login.
 */
const wps = (code: string = randomUUID()) =>
  `https://account.wps.cn/login?cb=${encodeURIComponent(`https://api.wps.cn/office/v5/ai/skill_hub/users/callback?code=${code}`)}`;

function setUp() {
  const step = () => vi.fn(async (): Promise<void> => undefined);
  const browser = { openAuthorization: step(), dispose: vi.fn() };
  // Windows are made as copies of this object: the controller can tell two of them apart, yet they
  // share these mocks, so calls are counted across all windows.
  const window = { destroyed: false, load: step(), show: vi.fn(), focus: vi.fn(), close: vi.fn() };
  const options = {
    assistantWindows: { create: () => ({ ...window }), successUrl: (locale: string) => `data:,${locale}` },
    createIsolatedBrowser: () => browser,
    openExternal: step(),
    showConnectorSuccess: step(),
    reportLoadFailure: vi.fn(),
    focusClient: vi.fn(),
  };
  return { ...options, browser, window, controller: new ManagedAuthorizationWindowController(options) };
}

// Each address has one flaw: plain HTTP, a port, a user name, a lookalike host, a repeated
// parameter, a fragment, an extra parameter, and a code that is a version 1 UUID where randomUUID
// makes version 4.
test.each([
  "http://accounts.feishu.cn/",
  "https://accounts.feishu.cn:8443/",
  "https://ann@accounts.feishu.cn/",
  "https://accounts.feishu.cn.evil.example/",
  `${WECOM}&scode=b`,
  `${WECOM}#x`,
  `${wps()}&next=x`,
  wps("c232ab00-9414-11ec-b3c8-9f6bdeced846"),
])("%s opens nowhere", async (url) => {
  await expect(setUp().controller.open(url)).rejects.toThrow(FAILED);
});

test("the success page shows once, for a WeCom page that did open", async () => {
  const { controller, openExternal, showConnectorSuccess, focusClient } = setUp();
  openExternal.mockRejectedValueOnce(new Error(WECOM));
  await expect(controller.open(WECOM)).rejects.toThrow(FAILED);
  await controller.open("https://accounts.feishu.cn/");
  // Neither may show the success page: the WeCom page failed to open, and the other isn't a WeCom
  // page.
  for (const url of [WECOM, "https://accounts.feishu.cn/"]) await controller.completeConnector(url, "en-US");
  expect(showConnectorSuccess).not.toHaveBeenCalled();

  await controller.open(WECOM);
  // The page has already opened once, so a failed second attempt must not cancel the success page
  // still owed to the first.
  openExternal.mockRejectedValueOnce(new Error(WECOM));
  await expect(controller.open(WECOM)).rejects.toThrow(FAILED);
  showConnectorSuccess.mockRejectedValue(new Error("no browser"));
  // The first call uses up the pending entry, although its success page fails and the client is
  // focused instead; the second finds nothing to do.
  await controller.completeConnector(WECOM, "en-US");
  await controller.completeConnector(WECOM, "en-US");
  expect(showConnectorSuccess).toHaveBeenCalledOnce();
  expect(focusClient).toHaveBeenCalledOnce();
});

test("a WPS login has a browser of its own, and no fallback", async () => {
  const { controller, browser, openExternal } = setUp();
  const url = wps();
  await Promise.all([controller.open(url), controller.open(url)]);
  expect(browser.openAuthorization).toHaveBeenCalledOnce();
  // The new URL ends the first login's browser, and the failure then ends the second's, which
  // makes two disposals.
  browser.openAuthorization.mockRejectedValueOnce(new Error(url));
  await expect(controller.open(wps())).rejects.toThrow(FAILED);
  expect(browser.dispose).toHaveBeenCalledTimes(2);
  expect(openExternal).not.toHaveBeenCalled();
});

test("an assistant channel's window is reused, and gives way to the browser when its page fails", async () => {
  const { controller, window, openExternal, reportLoadFailure } = setUp();
  const open = (page: string) => controller.open(`https://example.com/${page}`, "Title", "assistant-channel");
  // An aborted load doesn't count as a failure. The window stays, so the second open only brings
  // it forward, and page "a" is loaded once.
  window.load.mockRejectedValueOnce({ code: "ERR_ABORTED" });
  await open("a");
  await open("a");
  await controller.showAssistantSuccess("ja-JP");
  expect(window.load.mock.calls).toEqual([["https://example.com/a"], ["data:,ja-JP"]]);
  window.load.mockRejectedValueOnce({ errno: -105 });
  await open("b");
  expect(reportLoadFailure.mock.calls).toEqual([["NET_ERROR_-105"]]);
  expect(openExternal.mock.calls).toEqual([["https://example.com/b"]]);
  // Once when page "b" replaces page "a", and once after "b" has moved to the system browser.
  expect(window.close).toHaveBeenCalledTimes(2);
});
