import { expect, test } from "vitest";
import { isNetworkConnectionFailure } from "../controlPlane/failure.ts";
import { createProductPasswordLoginClient } from "./client.ts";

const client = (answer: () => Response) =>
  createProductPasswordLoginClient("https://api.example.com/", async () => answer(), "1.0.0");

test.each([
  [
    "a refusal",
    () => Response.json({ code: "IDENTITY_RATE_LIMITED" }, { status: 429 }),
    "IDENTITY_RATE_LIMITED",
  ],
  ["a redirect", () => Response.redirect("https://elsewhere.example"), "IDENTITY_SERVICE_UNAVAILABLE"],
  ["some network's own page", () => new Response("<html>"), "IDENTITY_SERVICE_UNAVAILABLE"],
  ["no policy", () => Response.json({}), "IDENTITY_SERVICE_UNAVAILABLE"],
])("%s tells the user what can be done", async (_what, answer, code) => {
  await expect(client(answer).policy()).rejects.toMatchObject({ code, message: code });
});

test("a lost network can still be told from a server at fault", async () => {
  const offline = client(() => {
    throw new TypeError("fetch failed");
  });
  const failure = await offline.policy().catch((caught: unknown) => caught);
  expect(failure).toMatchObject({ code: "IDENTITY_SERVICE_UNAVAILABLE" });
  expect(isNetworkConnectionFailure(failure)).toBe(true);
});
