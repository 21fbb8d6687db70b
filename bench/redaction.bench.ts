/** Worst-case inputs for the redactor, against ordinary ones of the same length. */
import { createRedactor, transcriptRedaction } from "../shared/client-sdk/text/redaction.ts";
import { report } from "./report.ts";

const LENGTH = 1024 * 1024;
/**
 * Rounds the repeats up and then cuts, so each filling has exactly the same length whatever its
 * pattern.
 */
const fill = (text: string) => text.repeat(Math.ceil(LENGTH / text.length)).slice(0, LENGTH);

function milliseconds(text: string, size: number): number {
  const start = performance.now();
  // A new redactor for each run, so nothing is carried over from the text before. The flush is
  // timed too, as it deals with what was held back.
  const redactor = createRedactor(transcriptRedaction);
  for (let at = 0; at < text.length; at += size) redactor.push(text.slice(at, at + size));
  redactor.flush();
  return performance.now() - start;
}

const ordinary = fill('The quick brown fox, 今天天气不错。 {"token":"abc","name":"value"} ');
const rubbish = {
  backslashes: `token: "${fill("\\")}`,
  blanks: `token${fill(" ")}`,
  "a name without end": fill("token"),
  "a value without end": `token=${fill("x")}`,
  "quotes that close nothing": `token=${fill('"x')}`,
  "secrets only": fill("token: a "),
  "schemes only": fill("basic abc "),
};

// The first size is longer than any of the texts, prefix included, so the loop pushes once. Pieces
// of 16 make 65,536 pushes or a few more.
for (const [size, cut] of [
  [LENGTH * 2, "whole"],
  [16, "in pieces of 16"],
] as const) {
  // Not counted: it gives the engine time to compile the code, which would otherwise make the
  // yardstick slow and the limit too generous.
  milliseconds(ordinary, size);
  const yardstick = milliseconds(ordinary, size);
  console.log(`ordinary text, ${cut}: ${yardstick.toFixed(1)} ms a megabyte`);
  for (const [name, text] of Object.entries(rubbish)) {
    report(`${name}, ${cut}`, milliseconds(text, size) / yardstick, "times ordinary text", 10);
  }
}
