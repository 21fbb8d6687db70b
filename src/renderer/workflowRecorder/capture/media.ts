const VIDEO_BITS_PER_SECOND = 900_000;
const AUDIO_BITS_PER_SECOND = 48_000;
const CONTAINERS = ["video/webm;codecs=vp9,opus", "video/webm;codecs=vp8,opus", "video/webm"];
const CLEAR_VOICE = { echoCancellation: true, noiseSuppression: true };

const mediaFailure = (code: string, cause: unknown) =>
  new Error(`${code}:${cause instanceof Error ? cause.name : "UnknownError"}`, { cause });

export function stopTracks(streams: readonly MediaStream[]): void {
  for (const track of streams.flatMap((stream) => stream.getTracks())) track.stop();
}

/** The user chooses a screen or a window, which needs the click that asked for it to be recent. */
export async function openScreen(): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getDisplayMedia({
      video: { frameRate: { ideal: 5, max: 8 } },
      audio: false,
    });
  } catch (failure) {
    throw mediaFailure("WORKFLOW_RECORDER_SCREEN_CAPTURE_FAILED", failure);
  }
}

/** The chosen microphone, or any: it may have been unplugged or be in use since it was chosen. */
export async function openMicrophone(chosenId?: string): Promise<MediaStream> {
  const id = chosenId?.trim();
  const chosen = id ? [{ deviceId: { exact: id }, ...CLEAR_VOICE }, { deviceId: { exact: id } }] : [];
  let failure: unknown;
  for (const audio of [...chosen, CLEAR_VOICE, true]) {
    try {
      return await navigator.mediaDevices.getUserMedia({ audio, video: false });
    } catch (refusal) {
      failure = refusal;
    }
  }
  throw mediaFailure("WORKFLOW_RECORDER_MICROPHONE_CAPTURE_FAILED", failure);
}

export function createMediaRecorder(screen: MediaStream, microphone: MediaStream | undefined): MediaRecorder {
  const sound = [screen, ...(microphone ? [microphone] : [])].flatMap((stream) => stream.getAudioTracks());
  const mimeType = CONTAINERS.find((type) => MediaRecorder.isTypeSupported(type));
  return new MediaRecorder(new MediaStream([...screen.getVideoTracks(), ...sound]), {
    videoBitsPerSecond: VIDEO_BITS_PER_SECOND,
    ...(mimeType !== undefined && { mimeType }),
    ...(sound.length > 0 && { audioBitsPerSecond: AUDIO_BITS_PER_SECOND }),
  });
}

/** Plays the screen where nobody sees it, so that pictures can be taken of it. */
export async function playHidden(screen: MediaStream): Promise<HTMLVideoElement> {
  const video = document.createElement("video");
  video.muted = true;
  video.playsInline = true;
  video.srcObject = screen;
  await video.play();
  return video;
}
