import { defineConfig } from "vitest/config";

const pages = [
  "src/renderer/**/*.test.{ts,tsx}",
  "src/bridge/**/*.test.ts",
  "shared/product-ui/**/*.test.{ts,tsx}",
  "platform/desktop-shell/page/**/*.test.ts",
];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "host",
          environment: "node",
          include: ["{src,shared,platform,scripts}/**/*.test.ts"],
          exclude: [...pages, "**/node_modules/**"],
        },
      },
      { test: { name: "pages", environment: "happy-dom", include: pages } },
      {
        test: {
          name: "journeys",
          environment: "node",
          include: ["tests/**/*.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
