/*
 * Reports how saving an attachment ended: one text for success, the others for the different
 * reasons it can fail.
 */
import { defineMessages } from "./define.ts";

/**
 * The advice depends on the cause: a general failure suggests another try, whereas a denied or
 * unavailable location asks for another folder. `downloadUnavailable` concerns the file itself,
 * `downloadPathUnavailable` the place to save it.
 */
export const attachmentDownloadMessages = defineMessages({
  "attachment.downloadSucceeded": [
    "文件已保存",
    "File saved",
    "ファイルを保存しました",
    "파일을 저장했습니다",
  ],
  "attachment.downloadFailed": [
    "下载失败，请重试。",
    "The download failed. Try again.",
    "ダウンロードに失敗しました。もう一度お試しください。",
    "다운로드하지 못했습니다. 다시 시도하세요.",
  ],
  "attachment.downloadUnavailable": [
    "此文件当前无法下载。",
    "This file can't be downloaded right now.",
    "このファイルは現在ダウンロードできません。",
    "지금은 이 파일을 다운로드할 수 없습니다.",
  ],
  "attachment.downloadPermissionDenied": [
    "没有权限保存到该位置，请选择其他文件夹。",
    "You may not save there. Choose another folder.",
    "その場所に保存する権限がありません。別のフォルダーを選んでください。",
    "해당 위치에 저장할 권한이 없습니다. 다른 폴더를 선택하세요.",
  ],
  "attachment.downloadNoSpace": [
    "磁盘空间不足，无法保存文件。",
    "There isn't enough disk space to save the file.",
    "ディスクの空き容量が不足しています。",
    "디스크 공간이 부족합니다.",
  ],
  "attachment.downloadPathUnavailable": [
    "保存位置不可用，请选择其他文件夹。",
    "That location isn't available. Choose another folder.",
    "保存先を利用できません。別のフォルダーを選んでください。",
    "저장 위치를 사용할 수 없습니다. 다른 폴더를 선택하세요.",
  ],
});
