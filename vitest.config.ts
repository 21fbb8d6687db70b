import { defineConfig } from "vitest/config";
import { JOURNEY_LIMIT_MS, TEST_LIMIT_MS, WAIT_LIMIT_MS } from "./scripts/testLimits.ts";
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
  // Replaces a module, which others would then get too.
  "platform/control-plane/login/login.test.ts",
];

/** Opens real windows, whose scripts are built. */
const shell = ["platform/desktop-shell/**/*.test.ts"];

/** Each starts a control plane of its own from the same many modules. */
const controlPlane = ["platform/control-plane/**/*.test.ts"];

const limits = (testTimeout: number) => ({
  testTimeout,
  hookTimeout: testTimeout,
  expect: { poll: { timeout: WAIT_LIMIT_MS } },
  setupFiles: ["scripts/testSetup.ts"],
});

// Loading modules costs more than most tests do, so each project has the cheapest pool that suits it.
// Except on the control plane and in journeys, every file still gets its own modules and globals.
export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        test: {
          name: "host",
          ...limits(TEST_LIMIT_MS),
          environment: "node",
          include: ["{src,shared,platform,scripts}/**/*.test.ts"],
          exclude: [...pages, ...services, ...controlPlane, ...shell, "**/node_modules/**"],
        },
      },
      {
        test: {
          name: "shell",
          ...limits(TEST_LIMIT_MS),
          globalSetup: "scripts/buildForTests.ts",
          environment: "node",
          include: shell,
          exclude: pages,
        },
      },
      {
        test: {
          name: "services",
          ...limits(TEST_LIMIT_MS),
          environment: "node",
          pool: "threads",
          include: services,
        },
      },
      {
        test: {
          name: "control plane",
          ...limits(TEST_LIMIT_MS),
          environment: "node",
          pool: "threads",
          include: controlPlane,
          exclude: services,
          // Loading its modules takes longer than most of its tests.
          isolate: false,
        },
      },
      {
        test: {
          name: "pages",
          ...limits(TEST_LIMIT_MS),
          environment: "happy-dom",
          pool: "threads",
          include: pages,
        },
      },
      {
        test: {
          name: "journeys",
          ...limits(JOURNEY_LIMIT_MS),
          globalSetup: "scripts/buildForTests.ts",
          environment: "node",
          include: ["tests/**/*.test.ts"],
          // Lets the files of one worker share a running application.
          isolate: false,
        },
      },
    ],
  },
});
