/*
 * Describes the steps an agent takes with its tools, such as searching the web, reading files or
 * running commands, and labels the preview of an attachment. Keys under "running" describe a step
 * still in progress.
 */
import { defineMessages } from "./define.ts";

/**
 * The quotation marks belong to the texts, “ ” or 「 」 by language, so {query} has to come without
 * its own. Where a detail may be lacking there is an entry without placeholder: command says
 * "Running a command", commandDetail "Running {command}".
 */
export const workToolsMessages = defineMessages({
  "work.attachments.preview": ["预览 {name}", "Preview {name}", "{name} をプレビュー", "{name} 미리 보기"],
  "work.execution.tool.webSearch": [
    "在网上搜索“{query}”",
    "Search the web for “{query}”",
    "ウェブで「{query}」を検索",
    "웹에서 “{query}” 검색",
  ],
  "work.execution.tool.webFind": [
    "在网页中查找“{query}”",
    "Find “{query}” on the page",
    "ページ内で「{query}」を検索",
    "페이지에서 “{query}” 찾기",
  ],
  "work.execution.tool.webOpen": ["打开 {target}", "Open {target}", "{target} を開く", "{target} 열기"],
  "work.execution.tool.webBrowse": ["浏览网页", "Browse the web", "ウェブを閲覧", "웹 탐색"],
  "work.execution.tool.running.search": [
    "正在搜索“{query}”",
    "Searching for “{query}”",
    "「{query}」を検索中",
    "“{query}” 검색 중",
  ],
  "work.execution.tool.running.searchFiles": [
    "正在搜索文件",
    "Searching files",
    "ファイルを検索中",
    "파일 검색 중",
  ],
  "work.execution.tool.running.readFile": [
    "正在读取 {target}",
    "Reading {target}",
    "{target} を読み取り中",
    "{target} 읽는 중",
  ],
  "work.execution.tool.running.checkFilesTarget": [
    "正在查看 {target} 中的文件",
    "Listing files in {target}",
    "{target} のファイルを確認中",
    "{target}의 파일 확인 중",
  ],
  "work.execution.tool.running.command": [
    "正在运行命令",
    "Running a command",
    "コマンドを実行中",
    "명령 실행 중",
  ],
  "work.execution.tool.running.commandDetail": [
    "正在运行 {command}",
    "Running {command}",
    "{command} を実行中",
    "{command} 실행 중",
  ],
});
