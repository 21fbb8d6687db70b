/*
 * Reasons why files can't be redacted. Two concern the batch as a whole, its number of files and
 * its total size; the others concern a single file.
 */
import { defineMessages } from "./define.ts";

/**
 * `batchTooLarge` is separate from `fileTooLarge` because files that each fit can still exceed the
 * limit together. No text names a number, so a limit can change without touching them.
 */
export const desensitizationErrorMessages = defineMessages({
  "desensitization.error.tooManyFiles": [
    "文件太多，请分批脱敏。",
    "Too many files to redact at once. Send them in smaller groups.",
    "ファイルが多すぎます。分けてマスキングしてください。",
    "파일이 너무 많습니다. 나누어 비식별 처리하세요.",
  ],
  "desensitization.error.fileInvalid": [
    "文件为空或无法读取。",
    "The file is empty or can't be read.",
    "ファイルが空か、読み取れません。",
    "파일이 비어 있거나 읽을 수 없습니다.",
  ],
  "desensitization.error.fileTooLarge": [
    "文件太大，无法脱敏。",
    "The file is too large to redact.",
    "ファイルが大きすぎてマスキングできません。",
    "파일이 너무 커서 비식별 처리할 수 없습니다.",
  ],
  "desensitization.error.formatUnsupported": [
    "此格式的文件无法脱敏。",
    "Files of this format can't be redacted.",
    "この形式のファイルはマスキングできません。",
    "이 형식의 파일은 비식별 처리할 수 없습니다.",
  ],
  "desensitization.error.batchTooLarge": [
    "文件总大小超出脱敏上限。",
    "Together the files are too large to redact.",
    "ファイルの合計サイズがマスキングの上限を超えています。",
    "파일의 전체 크기가 비식별 처리 한도를 넘었습니다.",
  ],
});
