/*
 * Holds the default limits, file types and switches of the knowledge settings, and works out how
 * many bytes a file may have. Limits are kept in mebibytes, and `maximumBytes` turns them into
 * bytes.
 */
import { KNOWLEDGE_FILE_TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import {
  KNOWLEDGE_AUDIO_MAX_MB,
  KNOWLEDGE_VIDEO_MAX_MB,
  knowledgeMediaMaximumBytes,
} from "@corvane/client-sdk/files/uploadLimits.ts";

const MEBIBYTE = 1024 * 1024;
export const MAX_DOCUMENT_MB = 200;
export const MAX_MEDIA_BYTES = KNOWLEDGE_VIDEO_MAX_MB * MEBIBYTE;

const AUDIO = ["mp3", "wav", "m4a", "aac", "ogg", "flac"];
const VIDEO = ["mp4", "mov", "webm"];
const OTHERS = ["doc", "xls", "ppt", "png", "jpg", "jpeg", "gif", "webp", "bmp"];

export const DEFAULT_SETTINGS = {
  maximumDocumentMb: MAX_DOCUMENT_MB,
  maximumAudioMb: KNOWLEDGE_AUDIO_MAX_MB,
  maximumVideoMb: KNOWLEDGE_VIDEO_MAX_MB,
  allowedExtensions: [...KNOWLEDGE_FILE_TYPES.keys(), ...OTHERS, ...AUDIO, ...VIDEO] as readonly string[],
  aiTags: true,
  transcription: true,
};

export type SettingValues = typeof DEFAULT_SETTINGS;

export function maximumBytes(values: SettingValues, fileName: string, extension: string): number {
  // The file name decides whether it is media at all. Only then does the extension matter, and
  // whatever isn't in `AUDIO` gets the video limit. At 200 MB, a document may have 200 * 1,048,576
  // = 209,715,200 bytes.
  if (knowledgeMediaMaximumBytes(fileName) === undefined) return values.maximumDocumentMb * MEBIBYTE;
  return (AUDIO.includes(extension) ? values.maximumAudioMb : values.maximumVideoMb) * MEBIBYTE;
}
