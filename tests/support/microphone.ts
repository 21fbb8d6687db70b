/*
 * Synthesizes a WAV file in a temporary folder and names it in the Chromium switches that replace
 * the real microphone. Disposing removes the folder, so the browser should have ended by then.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";

const RATE = 16_000;

/** Three seconds of a voice-like tone, then one of silence, which the browser plays again and again. */
function speechFile(folder: string): string {
  const samples = 4 * RATE;
  // Four seconds are 64,000 samples of two bytes, so 128,000 bytes follow the 44-byte header. The
  // buffer starts as zeros, which makes the last second silent without writing it.
  const sound = Buffer.alloc(44 + samples * 2);
  sound.write("RIFF", 0);
  // RIFF counts only what follows this field: 128,044 - 8 = 128,036.
  sound.writeUInt32LE(sound.length - 8, 4);
  sound.write("WAVEfmt ", 8);
  sound.writeUInt32LE(16, 16);
  [1, 1].forEach((value, at) => sound.writeUInt16LE(value, 20 + at * 2));
  sound.writeUInt32LE(RATE, 24);
  sound.writeUInt32LE(RATE * 2, 28);
  [2, 16].forEach((value, at) => sound.writeUInt16LE(value, 32 + at * 2));
  sound.write("data", 36);
  sound.writeUInt32LE(samples * 2, 40);
  for (let at = 0; at < 3 * RATE; at += 1) {
    const time = at / RATE;
    const voice = Math.sin(time * 1100) + Math.sin(time * 2400) / 2 + Math.sin(time * 5100) / 4;
    // The three sines add up to at most 1.75, so the peak stays below 15,750 and fits a signed
    // 16-bit sample. The outer sine makes the loudness rise and fall.
    sound.writeInt16LE(Math.round(voice * 9000 * Math.abs(Math.sin(time * 12))), 44 + at * 2);
  }
  const file = path.join(folder, "speech.wav");
  writeFileSync(file, sound);
  return file;
}

/** A microphone at which somebody speaks, for `browserSwitches`. */
export function createSpeakingMicrophone() {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-microphone-"));
  return {
    browserSwitches: [
      "--use-fake-device-for-media-stream",
      `--use-file-for-fake-audio-capture=${speechFile(folder)}`,
    ],
    [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true }),
  };
}
