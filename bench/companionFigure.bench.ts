/** What the companion's figure on the desktop adds to an idle application. Needs Linux and Xvfb. */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { setTimeout as delay } from "node:timers/promises";
import type { DigitalCompanionSnapshot } from "../src/shared/digitalCompanion/types.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { report } from "./report.ts";
import { descendantTicks } from "./support/processTime.ts";

const SETTLE_MS = 15_000;
const MEASURE_MS = 60_000;
/**
 * Turns processor ticks into seconds in idleShare().
 */
const TICKS_PER_SECOND = 100;

// spawnSync sets an error when the program can't be started, for instance because it isn't
// installed. Leaving with 0 keeps a skipped benchmark from counting as a failed one.
if (process.platform !== "linux" || spawnSync("Xvfb", ["-help"]).error) {
  console.log("skipped: needs Linux and Xvfb");
  process.exit(0);
}

/**
 * Derived from the process id to keep runs at the same time apart: 12345 % 900 is 645, which gives
 * :745. The number lies between 100 and 999, away from the low ones that desktops use.
 */
const display = `:${100 + (process.pid % 900)}`;
const screen = spawn("Xvfb", [display, "-screen", "0", "1600x1000x24"], { stdio: "ignore" });

/** The screen's own process is no part of the application. */
async function idleShare(): Promise<number> {
  await delay(SETTLE_MS);
  const before = descendantTicks();
  await delay(MEASURE_MS);
  // Sums differences per process. One that started during the measurement has no earlier value and
  // counts from 0.
  let ticks = 0;
  for (const [pid, total] of descendantTicks())
    if (pid !== screen.pid) ticks += total - (before.get(pid) ?? 0);
  // For example, 30 ticks are 0.3 s, and over 60 s that is 0.5 % of one core. Several busy
  // processes together can exceed 100.
  return (100 * ticks) / TICKS_PER_SECOND / (MEASURE_MS / 1000);
}

try {
  // Gives the screen time to accept connections before the application starts on it.
  await delay(1000);
  // Belongs to this block, so the application is disposed before the finally block takes its
  // screen away.
  await using app = await startSignedInApplication({
    environment: { CORVANE_HEADLESS: "0", DISPLAY: display, WAYLAND_DISPLAY: "" },
  });
  const { id } = app.workspace;
  const load = () => app.invoke<DigitalCompanionSnapshot>("digitalCompanion.load", id);
  // Read once and sent back unchanged, so that the two measurements differ in nothing but whether
  // the companion is enabled.
  const { name, mission, personality, avatar } = await load();
  const profile = { name, mission, personality, avatar };
  const show = (enabled: boolean) =>
    app.invoke("digitalCompanion.update", id, { enabled, ...profile }, { enabled: !enabled, ...profile });
  const without: number[] = [];
  const withFigure: number[] = [];
  for (const enabled of [false, true]) {
    await show(enabled);
    (enabled ? withFigure : without).push(await idleShare());
  }
  console.log(`       without ${without[0]?.toFixed(2)}, with the figure ${withFigure[0]?.toFixed(2)}`);
  // The difference between two shares, so what the idle application uses anyway cancels out.
  report("companion figure, idle", (withFigure[0] ?? 0) - (without[0] ?? 0), "% of a core", 0.5);
} finally {
  screen.kill();
  await once(screen, "exit");
}
