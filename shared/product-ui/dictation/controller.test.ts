import { afterEach, expect, test, vi } from "vitest";
import { captureMicrophone } from "./audio.ts";
import { createBrowserWorkbenchDictationController, type DictationPorts } from "./controller.ts";

vi.mock(import("./audio.ts"), async (original) => ({
  ...(await original()),
  canCaptureMicrophone: () => true,
  captureMicrophone: vi.fn(),
}));

afterEach(() => void vi.useRealTimers());

async function start(
  transcribe: (chunk: { audioBase64: string; final: boolean }) => Promise<{ text: string }>,
) {
  const [release, close, onError, onSlept] = [vi.fn(), vi.fn(async () => {}), vi.fn(), vi.fn()];
  vi.mocked(captureMicrophone).mockResolvedValue(release);
  const ports: DictationPorts = {
    availability: async () => ({ available: true, mode: "STREAMING" }),
    transcribe: () => Promise.reject(new Error("not streamed")),
    openStream: async () => ({ transcribe, close }),
  };
  const recording = await createBrowserWorkbenchDictationController(ports).start({
    onText() {},
    onLevel() {},
    onSlept,
    onError,
  });
  const speak = (amplitude: number, frames: number) => {
    for (let index = 0; index < frames; index += 1)
      vi.mocked(captureMicrophone).mock.lastCall?.[0](new Float32Array(1024).fill(amplitude));
  };
  return { recording, speak, release, close, onError, onSlept };
}

test("every sample is sent once and in order, and silence alone is not sent", async () => {
  const chunks: [number, boolean][] = [];
  const transcribe = async ({ audioBase64, final }: { audioBase64: string; final: boolean }) => ({
    text: `${chunks.push([atob(audioBase64).length / 2048, final])}`,
  });
  const silent = await start(transcribe);
  silent.speak(0, 20);
  expect(await silent.recording.stop()).toBe("");

  const { recording, speak, close } = await start(transcribe);
  speak(0.5, 16);
  expect(await recording.stop()).toBe("3");
  expect(chunks).toEqual([
    [7, false],
    [7, false],
    [2, true],
  ]);
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce());
});

test("what was not recognised before the connection was lost goes to the next one", async () => {
  const sent: string[] = [];
  const texts = ["first", "first", undefined, "", "second", "second third"];
  const { recording, speak, onError } = await start(async ({ audioBase64 }) => {
    const text = texts[sent.push(`${atob(audioBase64).length / 2048}`) - 1];
    if (text === undefined) throw new Error("SPEECH_STREAM_TIMEOUT");
    return { text };
  });
  speak(0.5, 23);
  expect(await recording.stop()).toBe("first second third");
  expect(sent).toEqual(["7", "7", "7", "7", "7", "2"]);
  expect(onError).not.toHaveBeenCalled();
});

test("what was said before the computer slept is kept, and nothing after it is heard", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const sent: number[] = [];
  // Many recognise nothing before the end, and have forgotten it all by the morning.
  const { recording, speak, release, close, onSlept } = await start(async ({ audioBase64, final }) => {
    sent.push(atob(audioBase64).length / 2048);
    return { text: final && close.mock.calls.length === 1 ? "All of it" : "" };
  });
  speak(0.5, 9);
  await vi.waitFor(() => expect(sent).toEqual([7]));
  vi.setSystemTime(Date.now() + 10 * 3_600_000);
  speak(0.5, 1);
  await vi.waitFor(() => expect(onSlept).toHaveBeenCalledOnce());
  expect(release).toHaveBeenCalled();
  expect(await recording.stop()).toBe("All of it");
  expect(sent).toEqual([7, 7, 2]);
});

test("a failed chunk is reported once and releases the microphone", async () => {
  const { speak, release, onError } = await start(() => Promise.reject(new Error("MODEL_USAGE_DENIED")));
  speak(0.5, 21);
  await vi.waitFor(() => expect(release).toHaveBeenCalled());
  expect(onError).toHaveBeenCalledOnce();
});
