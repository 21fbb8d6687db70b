/*
 * Words two notices about settings, in Chinese, English, Japanese and Korean order.
 */
import { defineMessages } from "./define.ts";

/**
 * After a partial save some values are already stored, so the text doesn't claim that everything
 * failed.
 */
export const settingsMessages = defineMessages({
  "settings.notice.profilePartialSave": [
    "有些内容没有保存成功。请检查后再试一次。",
    "Not everything could be saved. Check it and try again.",
    "一部を保存できませんでした。内容を確認して、もう一度お試しください。",
    "일부 내용을 저장하지 못했습니다. 확인한 후 다시 시도하세요.",
  ],
  "settings.general.deleteDescription": [
    "工作空间及其全部内容会被永久删除，所有成员都将无法访问。",
    "The workspace and everything in it are deleted for good, for all members.",
    "ワークスペースとそのすべての内容が、全メンバーから完全に削除されます。",
    "워크스페이스와 모든 내용이 모든 구성원에게서 영구적으로 삭제됩니다.",
  ],
});
