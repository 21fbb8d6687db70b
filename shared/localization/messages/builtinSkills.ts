import { defineMessages } from "./define.ts";

/** The skills that ship with the agent runtime. */
export const builtinSkillMessages = defineMessages({
  "skills.builtinCatalog.dataAnalysis.name": ["数据分析", "Data analysis", "データ分析", "데이터 분석"],
  "skills.builtinCatalog.dataAnalysis.description": [
    "检查表格数据、计算关键指标，并写出结论可核对的报告。",
    "Check tabular data, compute the key figures and write a report that can be verified.",
    "表データを点検し、主要な数値を計算して、検証できるレポートを作成します。",
    "표 데이터를 점검하고 핵심 수치를 계산하여 검증 가능한 보고서를 작성합니다.",
  ],
  "skills.builtinCatalog.meetingMinutes.name": ["会议纪要", "Meeting minutes", "議事録", "회의록"],
  "skills.builtinCatalog.meetingMinutes.description": [
    "把会议记录整理成结论、待办事项和未决问题。",
    "Turn notes or a transcript into decisions, action items and open questions.",
    "メモや文字起こしを、決定事項・アクション・未解決の課題にまとめます。",
    "메모나 녹취록을 결정 사항, 할 일, 미결 사항으로 정리합니다.",
  ],
  "skills.builtinCatalog.organizeFiles.name": ["整理文件", "Organize files", "ファイル整理", "파일 정리"],
  "skills.builtinCatalog.organizeFiles.description": [
    "为文件夹分类、统一命名，并记录每一次移动。",
    "Sort and rename the files of a folder, with a record of every move.",
    "フォルダー内のファイルを分類して名前を揃え、移動をすべて記録します。",
    "폴더의 파일을 분류하고 이름을 통일하며 모든 이동을 기록합니다.",
  ],
});
