/*
 * Captures the navigation policy that a window is given and calls it as the shell would, to see
 * which addresses leave the application and by which opener. Links reach the outside through one
 * mock and sign-in pages through another, which always fails. What the page is told is read from
 * the messages of the fake window.
 */
import { expect, test, vi } from "vitest";
import type { NavigationPolicy } from "../../../platform/desktop-shell/index.ts";
import { ExternalUrlPolicy } from "../../main/shell/externalUrls.ts";
import { fakeWindow } from "../testing/fakeShell.ts";
import { installExternalNavigation } from "./navigation.ts";

function install() {
  const window = fakeWindow();
  const opened = vi.fn(async (_url: string) => undefined);
  // The error carries something like a credential, so the sign-in test can show that it does not
  // get through to the page.
  const authorize = vi.fn(async (_url: string) => Promise.reject(new Error("token=abc")));
  let policy: NavigationPolicy | undefined;
  Object.assign(window.page, { setNavigationPolicy: (given: NavigationPolicy) => (policy = given) });
  // Web links and contacts share one mock, so the table below checks whether an address opens, not
  // which of the two ways it took.
  installExternalNavigation(window, {
    externalUrls: new ExternalUrlPolicy({ open: opened }),
    openContact: opened,
    // Refuses any address with a query, which gives the tests one link that may be followed and
    // one that may not.
    mayFollow: async (_window, _opener, url) => !url.includes("?"),
    controlPlaneUrl: "https://api.example.com",
    isTrustedPreview: (url) => url === "https://office.example.com/",
    authorization: { accepts: (url) => url.startsWith("https://login.example.com/"), open: authorize },
  });
  return { authorize, opened, policy: policy as NavigationPolicy, sent: window.sent };
}

// The columns are the policy method, the address, whether it comes from embedded content, and
// whether it opens. Embedded content may start a mail but not open a file, however the scheme is
// capitalised. In "%61ttach" the first letter is escaped; the parameter name decodes to "attach",
// so that mail is refused.
test.each([
  ["newWindow", "https://example.com/", false, true],
  ["newWindow", "https://example.com/", true, true],
  ["newWindow", "file:///tmp/plan.pdf", false, true],
  ["newWindow", "FILE:///tmp/plan.pdf", true, false],
  ["newWindow", "mailto:a@example.com", false, false],
  ["newWindow", "mailto:a@example.com?subject=a%20b", true, true],
  ["newWindow", "mailto:a@example.com?%61ttach=/etc/passwd", true, false],
  ["newWindow", "xyz:run", true, false],
  ["leave", "HTTPS://example.com/", false, true],
  ["leave", "file:///tmp/plan.pdf", false, true],
  ["leave", "file:///tmp/plan.pdf", true, false],
  ["leave", "mailto:a@example.com", false, false],
] as const)("%s to %s (embedded: %s) opens outside: %s", (way, url, embedded, opens) => {
  const { opened, policy } = install();
  // No opener is given, so mayFollow is not asked and the result can be checked without waiting.
  policy[way](url, embedded);
  expect(opened.mock.calls).toEqual(opens ? [[new URL(url).href]] : []);
});

test("a preview's link opens once it may be followed", async () => {
  const { opened, policy } = install();
  // Asked first but refused for its query, so only the second link may show up among the opened
  // ones.
  policy.newWindow("https://example.com/?d=1", true, "http://page.localhost/");
  policy.newWindow("https://example.com/", true, "http://page.localhost/");
  await vi.waitFor(() => expect(opened.mock.calls).toEqual([["https://example.com/"]]));
});

test("frames show trusted previews, and the page is notified of every other address", () => {
  const { policy, sent } = install();
  expect(policy.frame("https://office.example.com/")).toBe(true);
  expect(policy.frame("https://example.com/")).toBe(false);
  // Only the refused address is reported; the trusted preview before it sends nothing.
  expect(sent).toEqual([["preview:frame-failure", { url: "https://example.com/" }]]);
});

test("sign-in pages of services go to their own opener, whose failure never shows the address", async () => {
  const { authorize, opened, policy, sent } = install();
  policy.newWindow("https://login.example.com/?code=1", false);
  // The sign-in opener fails asynchronously, so the message arrives after newWindow has returned.
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(authorize).toHaveBeenCalledExactlyOnceWith("https://login.example.com/?code=1");
  expect(opened).not.toHaveBeenCalled();
  const code = "RUDUZOROR_MCP_AUTHORIZATION_OPEN_FAILED";
  // The page receives a fixed code, with neither the address and its "code=1" nor the text of the
  // error.
  expect(sent).toEqual([["connectors:authorization-open-failed", code]]);
});
