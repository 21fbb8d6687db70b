import { defineConfig } from "vitest/config";

const pages = [
  "src/renderer/**/*.test.{ts,tsx}",
  "src/bridge/**/*.test.ts",
  "shared/product-ui/**/*.test.{ts,tsx}",
  "platform/desktop-shell/page/**/*.test.ts",
];

/** A limit catches what hangs. It says nothing of speed, which a busy machine would make fail. */
const limits = { testTimeout: 60_000, hookTimeout: 60_000 };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "host",
          ...limits,
          environment: "node",
          include: ["{src,shared,platform,scripts}/**/*.test.ts"],
          exclude: [...pages, "**/node_modules/**"],
        },
      },
      { test: { name: "pages", ...limits, environment: "happy-dom", include: pages } },
      {
        test: {
          name: "journeys",
          // A journey starts the whole application, some of them several times.
          testTimeout: 180_000,
          hookTimeout: 180_000,
          environment: "node",
          include: ["tests/**/*.test.ts"],
          // Lets the files of one worker share a running application.
          isolate: false,
        },
      },
    ],
  },
});
