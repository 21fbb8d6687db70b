/*
 * Labels the quick search, its commands and the pages it can jump to, in Chinese, English,
 * Japanese and Korean, in that order. The search itself is described as covering tasks, projects
 * and pages; for conversations, messages, documents and notes there are separate offers that carry
 * the typed words along in {words}.
 */
import { defineMessages } from "./define.ts";

/**
 * The key "quickActions.searchOther" is a heading and also the prefix of four further keys. That
 * works because the keys are flat strings; in a nested object the same name would have to be both
 * a text and a group. The quotation marks around {words} belong to each translation, with corner
 * brackets in Japanese, so the words must be passed without any: budget gives “budget” in English.
 */
export const quickActionsMessages = defineMessages({
  "quickActions.searchTitle": ["搜索", "Search", "検索", "검색"],
  "quickActions.agents": ["智能体", "Agents", "エージェント", "에이전트"],
  "quickActions.squads": ["小队", "Squads", "スクワッド", "스쿼드"],
  "quickActions.orchestrations": ["编排", "Orchestrations", "オーケストレーション", "오케스트레이션"],
  "quickActions.newTask": ["新建任务", "New task", "新しいタスク", "새 작업"],
  "quickActions.searchPlaceholder": [
    "搜索任务和项目，或跳转到页面",
    "Search tasks and projects, or go to a page",
    "タスクやプロジェクトを検索、またはページへ移動",
    "작업과 프로젝트 검색 또는 페이지로 이동",
  ],
  "quickActions.searchRecent": ["最近打开", "Recent", "最近開いた項目", "최근 항목"],
  "quickActions.searchResults": ["搜索结果", "Results", "検索結果", "검색 결과"],
  "quickActions.searchCommands": ["快捷操作", "Actions", "アクション", "빠른 작업"],
  "quickActions.searchEmpty": [
    "没有匹配的任务、项目或页面。",
    "No task, project or page matches.",
    "一致するタスク、プロジェクト、ページはありません。",
    "일치하는 작업, 프로젝트, 페이지가 없습니다.",
  ],
  "quickActions.searchOther": ["继续搜索", "Search elsewhere", "ほかを検索", "다른 곳에서 검색"],
  "quickActions.searchOther.conversations": [
    "在对话中搜索“{words}”",
    "Search conversations for “{words}”",
    "会話で「{words}」を検索",
    "대화에서 “{words}” 검색",
  ],
  "quickActions.searchOther.messages": [
    "在消息中搜索“{words}”",
    "Search messages for “{words}”",
    "メッセージで「{words}」を検索",
    "메시지에서 “{words}” 검색",
  ],
  "quickActions.searchOther.documents": [
    "在文档中搜索“{words}”",
    "Search documents for “{words}”",
    "文書で「{words}」を検索",
    "문서에서 “{words}” 검색",
  ],
  "quickActions.searchOther.notes": [
    "在笔记中搜索“{words}”",
    "Search notes for “{words}”",
    "ノートで「{words}」を検索",
    "노트에서 “{words}” 검색",
  ],
  "quickActions.searchFailed": ["搜索失败", "The search failed", "検索に失敗しました", "검색하지 못했습니다"],
  "quickActions.searchHint.select": ["选择", "Select", "選択", "선택"],
  "quickActions.privateProjectDenied": [
    "你无权访问该私有项目。",
    "You don't have access to that private project.",
    "この非公開プロジェクトにはアクセスできません。",
    "해당 비공개 프로젝트에 접근할 수 없습니다.",
  ],
  "quickActions.projectUnavailable": [
    "该项目已归档或已删除。",
    "That project has been archived or deleted.",
    "このプロジェクトはアーカイブまたは削除されています。",
    "해당 프로젝트가 보관되었거나 삭제되었습니다.",
  ],
  "quickActions.members": ["成员", "Members", "メンバー", "구성원"],
});
