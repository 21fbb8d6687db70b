import { defineMessages } from "./define.ts";

export const personalWikiMessages = defineMessages({
  "personalWiki.officeSlide": ["幻灯片 {number}", "Slide {number}", "スライド {number}", "슬라이드 {number}"],
  "personalWiki.officeSheet": ["工作表 {number}", "Sheet {number}", "シート {number}", "시트 {number}"],
});
