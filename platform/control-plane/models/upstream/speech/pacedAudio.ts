const FRAME_MS = 40;
/** Providers end a stream that is silent for some seconds, even if nobody speaks. */
const MAX_GAP_MS = 1000;
/** A computer that was busy or asleep doesn't send all it missed at once. */
const MAX_DELAY_MS = 5 * FRAME_MS;

/** Sends 16-bit mono audio as fast as it is spoken, at most twice as fast while there is a backlog, and silence in gaps. */
export function paceAudio(sampleRate: number, send: (frame: Buffer) => void) {
  const bytesPerSecond = sampleRate * 2;
  const frameLength = (bytesPerSecond * FRAME_MS) / 1000;
  const silence = Buffer.alloc(frameLength);
  const sent = Promise.withResolvers<void>();
  let waiting: Buffer = Buffer.alloc(0);
  let due = performance.now();
  let lastAudioAt = due;
  let isLast = false;
  let isStopped = false;

  function sendFrame(now: number): void {
    const isGap = now - lastAudioAt > MAX_GAP_MS;
    if (waiting.length >= frameLength || (waiting.length > 0 && (isLast || isGap))) {
      send(waiting.subarray(0, frameLength));
      waiting = waiting.subarray(frameLength);
      lastAudioAt = now;
    } else if (isLast) {
      stop();
    } else if (isGap) {
      send(silence);
    }
  }

  const timer = setInterval(() => {
    const now = performance.now();
    for (due = Math.max(due, now - MAX_DELAY_MS); due <= now && !isStopped;) {
      due += waiting.length > bytesPerSecond ? FRAME_MS / 2 : FRAME_MS;
      sendFrame(now);
    }
  }, FRAME_MS / 2);
  function stop(): void {
    isStopped = true;
    clearInterval(timer);
    sent.resolve();
  }

  return {
    write(audio: Buffer): void {
      waiting = Buffer.concat([waiting, audio]);
    },
    /** Settles once everything has been sent. */
    finish(): Promise<void> {
      isLast = true;
      return sent.promise;
    },
    stop,
  };
}
