/*
 * Title and confirming button of a dialog that picks the working folder. English uses title case
 * for both.
 */
import { defineMessages } from "./define.ts";

export const directoriesMessages = defineMessages({
  "directories.pickerTitle": [
    "选择 Corvane 工作目录",
    "Choose a Working Folder for Corvane",
    "Corvane の作業フォルダーを選択",
    "Corvane 작업 폴더 선택",
  ],
  "directories.pickerButton": ["选择此目录", "Choose This Folder", "このフォルダーを選択", "이 폴더 선택"],
});
