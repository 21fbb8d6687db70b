import { afterAll, vi } from "vitest";
import { WAIT_LIMIT_MS } from "./testLimits.ts";

// Vitest has no setting for these two, and their default of one second does not hold on a busy machine.
const { waitFor, waitUntil } = vi;
const withLimit = (options: Parameters<typeof waitFor>[1]) =>
  typeof options === "number" ? options : { timeout: WAIT_LIMIT_MS, ...options };

vi.waitFor = (check, options) => waitFor(check, withLimit(options));
vi.waitUntil = (check, options) => waitUntil(check, withLimit(options));

// What npm exports depends on where it is installed, and would reach the search path of what tests start.
for (const name of Object.keys(process.env)) if (name.startsWith("npm_")) delete process.env[name];

// Where files share their modules and globals, none may leave its own to the next.
afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

// A hidden toast, for one, has a timer that outlives the last test, and would run without a window.
if ("window" in globalThis) {
  const timers = new Set<NodeJS.Timeout>();
  globalThis.setTimeout = new Proxy(globalThis.setTimeout, {
    apply(start, self, options) {
      const timer: NodeJS.Timeout = Reflect.apply(start, self, options);
      timers.add(timer);
      return timer;
    },
  });
  afterAll(() => timers.forEach((timer) => clearTimeout(timer)));
}
