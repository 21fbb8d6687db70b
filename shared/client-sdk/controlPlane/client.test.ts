/*
 * Checks two things about the control plane client, with a `fetch` passed in so that no network is
 * needed: which failures reach telemetry, and how soon a request ends when nothing answers.
 */
import { expect, onTestFinished, test, vi } from "vitest";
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
      // `fetch` rejects like this when there is no connection. The failure then has no status and
      // isn't reported.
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
  // The caller gets an error in each case, reported or not.
  await expect(client.getProfileV1("cvn_clt_token")).rejects.toThrow();
  expect(events.map(({ failure }) => failure.message)).toEqual(reported);
});

test("a request ends soon after the network has fallen silent", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isSilent = false;
  const client = createControlPlaneClient({
    baseUrl: "https://api.example.com",
    surface: "desktop",
    // Asked anew at each check, so the test can change the answer midway.
    isSilent: () => isSilent,
    fetch: (_url, init) =>
      new Promise((_resolve, reject) => {
        // The request never settles by itself; only the client's signal ends it.
        init?.signal?.addEventListener("abort", () => reject(init.signal?.reason));
      }),
  });
  const ended = vi.fn<(failure: Error) => void>();
  void client.getWorkspaceV1("w1", "cvn_clt_token").catch(ended);
  // Checks run every 8 seconds. The one at 8 s finds the network alive; the next, at 16 s, falls
  // within the 5 seconds added below.
  await vi.advanceTimersByTimeAsync(12_000);
  expect(ended).not.toHaveBeenCalled();
  isSilent = true;
  await vi.advanceTimersByTimeAsync(5000);
  expect(ended.mock.lastCall?.[0].message).toBe("CONTROL_PLANE_TIMEOUT");
});
