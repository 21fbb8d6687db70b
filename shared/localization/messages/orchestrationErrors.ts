/*
 * Explains in four languages why an orchestration's input was not accepted: missing altogether, a
 * required field left empty, a wrong format, or a member who is gone.
 */
import { defineMessages } from "./define.ts";

/**
 * No text has a placeholder, so none can name the field concerned.
 */
export const orchestrationErrorMessages = defineMessages({
  "orchestration.api.entryInputRequired": [
    "请填写编排所需的输入。",
    "Enter the orchestration's input.",
    "オーケストレーションの入力が必要です。",
    "오케스트레이션 입력이 필요합니다.",
  ],
  "orchestration.api.entryFieldRequired": [
    "有必填的输入项为空。",
    "A required input is empty.",
    "必須の入力項目が空です。",
    "필수 입력 항목이 비어 있습니다.",
  ],
  "orchestration.api.entryFieldTypeInvalid": [
    "有输入项的格式不正确。",
    "An input has the wrong format.",
    "入力項目の形式が正しくありません。",
    "입력 항목의 형식이 올바르지 않습니다.",
  ],
  "orchestration.api.entryMemberUnavailable": [
    "所选成员已不可用。",
    "A selected member is no longer available.",
    "選択したメンバーは利用できません。",
    "선택한 구성원을 더 이상 사용할 수 없습니다.",
  ],
});
