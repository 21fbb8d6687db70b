const MEBIBYTE = 1024 * 1024;

export const KNOWLEDGE_AUDIO_MAX_MB = 1024;
export const KNOWLEDGE_VIDEO_MAX_MB = 5 * 1024;
/** What speech models accept in one upload; larger recordings can only be played. */
export const SPEECH_FILE_MAX_MB = 25;

const audio = new Set(["mp3", "wav", "m4a", "aac", "ogg", "flac"]);
const video = new Set(["mp4", "mov", "webm"]);

/** How large a sound or film for the knowledge centre may be; nothing for any other file. */
export function knowledgeMediaMaximumBytes(filename: string): number | undefined {
  const extension = filename.slice(filename.lastIndexOf(".") + 1).toLowerCase();
  if (audio.has(extension)) return KNOWLEDGE_AUDIO_MAX_MB * MEBIBYTE;
  if (video.has(extension)) return KNOWLEDGE_VIDEO_MAX_MB * MEBIBYTE;
  return undefined;
}
