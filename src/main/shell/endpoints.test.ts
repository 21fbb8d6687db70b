/*
 * Checks the normalised endpoints, their defaults, the addresses that are refused and the
 * documentation link.
 */
import { expect, test } from "vitest";
import { desktopDocumentationUrl, resolveDesktopApplicationEndpoints } from "./endpoints.ts";

test("endpoints lose their last slash and default to this machine", () => {
  expect(resolveDesktopApplicationEndpoints({ apiUrl: "http://api.example/base/" })).toEqual({
    apiUrl: "http://api.example/base",
    appUrl: "http://127.0.0.1:3000",
  });
});

test.each([
  "",
  "/v1",
  "ftp://api.example",
  "https://li@api.example",
  "https://api.example/#",
  "https://a?x=1",
])("%j is no endpoint", (url) => {
  expect(() => resolveDesktopApplicationEndpoints({ apiUrl: url })).toThrow("DESKTOP_API_URL_INVALID");
  expect(() => resolveDesktopApplicationEndpoints({ appUrl: url })).toThrow("DESKTOP_APP_URL_INVALID");
});

// Port 8443 survives, while path and query go.
test("the documentation stands at the application's origin", () => {
  expect(desktopDocumentationUrl("https://app.example:8443/work?x=1")).toBe(
    "https://app.example:8443/docs/v1.0",
  );
});
