import type { Locale } from "@corvane/localization/locales.ts";
import { test } from "vitest";
import { startSignedInApplication, type SignedInApplication } from "./signedInApplication.ts";

/**
 * A test on the signed-in application that all journeys of one worker share; each gets an empty
 * workspace. A test that signs out or changes the account starts an application of its own instead.
 *
 *     journey("a note survives a restart", async ({ app }) => { … app.page … });
 */
export const journey = test.extend<{
  applicationIn: (locale: Locale) => Promise<SignedInApplication>;
  app: SignedInApplication;
}>({
  /** Starts the shared application of that language at its first use. */
  applicationIn: [
    // oxlint-disable-next-line no-empty-pattern -- Vitest reads a fixture's dependencies from this pattern.
    async ({}, provide) => {
      const applications = new Map<Locale, Promise<SignedInApplication>>();
      await provide((locale) => {
        const running = applications.get(locale) ?? startSignedInApplication({ locale });
        applications.set(locale, running);
        return running;
      });
      for (const application of applications.values()) await (await application)[Symbol.asyncDispose]();
    },
    { scope: "worker" },
  ],
  app: async ({ applicationIn }, provide) => {
    const app = await applicationIn("zh-CN");
    await app.enterNewWorkspace();
    await provide(app);
  },
});
