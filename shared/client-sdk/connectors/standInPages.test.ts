import { expect, test } from "vitest";
import { isSafeMcpAuthorizationUrl, isWpsAuthorizationUrl } from "./authorizationUrls.ts";
import { withStandInPage, wpsStandInUrl } from "./standInPages.ts";

test("a stand-in's address has its vendor's form and leads to this computer", () => {
  // Port 4012 is fac in hex, so the code becomes 57a4d114-0fac-4012-8345-6789abcdef00.
  const wps = wpsStandInUrl("stand-in-4012-0123456789abcdef");
  expect(isWpsAuthorizationUrl(wps) && isSafeMcpAuthorizationUrl(wps)).toBe(true);
  expect(withStandInPage(wps)).toBe("http://127.0.0.1:4012/0123456789abcdef");
  // Without the mark the address passes unchanged.
  const real = wps.replace("57a4d114", "67a4d114");
  expect(withStandInPage(real)).toBe(real);
});
