/*
 * Supplies the texts for opening or creating a wiki folder and for labelling converted office
 * documents, with the languages ordered Chinese, English, Japanese, Korean.
 */
import { defineMessages } from "./define.ts";

/**
 * The number is part of the slide and sheet labels, so 3 gives "Slide 3" in English and "3" after
 * the noun in the other languages too. Two converter names are proper names and stay the same in
 * all four languages; only the built-in converter has a translated label.
 */
export const personalWikiMessages = defineMessages({
  "personalWiki.officeSlide": ["幻灯片 {number}", "Slide {number}", "スライド {number}", "슬라이드 {number}"],
  "personalWiki.officeSheet": ["工作表 {number}", "Sheet {number}", "シート {number}", "시트 {number}"],
  "personalWiki.openRepository": ["打开", "Open", "開く", "열기"],
  "personalWiki.openRepositoryTitle": [
    "选择存放笔记的文件夹",
    "Choose the folder with your notes",
    "ノートのフォルダーを選択",
    "노트가 있는 폴더 선택",
  ],
  "personalWiki.chooseLocation": ["在此创建", "Create here", "ここに作成", "여기에 만들기"],
  "personalWiki.createRepositoryLocationTitle": [
    "新 Wiki 放在哪里？",
    "Where should the new wiki be?",
    "新しい Wiki の場所を選択",
    "새 Wiki를 둘 위치 선택",
  ],
  "personalWiki.officeUntitled": ["未命名文档", "Untitled document", "無題のドキュメント", "제목 없는 문서"],
  "personalWiki.officeOriginalFile": ["原始文件", "Original file", "元のファイル", "원본 파일"],
  "personalWiki.officeConversionMethod": ["转换方式", "Converted with", "変換方法", "변환 방법"],
  "personalWiki.officeConverterMarkItDown": ["MarkItDown", "MarkItDown", "MarkItDown", "MarkItDown"],
  "personalWiki.officeConverterLibreOffice": ["LibreOffice", "LibreOffice", "LibreOffice", "LibreOffice"],
  "personalWiki.officeConverterBuiltin": [
    "内置转换",
    "Built-in converter",
    "内蔵コンバーター",
    "내장 변환기",
  ],
});
