import { defineConfig } from "vitest/config";
import { LongestFirst } from "./scripts/testOrder.ts";

const pages = [
  "src/renderer/**/*.test.{ts,tsx}",
  "src/bridge/**/*.test.ts",
  "shared/product-ui/**/*.test.{ts,tsx}",
  "platform/desktop-shell/page/**/*.test.ts",
];

/** Code that reaches the system only through ports, files and sockets, and so needs no process of its own. */
const services = [
  "src/{main,shared}/**/*.test.ts",
  "shared/{client-sdk,localization}/**/*.test.ts",
  "platform/control-plane/**/*.test.ts",
];

/** A limit catches what hangs. It says nothing of speed, which a busy machine would make fail. */
const limits = { testTimeout: 60_000, hookTimeout: 60_000 };

// Loading modules costs more than most tests do, so each project has the cheapest pool that suits it.
// Except in journeys, every file still gets its own modules and globals.
export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        test: {
          name: "host",
          ...limits,
          environment: "node",
          include: ["{src,shared,platform,scripts}/**/*.test.ts"],
          exclude: [...pages, ...services, "**/node_modules/**"],
        },
      },
      { test: { name: "services", ...limits, environment: "node", pool: "threads", include: services } },
      { test: { name: "pages", ...limits, environment: "happy-dom", pool: "threads", include: pages } },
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
