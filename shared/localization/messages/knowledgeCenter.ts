/*
 * Explains why an upload to the knowledge library was turned down, and labels what others have
 * shared with the reader. The causes are of three sorts: credential or storage unavailable, a file
 * that isn't accepted, or a library or folder that changed in the meantime.
 */
import { defineMessages } from "./define.ts";

/**
 * The two texts about changes ask the reader to check or choose again, because the earlier choice
 * may no longer hold. The text for a file that is too large is in knowledgeErrors.ts under the
 * same prefix.
 */
export const knowledgeCenterMessages = defineMessages({
  "knowledgeCenter.personalSharedWithMe": ["与我共享", "Shared with me", "共有アイテム", "나와 공유됨"],
  "knowledgeCenter.uploadCredentialUnavailable": [
    "知识库的上传凭据不可用。请联系管理员。",
    "The knowledge library's upload credential isn't available. Ask your administrator.",
    "ナレッジのアップロード用の認証情報を利用できません。管理者に連絡してください。",
    "지식 라이브러리의 업로드 자격 증명을 사용할 수 없습니다. 관리자에게 문의하세요.",
  ],
  "knowledgeCenter.uploadStorageUnavailable": [
    "知识库的存储暂时不可用。",
    "The knowledge library's storage isn't available right now.",
    "ナレッジの保存先を利用できません。",
    "지식 라이브러리의 저장소를 지금 사용할 수 없습니다.",
  ],
  "knowledgeCenter.sourcePrivacyChanged": [
    "知识库的隐私设置已改变。请确认后重新上传。",
    "The library's privacy setting has changed. Check it and upload again.",
    "ナレッジの公開設定が変わりました。確認してもう一度アップロードしてください。",
    "라이브러리의 공개 설정이 바뀌었습니다. 확인한 후 다시 업로드하세요.",
  ],
  "knowledgeCenter.uploadTypeError": [
    "知识库不接受此格式的文件。",
    "The knowledge library doesn't accept this format.",
    "ナレッジはこの形式のファイルに対応していません。",
    "지식 라이브러리가 이 형식을 받지 않습니다.",
  ],
  "knowledgeCenter.uploadEmptyError": [
    "知识库不接受空文件。",
    "The knowledge library doesn't accept empty files.",
    "空のファイルはナレッジに追加できません。",
    "빈 파일은 지식 라이브러리에 추가할 수 없습니다.",
  ],
  "knowledgeCenter.uploadTargetChanged": [
    "上传的目标文件夹已改变。请重新选择。",
    "The folder to upload to has changed. Choose it again.",
    "アップロード先が変わりました。選び直してください。",
    "업로드할 폴더가 바뀌었습니다. 다시 선택하세요.",
  ],
});
