/*
 * Labels a Markdown editor's search and replace controls, its unsaved mark, its count of unchanged
 * lines and the two states of a task.
 */
import { defineMessages } from "./define.ts";

/**
 * tabHint describes the way out for keyboard users: after typing or clicking, Tab indents instead
 * of moving on, so Escape has to come first. replaceWith labels the new text, while replace and
 * replaceAll are the commands that put it in.
 */
export const markdownEditorMessages = defineMessages({
  "markdownEditor.find": ["查找", "Find", "検索", "찾기"],
  "markdownEditor.replaceWith": ["替换为", "Replace with", "置換後の文字列", "바꿀 내용"],
  "markdownEditor.next": ["下一个", "Next", "次へ", "다음"],
  "markdownEditor.previous": ["上一个", "Previous", "前へ", "이전"],
  "markdownEditor.all": ["全部选中", "Select all", "すべて選択", "모두 선택"],
  "markdownEditor.matchCase": ["区分大小写", "Match case", "大文字と小文字を区別", "대소문자 구분"],
  "markdownEditor.regexp": ["正则表达式", "Regular expression", "正規表現", "정규식"],
  "markdownEditor.byWord": ["全字匹配", "Whole words", "単語単位", "단어 단위"],
  "markdownEditor.replace": ["替换", "Replace", "置換", "바꾸기"],
  "markdownEditor.replaceAll": ["全部替换", "Replace all", "すべて置換", "모두 바꾸기"],
  "markdownEditor.tabHint": [
    "输入或点击后，Tab 键用于缩进。按 Esc 键再按 Tab 键可离开。",
    "Once you have typed or clicked here, Tab indents. Press Escape, then Tab to leave.",
    "入力またはクリックした後は、Tab キーで字下げします。Esc キーを押してから Tab キーを押すと移動できます。",
    "입력하거나 클릭한 뒤에는 Tab 키로 들여씁니다. Esc 키를 누른 다음 Tab 키를 누르면 벗어납니다.",
  ],
  "markdownEditor.unsaved": ["未保存", "Unsaved", "未保存", "저장 안 됨"],
  "markdownEditor.unchangedLines": [
    "{count} 行相同",
    "{count} unchanged lines",
    "{count} 行は同じ",
    "변경 없는 {count}줄",
  ],
  "markdownEditor.taskDone": ["已完成", "Done", "完了", "완료"],
  "markdownEditor.taskOpen": ["未完成", "To do", "未完了", "할 일"],
});
