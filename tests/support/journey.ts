import { test } from "vitest";
import { startSignedInApplication, type SignedInApplication } from "./signedInApplication.ts";

/**
 * A test on the signed-in application that all journeys of one worker share; each gets an empty
 * workspace. A test that signs out or changes the account starts an application of its own instead.
 *
 *     journey("a note survives a restart", async ({ app }) => { … app.page … });
 */
export const journey = test.extend<{ sharedApplication: SignedInApplication; app: SignedInApplication }>({
  sharedApplication: [
    // oxlint-disable-next-line no-empty-pattern -- Vitest reads a fixture's dependencies from this pattern.
    async ({}, provide) => {
      await using application = await startSignedInApplication();
      await provide(application);
    },
    { scope: "worker" },
  ],
  app: async ({ sharedApplication }, provide) => {
    await sharedApplication.enterNewWorkspace();
    await provide(sharedApplication);
  },
});
