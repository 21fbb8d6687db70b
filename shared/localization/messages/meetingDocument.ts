import { defineMessages } from "./define.ts";

/** The documents into which the control plane writes a meeting. */
export const meetingDocumentMessages = defineMessages({
  "meetingDocument.defaultTitle": ["会议 {time}", "Meeting {time}", "会議 {time}", "회의 {time}"],
  "meetingDocument.time": ["时间：{time}", "Time: {time}", "日時：{time}", "일시: {time}"],
  "meetingDocument.duration": [
    "时长：{minutes} 分钟",
    "Length: {minutes} min",
    "長さ：{minutes} 分",
    "길이: {minutes}분",
  ],
  "meetingDocument.place": ["地点：{place}", "Place: {place}", "場所：{place}", "장소: {place}"],
  "meetingDocument.summary": ["摘要", "Summary", "要約", "요약"],
  "meetingDocument.topics": ["讨论内容", "Discussion", "議論の内容", "논의 내용"],
  "meetingDocument.decisions": ["决定", "Decisions", "決定事項", "결정 사항"],
  "meetingDocument.tasks": ["待办事项", "Action items", "アクションアイテム", "할 일"],
  "meetingDocument.notes": ["笔记", "Notes", "メモ", "메모"],
  "meetingDocument.transcript": ["文字记录", "Transcript", "文字起こし", "녹취록"],
  "meetingDocument.unfinished": [
    "会议纪要尚未生成。",
    "There are no minutes yet.",
    "議事録はまだ作成されていません。",
    "회의록이 아직 작성되지 않았습니다.",
  ],
});
