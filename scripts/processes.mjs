// What the set-up runs and how it shows that. Plain JavaScript without dependencies, as in setup.mjs.
import { spawn } from "node:child_process";

/**
 * Says what is being done, and to who watches also for how long. The work can say what it does next.
 *
 * @template Result
 * @param {string} title
 * @param {(say: (title: string) => void) => Promise<Result>} work
 */
export async function during(title, work) {
  const isWatched = process.stderr.isTTY;
  const startedAt = Date.now();
  let said = title;
  const show = () => {
    const seconds = Math.floor((Date.now() - startedAt) / 1000);
    const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
    process.stderr.write(isWatched ? `\r${said} … ${time}\u001B[K` : `${said} …\n`);
  };
  show();
  const timer = isWatched ? setInterval(show, 1000) : undefined;
  try {
    return await work((next) => {
      if (next === said) return;
      said = next;
      show();
    });
  } finally {
    clearInterval(timer);
    if (isWatched) process.stderr.write("\n");
  }
}

/**
 * Runs a program without stopping this one, and gives what it printed.
 *
 * @param {readonly string[]} command
 * @param {import("node:child_process").SpawnOptions} [options]
 * @returns {Promise<{ ok: boolean; output: string }>}
 */
export function run([file = "", ...values], options = {}) {
  return new Promise((resolve) => {
    const child = spawn(file, values, { stdio: ["ignore", "pipe", "pipe"], ...options });
    let output = "";
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding("utf8").on("data", (text) => (output += text));
    }
    child.on("error", ({ message }) => resolve({ ok: false, output: message }));
    child.on("close", (code) => resolve({ ok: code === 0, output }));
  });
}

/**
 * Ends as the program does. The terminal's own signals reach it too; those sent to this process alone do not. On
 * Windows there are none of the latter, and to pass one on would kill the program while it is ending in order.
 *
 * @param {import("node:child_process").ChildProcess} program
 */
export function endWith(program) {
  for (const signal of /** @type {const} */ (["SIGINT", "SIGTERM", "SIGHUP"])) {
    process.on(signal, () => {
      if (signal !== "SIGINT" && process.platform !== "win32") program.kill(signal);
    });
  }
  program.on("exit", (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
}
