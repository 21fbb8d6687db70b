/*
 * Tells the reader why an action in the knowledge centre was refused or failed, and often what to
 * do next. The texts run from general causes, such as missing permission or invalid input, through
 * the rules for libraries and folders, to documents that can't be read, opened, edited or
 * previewed. Where something must be cleared away first, the text names that step. The
 * knowledgeCenter prefix is shared with knowledgeCenter.ts and knowledgeDocuments.ts, so a new key
 * must not repeat one of theirs.
 */
import { defineMessages } from "./define.ts";

/**
 * conflict and newerVersion both report somebody else's change but ask for different steps.
 * conflict says the content has been loaded again, which is true only if the caller reloads before
 * showing it; the reader then simply retries. newerVersion asks the reader to look at the other
 * version and add the file again. notFound covers both a removed item and one no longer open to
 * the reader, without telling which. libraryNotEmpty mentions the recycle bin because documents
 * there count too. folderTooDeep is about nesting, folderLimitReached about the number of folders
 * in a library.
 */
export const knowledgeErrorMessages = defineMessages({
  "knowledgeCenter.accessDenied": [
    "你没有执行此操作的权限。",
    "You don't have permission to do this.",
    "この操作を行う権限がありません。",
    "이 작업을 수행할 권한이 없습니다.",
  ],
  "knowledgeCenter.notFound": [
    "内容不存在，或已不再对你开放。",
    "This no longer exists, or is no longer open to you.",
    "存在しないか、アクセスできなくなりました。",
    "더 이상 없거나 접근할 수 없습니다.",
  ],
  "knowledgeCenter.conflict": [
    "内容已被他人修改，已重新加载。请再试一次。",
    "Somebody has changed this meanwhile. It has been loaded again, so try once more.",
    "ほかのメンバーが変更したため、読み込み直しました。もう一度お試しください。",
    "다른 사람이 변경하여 다시 불러왔습니다. 다시 시도하세요.",
  ],
  "knowledgeCenter.newerVersion": [
    "在此期间，此文档已有更新的版本。请先查看该版本；如仍需替换，请重新添加你的文件。",
    "The document has got another version meanwhile. Look at that first, and add yours again if it is still to replace it.",
    "その間に、この文書に別のバージョンが追加されました。先にそのバージョンを確認し、それでも置き換える場合はもう一度ファイルを追加してください。",
    "그사이 이 문서에 다른 버전이 추가되었습니다. 먼저 그 버전을 확인하고, 그래도 바꾸려면 파일을 다시 추가하세요.",
  ],
  "knowledgeCenter.invalidInput": [
    "输入的内容无效，请检查后重试。",
    "Some of this isn't valid. Check it and try again.",
    "入力内容が正しくありません。確認してもう一度お試しください。",
    "입력한 내용이 올바르지 않습니다. 확인하고 다시 시도하세요.",
  ],
  "knowledgeCenter.previewExpired": [
    "已过期，请重新添加。",
    "This has expired. Add it again.",
    "期限が切れました。もう一度追加してください。",
    "만료되었습니다. 다시 추가하세요.",
  ],
  "knowledgeCenter.uploadSizeError": [
    "文件超过了允许的大小。",
    "The file is larger than allowed.",
    "ファイルが許可されたサイズを超えています。",
    "파일이 허용된 크기를 초과합니다.",
  ],
  "knowledgeCenter.libraryNotEmpty": [
    "知识库中还有文档，包括回收站里的。请先清空再删除。",
    "The library still holds documents, perhaps in its recycle bin. Remove them first.",
    "ライブラリに文書が残っています。ごみ箱の中も含めて先に削除してください。",
    "라이브러리에 문서가 남아 있습니다. 휴지통까지 먼저 비우세요.",
  ],
  "knowledgeCenter.libraryNameTaken": [
    "已有同名的知识库。",
    "There is already a library with this name.",
    "同じ名前のライブラリがあります。",
    "같은 이름의 라이브러리가 있습니다.",
  ],
  "knowledgeCenter.libraryReviewerRequired": [
    "请至少选择一位能查看此知识库的审核人。",
    "Choose at least one reviewer who can read this library.",
    "このライブラリを閲覧できるレビュー担当者を 1 人以上選んでください。",
    "이 라이브러리를 볼 수 있는 검토자를 한 명 이상 선택하세요.",
  ],
  "knowledgeCenter.libraryReviewerInvalid": [
    "部分审核人无法查看此知识库。请将其加入成员或移除。",
    "Some reviewers can't read this library. Add them as members or remove them.",
    "ライブラリを閲覧できないレビュー担当者がいます。メンバーに追加するか、外してください。",
    "라이브러리를 볼 수 없는 검토자가 있습니다. 구성원으로 추가하거나 제거하세요.",
  ],
  "knowledgeCenter.folderNameTaken": [
    "此处已有同名文件夹。",
    "There is already a folder with this name here.",
    "ここには同じ名前のフォルダーがあります。",
    "여기에 같은 이름의 폴더가 있습니다.",
  ],
  "knowledgeCenter.folderNotEmpty": [
    "文件夹不为空。请先移走其中的文档和文件夹。",
    "The folder isn't empty. Move its documents and folders away first.",
    "フォルダーが空ではありません。中の文書とフォルダーを先に移動してください。",
    "폴더가 비어 있지 않습니다. 안의 문서와 폴더를 먼저 옮기세요.",
  ],
  "knowledgeCenter.folderTooDeep": [
    "文件夹层级过深。",
    "Folders can't be nested this deeply.",
    "フォルダーの階層が深すぎます。",
    "폴더 단계가 너무 깊습니다.",
  ],
  "knowledgeCenter.folderLimitReached": [
    "此知识库的文件夹数量已达上限。",
    "This library can't hold more folders.",
    "このライブラリにはこれ以上フォルダーを作れません。",
    "이 라이브러리에는 폴더를 더 만들 수 없습니다.",
  ],
  "knowledgeCenter.reasonRequired": [
    "请填写原因。",
    "Give a reason.",
    "理由を入力してください。",
    "이유를 입력하세요.",
  ],
  "knowledgeCenter.textUnavailable": [
    "此文档没有可读取的文字。",
    "This document has no text that can be read.",
    "この文書には読み取れるテキストがありません。",
    "이 문서에는 읽을 수 있는 텍스트가 없습니다.",
  ],
  "knowledgeCenter.documentOpenFailed": [
    "无法打开此文档。",
    "The document couldn't be opened.",
    "文書を開けませんでした。",
    "문서를 열 수 없습니다.",
  ],
  "knowledgeCenter.officeEditorUnavailable": [
    "此文档无法在应用内编辑。请下载后修改，再上传新版本。",
    "This document can't be edited here. Download it, change it and upload it as a new version.",
    "この文書はアプリ内で編集できません。ダウンロードして変更し、新しい版としてアップロードしてください。",
    "이 문서는 앱에서 편집할 수 없습니다. 다운로드하여 수정한 뒤 새 버전으로 업로드하세요.",
  ],
  "knowledgeCenter.officePreviewUnavailable": [
    "无法预览此文档。你可以下载后打开。",
    "There is no preview of this document. Download it to open it.",
    "この文書はプレビューできません。ダウンロードして開いてください。",
    "이 문서는 미리 볼 수 없습니다. 다운로드하여 여세요.",
  ],
});
