import { expect, test } from "vitest";
import type { ClientErrorEvent } from "../errors/clientErrors.ts";
import { createControlPlaneClient } from "./client.ts";

test.each<[string, () => Response, string[]]>([
  ["a refused token", () => Response.json({ code: "IDENTITY_TOKEN_INVALID" }, { status: 401 }), []],
  ["a server at fault", () => Response.json({ code: "BROKEN" }, { status: 500 }), ["BROKEN"]],
  ["a page in place of an answer", () => new Response("<html>"), ["CONTROL_PLANE_RESPONSE_INVALID"]],
  ["a redirect", () => Response.redirect("https://elsewhere.example"), ["CONTROL_PLANE_REDIRECT_REFUSED"]],
  [
    "a lost network",
    () => {
      throw new TypeError("fetch failed");
    },
    [],
  ],
])("%s is reported to support only if it is not a routine failure", async (_what, respond, reported) => {
  const events: ClientErrorEvent[] = [];
  const client = createControlPlaneClient({
    baseUrl: "https://api.example.com",
    surface: "desktop",
    fetch: async () => respond(),
    telemetry: { onEvent: (event) => events.push(event) },
  });
  await expect(client.getProfileV1("cvn_clt_token")).rejects.toThrow();
  expect(events.map(({ failure }) => failure.message)).toEqual(reported);
});
