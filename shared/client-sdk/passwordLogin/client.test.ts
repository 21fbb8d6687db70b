/*
 * Runs the login client against canned responses and checks which error a failed policy request
 * ends in. No network is used, as the injected fetch ignores its arguments.
 */
import { expect, test } from "vitest";
import { isNetworkConnectionFailure } from "../controlPlane/failure.ts";
import { createProductPasswordLoginClient } from "./client.ts";

/**
 * The async wrapper turns a throw in respond into a rejected promise, which is how a real fetch
 * reports a failed connection.
 */
const client = (respond: () => Response) =>
  createProductPasswordLoginClient("https://api.example.com/", async () => respond(), "1.0.0");

test.each([
  [
    "a refusal",
    () => Response.json({ code: "IDENTITY_RATE_LIMITED" }, { status: 429 }),
    "IDENTITY_RATE_LIMITED",
  ],
  ["a redirect", () => Response.redirect("https://elsewhere.example"), "IDENTITY_SERVICE_UNAVAILABLE"],
  ["some network's own page", () => new Response("<html>"), "IDENTITY_SERVICE_UNAVAILABLE"],
  ["no policy", () => Response.json({}), "IDENTITY_SERVICE_UNAVAILABLE"],
])("%s maps to an actionable error", async (_what, respond, code) => {
  await expect(client(respond).policy()).rejects.toMatchObject({ code, message: code });
});

test("a network error can still be distinguished from a server error", async () => {
  const offline = client(() => {
    throw new TypeError("fetch failed");
  });
  // Catching the error as a value lets both checks look at the same object.
  const failure = await offline.policy().catch((caught: unknown) => caught);
  expect(failure).toMatchObject({ code: "IDENTITY_SERVICE_UNAVAILABLE" });
  expect(isNetworkConnectionFailure(failure)).toBe(true);
});
