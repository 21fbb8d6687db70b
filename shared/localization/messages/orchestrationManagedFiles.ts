import { defineMessages } from "./define.ts";

/** Choosing folders and documents of the knowledge centre for a step. */
export const orchestrationManagedFilesMessages = defineMessages({
  "orchestration.managedFiles.error.operation": [
    "无法使用所选内容，请重试。",
    "That can't be used. Try again.",
    "選択した内容を使用できません。もう一度お試しください。",
    "선택한 항목을 사용할 수 없습니다. 다시 시도하세요.",
  ],
  "orchestration.managedFiles.allFolders": ["所有文件夹", "All folders", "すべてのフォルダー", "모든 폴더"],
  "orchestration.managedFiles.empty": [
    "此处没有文件夹或文档",
    "Nothing here",
    "ここには何もありません",
    "여기에는 아무것도 없습니다",
  ],
  "orchestration.managedFiles.chooseFolder": [
    "选择文件夹",
    "Choose a folder",
    "フォルダーを選択",
    "폴더 선택",
  ],
  "orchestration.managedFiles.chooseDocument": [
    "从知识库选择文档",
    "Choose a document",
    "ナレッジベースから選択",
    "지식 베이스에서 문서 선택",
  ],
  "orchestration.managedFiles.hint.filters": [
    "只检索打开的文件夹及其子文件夹。",
    "Only the folder that is open here is searched, with those below it.",
    "開いているフォルダーとその下だけを検索します。",
    "여기에서 연 폴더와 그 하위 폴더만 검색합니다.",
  ],
  "orchestration.managedFiles.hint.metadata": [
    "文件将添加到打开的文件夹。",
    "Files are added to the folder that is open here.",
    "ファイルは開いているフォルダーに追加されます。",
    "파일은 여기에서 연 폴더에 추가됩니다.",
  ],
  "orchestration.managedFiles.hint.document": [
    "运行流程的人需要有权阅读此文档。",
    "Whoever runs the flow must be allowed to read the document.",
    "フローを実行する人にこの文書の閲覧権限が必要です。",
    "흐름을 실행하는 사람에게 이 문서의 읽기 권한이 있어야 합니다.",
  ],
});
