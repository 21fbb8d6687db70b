/*
 * Holds the wording of the diary: the labels of a page, the two ways to get one (written by hand
 * or composed from the day), and what is said when there is nothing to show or something failed.
 */
import { defineMessages } from "./define.ts";

/**
 * The texts of an entry stand in the order Chinese, English, Japanese, Korean. {day} must stay in
 * all four delete questions, though its place differs: "Delete the page of {day}?" but "{day} 일기를
 * 삭제할까요?".
 */
export const todayDiaryMessages = defineMessages({
  "todayDiary.name": ["日记", "Diary", "日記", "일기"],
  "todayDiary.title": ["标题", "Title", "タイトル", "제목"],
  "todayDiary.text": ["今天发生了什么", "What happened today", "今日あったこと", "오늘 있었던 일"],
  "todayDiary.write": ["写今天的日记", "Write today's page", "今日の日記を書く", "오늘 일기 쓰기"],
  "todayDiary.compose": [
    "根据今天的事写一篇",
    "Have it written from the day",
    "今日の出来事から書いてもらう",
    "오늘 일로 작성하기",
  ],
  "todayDiary.nothing": [
    "今天还没有可以写的对话和任务。",
    "There are no conversations or tasks of today to write about yet.",
    "今日はまだ書ける会話やタスクがありません。",
    "오늘은 아직 쓸 만한 대화나 작업이 없습니다.",
  ],
  "todayDiary.empty": [
    "还没有日记。写下的内容只有你能看到。",
    "No pages yet. Only you can read what you write.",
    "日記はまだありません。書いた内容はあなただけが読めます。",
    "아직 일기가 없습니다. 쓴 내용은 나만 볼 수 있습니다.",
  ],
  "todayDiary.delete": [
    "删除{day}的日记？",
    "Delete the page of {day}?",
    "{day}の日記を削除しますか？",
    "{day} 일기를 삭제할까요?",
  ],
  "todayDiary.loadFailed": [
    "无法加载日记。",
    "The diary could not be loaded.",
    "日記を読み込めませんでした。",
    "일기를 불러오지 못했습니다.",
  ],
  "todayDiary.saveFailed": [
    "没有保存。这一天的日记可能已在别处修改。",
    "Not saved. The page may have changed elsewhere.",
    "保存できませんでした。別の場所で変更された可能性があります。",
    "저장하지 못했습니다. 다른 곳에서 변경되었을 수 있습니다.",
  ],
  "todayDiary.composeFailed": [
    "日记没有写成，请稍后重试。",
    "The page could not be written. Try again later.",
    "日記を作成できませんでした。しばらくしてからお試しください。",
    "일기를 작성하지 못했습니다. 나중에 다시 시도하세요.",
  ],
});
