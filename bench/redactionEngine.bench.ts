/** What the warm redaction engine adds to its recognisers, and what it costs while it waits. */
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { runWarmEngine } from "../src/host/desensitization/engine/runners.ts";
import { DesensitizationWorker } from "../src/host/desensitization/engine/worker.ts";
import { redactionRequest, unpackRedactionEngine } from "../tests/support/redactionEngine.ts";
import { median, report } from "./report.ts";
import { descendantTicks } from "./support/processTime.ts";

const SIZE = 1024 * 1024;
const ROUNDS = 5;
const IDLE_MS = 20_000;

// Leaves with code 0, so that a skipped run isn't taken for a failed one. In CI it goes on even
// without the variable.
if (process.platform !== "linux" || (!process.env["CORVANE_REDACTION_RELEASE"] && !process.env["CI"])) {
  console.log("skipped: set CORVANE_REDACTION_RELEASE to a release from scripts/redactionRelease.ts");
  process.exit(0);
}

/** Different in each line, as texts are: the engine remembers what it has looked at. */
const line = (index: number) =>
  `第${index}条：客户张伟${index % 97}于昨天确认了第${index}号合同的交付时间，联系电话 138${String(index).padStart(8, "0")}，` +
  `由上海分部的同事跟进项目的进度和质量。The delivery was confirmed by mail${index}@example.com.\n`;

const logLine = (index: number) =>
  `08:30:00.${index % 1000} INFO 192.168.${(index >> 8) % 256}.${index % 256} user${index}@example.com ` +
  `138${String(index).padStart(8, "0")} ${index % 900} ms\n`;

function text(seed: number): string {
  let content = "";
  // Each seed begins 100,000 lines further on. A text of this size needs far fewer, so no two
  // inputs share a line. Lines are added 200 at a time because each check measures the whole text
  // again.
  for (let index = seed * 100_000; Buffer.byteLength(content) < SIZE; index += 200) {
    for (let next = 0; next < 200; next++) content += line(index + next);
  }
  // Turns the limit in bytes into one in characters, by the text's own average: 700,000 characters
  // in 1,100,000 bytes are cut to 667,275. The mixture is much the same throughout, so the result
  // is close to 1 MiB.
  return content.slice(0, Math.floor((content.length * SIZE) / Buffer.byteLength(content)));
}

/** Only the recognisers, in a process that has loaded them. */
const BARE = `
import json, sys, time
sys.path.insert(0, sys.argv[1] + "/src")
from desensitization_engine.commands import Performance
from desensitization_engine.names import NameRecognizer
from desensitization_engine.recognition import Recognizer
names = NameRecognizer(json.load(open(sys.argv[2]))["hanlp"])
policy = json.loads(sys.argv[3])
for file in sys.argv[4:]:
    content = open(file, encoding="utf-8").read()
    recognizer = Recognizer(policy, [], lambda: names, Performance())
    started = time.perf_counter()
    recognizer.find(content)
    print((time.perf_counter() - started) * 1000)
`;

using engine = unpackRedactionEngine();
const { installation } = engine;
const folder = path.dirname(installation.resources);
const files = Array.from({ length: ROUNDS }, (_, index) => {
  const input = path.join(folder, `input-${index}.txt`);
  writeFileSync(input, text(index));
  return { input, output: path.join(folder, `output-${index}.txt`) };
});
/**
 * One worker for all runs, so that the engine stays loaded from one request to the next.
 */
const worker = new DesensitizationWorker();
const run = (request: object) => runWarmEngine(worker, installation, request, { scope: "bench" });
try {
  // Loading happens here, before the first text is timed.
  await run({ warmup: true });
  // Taken from a request without files, so that the bare recognisers work under the same policy as
  // the engine.
  const { policy } = redactionRequest([]) as { policy: object };
  const prepared: number[] = [];
  const bare: number[] = [];
  // In turns, so that other work on this computer slows both alike.
  for (const file of files) {
    const started = performance.now();
    const { failedCount } = await run(redactionRequest([file]));
    prepared.push(performance.now() - started);
    // A text that was refused might have taken hardly any time, and would make the engine look
    // fast.
    if (failedCount !== 0) throw new Error("The engine refused the text.");
    // The order is the one in which the script reads its arguments: directory, resources, policy,
    // then the file. With -I Python ignores the user's own settings and packages, and with -B it
    // writes no compiled files into the installation.
    const args = [
      "-I",
      "-B",
      "-c",
      BARE,
      installation.directory,
      installation.resources,
      JSON.stringify(policy),
    ];
    // The script times only the search itself and prints one number for each file. With a single
    // file, the whole output is that number.
    bare.push(Number(execFileSync(installation.python, [...args, file.input], { encoding: "utf8" })));
  }
  console.log(`recognisers alone: ${median(bare).toFixed(0)} ms for 1 MiB`);
  report("1 MiB of text", median(prepared) / median(bare), "times its recognisers", 1.5);

  // Nearly every value begins like thousands of others.
  const timeFor = async (lines: number) => {
    // The number of lines is part of the name, so the two logs don't overwrite each other.
    const file = { input: path.join(folder, `${lines}.log`), output: path.join(folder, `${lines}.copy.log`) };
    writeFileSync(file.input, Array.from({ length: lines }, (_, index) => logLine(index)).join(""));
    const started = performance.now();
    const { failedCount } = await run(redactionRequest([file]));
    if (failedCount !== 0) throw new Error("The engine refused the log.");
    return performance.now() - started;
  };
  const short = await timeFor(60_000);
  console.log(`60,000 log lines: ${short.toFixed(0)} ms`);
  // 2.5 times as many lines may take 2.6 times as long, so the time has to grow with the length.
  // If it grew with the square, the result would be 6.25.
  report("150,000 log lines", (await timeFor(150_000)) / short, "times the time of 60,000", 2.6);

  // In ticks of 10 ms; this program has started nothing else that still runs.
  const processor = () => [...descendantTicks().values()].reduce((sum, ticks) => sum + ticks * 10, 0);
  // Lets work end that still follows from the last request, so that it isn't counted as idling.
  await delay(1_000);
  const before = processor();
  await delay(IDLE_MS);
  // With a limit of 0, not a single tick may pass in the 20 seconds.
  report(`idle engine, ${IDLE_MS / 1000} s`, processor() - before, "ms of processor time", 0);
} finally {
  // Comes before the unpacked engine is disposed of, which happens when the module's scope ends,
  // and also after an error.
  await worker.close();
}
