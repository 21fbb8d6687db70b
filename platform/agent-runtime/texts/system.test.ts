/*
 * Checks the system prompt at two levels: `instructionsFor` directly, with a minimal turn made by
 * hand, and through whole conversations, where the requests that the model received are compared.
 */
import { expect, test, vi } from "vitest";
import { startConversation } from "../testing/conversation.ts";
import { instructionsFor } from "./system.ts";

test("an agent knows how far its user's clock is from UTC, also after the clocks change", () => {
  vi.useFakeTimers({ now: Date.UTC(2027, 0, 10, 12) });
  // Offsets count minutes with the sign reversed, so -60 stands for UTC+01:00. The simulated
  // change comes at 01:00 UTC on 28 March.
  vi.spyOn(Date.prototype, "getTimezoneOffset").mockImplementation(function (this: Date) {
    return this.getTime() < Date.UTC(2027, 2, 28, 1) ? -60 : -120;
  });
  const session = { settings: { callableSkills: [] }, conversation: {}, hasCapability: () => false };
  const turn = { session, prompt: { requester: {} }, roster: [], locale: "en-US" };
  expect(instructionsFor(turn as never)["date"]).toMatch(
    /^Today is 2027-01-10 \(UTC\+01:00; from 2027-03-2\d UTC\+02:00\), a Sunday\.$/,
  );
});

test("colleagues who ask an agent in the background share its instructions, and it knows who asks", async () => {
  const ask = async (displayName: string) => {
    const sessionSettings = { CORVANE_BACKGROUND_RUN: "1" };
    const { model, prompt } = await startConversation(["Done"], { sessionSettings });
    await prompt("Paint the fence", { requester: { displayName, locale: "en-US" } });
    return model.requests[0]?.messages ?? [];
  };
  const [ann, bob] = await Promise.all([ask("Ann"), ask("Bob")]);
  // The first message has to be the same for both, and the name of whoever asks comes in the last
  // one.
  expect(ann[0]).toEqual(bob[0]);
  expect(bob.at(-1)?.content).toMatch(/Bob[^]*Paint the fence$/);
});
